import { Component } from '@angular/core';

/** A row whose options come in when it is swiped to the left: `<button options>Delete</button>`. */
@Component({
  selector: 'vo-item-sliding',
  template: `
    <div class="sliding-content"><ng-content /></div>
    <div class="sliding-options"><ng-content select="[options]" /></div>
  `,
  styles: `
    :host {
      display: flex;
      overflow: auto hidden;
      scroll-snap-type: x mandatory;
      scrollbar-width: none;
    }
    .sliding-content {
      flex: none;
      width: 100%;
      height: fit-content;
      scroll-snap-align: start;
    }
    .sliding-options {
      flex: none;
      display: flex;
      scroll-snap-align: end;
    }
  `,
})
export class ItemSlidingComponent {}
