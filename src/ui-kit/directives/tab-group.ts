import {
  contentChildren,
  Directive,
  effect,
  ElementRef,
  inject,
  input,
  Input,
  output,
  untracked,
} from '@angular/core';
import { DirectiveBase } from '#shell/framework/bases';
import { ObSizeDirective } from './observed-size';
import { ScrollEndDirective } from './scrolling';

/** One pane of a tab group. */
@Directive({ selector: '[wTab]', exportAs: 'tab', host: { wTab: '' } })
export class TabDirective {
  readonly hostElement: HTMLElement = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
}

/** A row of panes that the user swipes through. It snaps to one of them, the selected one. */
@Directive({
  selector: '[wTabGroup]',
  exportAs: 'tabGroup',
  host: { wTabGroup: '' },
  hostDirectives: [ObSizeDirective, ScrollEndDirective],
})
export class TabGroupDirective extends DirectiveBase {
  readonly scrollSmooth = input(true);
  readonly selectedIndexChange$ = output<number>();

  private readonly tabs = contentChildren(TabDirective);
  private selected = 0;
  /** The requested index. The panes may be added later. */
  private wanted = 0;

  constructor() {
    super();
    effect(() => {
      if (this.tabsLength > 0) untracked(() => this.scrollToIndex(this.wanted, false));
    });
    // A changed width moves the panes, and a hidden element loses its scroll position.
    this.takeUntilDestroy(inject(ObSizeDirective).resized$).subscribe(({ contentWidth }) => {
      if (contentWidth > 0) this.scrollToIndex(this.wanted, false);
    });
    this.takeUntilDestroy(inject(ScrollEndDirective).scrollend$).subscribe(() => this.selectInMiddle());
  }

  /** The index of the selected pane. Numbers past the last one start again at the first. */
  @Input() set selectedIndex(index: number) {
    this.scrollToIndex(index);
  }
  get selectedIndex(): number {
    return this.selected;
  }

  get tabsLength(): number {
    return this.tabs().length;
  }

  scrollToIndex(index: number, smooth = this.scrollSmooth()): void {
    if (!(index >= 0)) return;
    this.wanted = Math.trunc(index) % (this.tabsLength || Infinity);
    const tab = this.tabs()[this.wanted]?.hostElement;
    if (!tab) return;
    if (this.selected !== this.wanted) this.selectedIndexChange$.emit((this.selected = this.wanted));
    const left = tab.offsetLeft - (this.hostElement.offsetWidth - tab.offsetWidth) / 2;
    this.hostElement.scrollTo({ left, behavior: smooth ? 'smooth' : 'instant' });
  }

  private selectInMiddle(): void {
    const { scrollLeft, offsetWidth } = this.hostElement;
    const middle = scrollLeft + offsetWidth / 2;
    const index = this.tabs().findIndex(
      ({ hostElement: tab }) => tab.offsetLeft <= middle && middle <= tab.offsetLeft + tab.offsetWidth,
    );
    if (offsetWidth > 0 && index >= 0) this.scrollToIndex(index);
  }
}
