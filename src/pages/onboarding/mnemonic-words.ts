import { Component, computed, input, ViewEncapsulation } from '@angular/core';

/** Lays out words of a phrase, which stand inside: the more there are on the page, the smaller, so that all fit. */
@Component({
  selector: 'w-mnemonic-words',
  encapsulation: ViewEncapsulation.None,
  template: '<ng-content />',
  styles: `
    @layer components {
      w-mnemonic-words {
        --gap: 8px;
        --height: 44px;
        --font-size: 15px;

        display: grid;
        grid-template-columns: repeat(var(--columns), minmax(0, 1fr));
        gap: var(--gap);
        font-size: var(--font-size);

        &.many {
          --gap: 6px;
          --height: 34px;
          --font-size: 13px;
        }
        &.most {
          --gap: 5px;
          --height: 33px;
          --font-size: 12px;
        }

        &.signs {
          --font-size: 18px;
        }

        > * {
          position: relative;
          display: grid;
          place-items: center;
          height: var(--height);
          border-radius: 10px;
          font-weight: 500;
        }
        &:is(.many, .most) > :has(small) {
          padding-bottom: 6px;
        }
        small {
          position: absolute;
          right: 5px;
          bottom: 3px;
          color: var(--color-text);
          font-size: 9px;
          font-weight: 400;
          line-height: 1;
        }
      }
    }
  `,
  host: {
    '[class.many]': 'columns() === 4',
    '[class.most]': 'columns() === 5',
    '[class.signs]': 'areSigns()',
    '[style.--columns]': 'columns()',
  },
})
export class MnemonicWordsComponent {
  readonly words = input.required<readonly string[]>();
  /** How often the words stand on the page. */
  readonly times = input(1);

  protected readonly columns = computed(() => {
    const count = this.words().length * this.times();
    return count <= 30 ? 3 : count <= 48 ? 4 : 5;
  });
  /** A Chinese word is one sign, and needs its strokes to be seen. */
  protected readonly areSigns = computed(() => this.words().every((word) => word.length === 1));
}
