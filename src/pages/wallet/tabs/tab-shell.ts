import type { PageBase } from '#shell/framework/bases';

/** A page inside a tab. If it has `updatePageInfo`, that runs at each change to its tab, with the sub-tab to open. */
export type TabPage = PageBase & { updatePageInfo?(subTab?: string): unknown };

/** Lets the pages inside the tabs open another tab. They cannot import the tabs' component, which imports them. */
export abstract class TabShell {
  abstract selectTab(index: number, subTab?: string): Promise<void>;
}
