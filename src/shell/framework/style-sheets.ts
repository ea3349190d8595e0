/** Marks a text as CSS for editors and formatters. */
export const css = String.raw;
export const html = String.raw;

export function createStyleElement(id: string, parent: Element = document.head): HTMLStyleElement {
  return parent.appendChild(Object.assign(document.createElement('style'), { id }));
}

export interface CssStyleSheet extends CSSStyleSheet {
  /** Puts a rule at the top of the sheet. */
  createCssRule(text: string): CSSRule;
  /** Removes a rule. Returns its former position, or -1. */
  deleteCssRule(rule?: CSSRule): number;
  /** Takes the sheet out of the document. */
  destroy(): void;
}

/** Adds an empty style sheet after all others of the document. */
export function createCssStyleSheet(): CssStyleSheet {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  return Object.assign(sheet, {
    createCssRule: (text: string) => sheet.cssRules[sheet.insertRule(text)],
    deleteCssRule(rule?: CSSRule) {
      const index = [...sheet.cssRules].indexOf(rule!);
      if (index >= 0) sheet.deleteRule(index);
      return index;
    },
    destroy() {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet);
    },
  });
}

/** A rule of a style sheet whose declarations can be changed. */
export class CssRuleHolder {
  private text?: string;
  rule?: CSSRule;

  constructor(
    readonly sheet: CssStyleSheet,
    readonly selector: string,
  ) {}

  setStyleText(text: string): CSSRule {
    if (this.rule && text === this.text) return this.rule;
    this.sheet.deleteCssRule(this.rule);
    this.text = text;
    return (this.rule = this.sheet.createCssRule(`${this.selector}{${text}}`));
  }
}
