/*
 * Joins a tab bar and a swipeable row of panels through one shared index: a tap or a swipe sets
 * it, and both follow. A panel's section always exists, so the row keeps its width, but its
 * component is built only once its index has been seen or the phone is idle.
 */
import { NgComponentOutlet } from '@angular/common';
import {
  Component,
  computed,
  input,
  linkedSignal,
  model,
  signal,
  viewChildren,
  type Type,
} from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';
import { whenIdle } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { TabBarComponent } from './tab-bar';

export interface TabPanel {
  /**
   * The tab's text and also the key of its panel. Two panels need different labels.
   */
  readonly label_text: string;
  readonly component: Type<unknown>;
  readonly inputs?: Record<string, unknown>;
}

/**
 * Tabs with panels that the user can swipe. Each panel is created when it is first shown, or when the phone is idle,
 * and kept.
 */
@Component({
  selector: 'w-tab-host',
  imports: [NgComponentOutlet, PAGE_KIT, TabBarComponent],
  template: `
    <w-tab-bar [labels]="labels()" [(index)]="index" />
    <div
      class="flex min-h-0 flex-1 snap-x snap-mandatory overflow-x-auto overflow-y-hidden [scrollbar-width:none]"
      wTabGroup
      tabindex="0"
      [selectedIndex]="index()"
      [scrollSmooth]="false"
      (selectedIndexChange$)="index.set($event)"
    >
      @for (panel of panels(); track panel.label_text) {
        <section wTab class="h-full w-full shrink-0 snap-center" role="tabpanel" [inert]="$index !== index()">
          @if (isBuilt($index)) {
            <ng-container *ngComponentOutlet="panel.component; inputs: panel.inputs" />
          }
        </section>
      }
    </div>
  `,
  host: { class: 'flex h-full flex-col' },
})
export class TabHostComponent extends ComponentBase {
  readonly panels = input.required<readonly TabPanel[]>();
  readonly index = model(0);

  protected readonly labels = computed(() => this.panels().map(({ label_text }) => label_text));
  /**
   * Remembers each index it is computed for by adding to its own earlier value. Going from 0 to 2
   * gives [0, 2], so panel 0 stays built. Repeated entries do no harm, as only membership is
   * checked.
   */
  private readonly seen = linkedSignal<number, readonly number[]>({
    source: this.index,
    computation: (index, earlier) => [...(earlier?.value ?? []), index],
  });
  /** Whether the panels out of sight may be created, too. */
  private readonly isIdle = signal(false);
  private readonly outlets = viewChildren(NgComponentOutlet);

  protected isBuilt(index: number): boolean {
    return this.isIdle() || this.seen().includes(index);
  }

  /** The component in the shown panel; undefined until it is created. */
  get current(): unknown {
    if (this.outlets().length === 0) return undefined;
    // The outlets exist only for built panels, so their positions can differ from the tab indexes.
    // If panels 0 and 2 are built and 2 is shown, one built panel comes before it, and its outlet
    // is at position 1.
    const builtBefore = this.panels().filter((_, index) => index < this.index() && this.isBuilt(index));
    return this.outlets()[builtBefore.length]?.componentInstance;
  }

  @ComponentBase.AfterViewInit()
  protected async buildOthers(): Promise<void> {
    // Lets the shown panel go first; the others are then built together.
    await whenIdle();
    this.isIdle.set(true);
  }
}
