import type { PageBase } from '#shell/framework/bases';

/** What a tab's page may offer: to bring itself up to date when its tab is opened, at one of its own sub-tabs. */
export type TabPage = PageBase & { updatePageInfo?(subTab?: string): unknown };

/** For the pages inside, which cannot import the shell that imports them. */
export abstract class TabShell {
  abstract selectTab(index: number, subTab?: string): Promise<void>;
}
