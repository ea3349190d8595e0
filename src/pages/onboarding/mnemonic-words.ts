/*
 * Turns the number and length of the words into CSS classes and variables, which the grid uses for
 * its columns and sizes. The styles are not encapsulated, because the words are projected from
 * another component's template and scoped styles would not match them. The column count is an
 * upper limit: a cell is never narrower than its longest word needs, unless the whole row is, so
 * long words lead to fewer columns.
 */
import { Component, computed, input, ViewEncapsulation } from '@angular/core';

/** Lays out the words of a phrase (the projected content). If there are many, they are smaller or closer together. */
@Component({
  selector: 'w-mnemonic-words',
  encapsulation: ViewEncapsulation.None,
  template: '<ng-content />',
  styles: `
    @layer components {
      w-mnemonic-words {
        --gap: 8px;
        --height: 2.75rem;
        --font-size: min(0.9375rem, 3.8vw);

        /* At least as wide as the longest word. Android enlarges text, and the unit "ch" with it, but not "rem". */
        --width: max(100% / var(--columns) - var(--gap), (var(--longest) + 3) * 1ch);

        display: grid;
        grid-template-columns: repeat(auto-fill, minmax(min(var(--width), 100%), 1fr));
        gap: var(--gap);
        font-size: var(--font-size);

        &.long {
          --gap: 5px;
          --height: 2.125rem;
        }
        &.many {
          --font-size: min(0.8125rem, 3.8vw);
        }
        &.most {
          --font-size: min(0.75rem, 3.2vw);
        }
        &.signs {
          --font-size: 1.125rem;
        }

        > * {
          display: flex;
          align-items: center;
          justify-content: center;
          gap: 0.5ch;
          min-width: 0;
          min-height: var(--height);
          border-radius: 10px;
          font-weight: 500;
        }
        /* Buttons are higher, for easier tapping, but negative margins keep their row as high as an empty one. */
        &.slots > button {
          min-height: calc(var(--height) + 10px);
          margin-block: -5px;
          border-block: 5px solid transparent;
          border-radius: 10px / 15px;
          background-clip: padding-box;
        }
        /* Numbers must be easy to read: a phrase only works in the right order. */
        small {
          color: var(--color-title);
          font-size: min(0.75rem, 3.8vw);
          font-weight: 400;
        }
        &:is(.many, .most) small {
          font-size: 0.625rem;
        }
      }
    }
  `,
  host: {
    '[class.long]': 'words().length * times() > 15',
    '[class.many]': 'columns() === 4',
    '[class.most]': 'columns() === 5',
    '[class.signs]': 'areSigns()',
    '[style.--columns]': 'columns()',
    '[style.--longest]': 'longest()',
  },
})
export class MnemonicWordsComponent {
  readonly words = input.required<readonly string[]>();
  /** How many lists of these words are on the page. */
  readonly times = input(1);

  /**
   * One list gets three columns whatever its length; more lists have to share the page, so long
   * ones get more and narrower columns. With times at 2, 12 words give 3 columns, 24 words give 4,
   * and 25 or more give 5. The class "long" is separate: 12 words shown twice make 24, which is
   * over 15, so the rows are lower but still in 3 columns.
   */
  protected readonly columns = computed(() => {
    const count = this.words().length;
    return this.times() === 1 || count <= 15 ? 3 : count <= 24 ? 4 : 5;
  });
  /**
   * Goes into the minimum cell width in "ch" units: if the longest word has 8 letters, a cell is
   * at least 11ch wide, which leaves room for the number.
   */
  protected readonly longest = computed(() => Math.max(...this.words().map((word) => word.length)));
  /** Whether each word is a single character. Such words, usually Chinese ones, must be larger to be read. */
  protected readonly areSigns = computed(() => this.words().every((word) => word.length === 1));
}
