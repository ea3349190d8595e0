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
    '[style.--columns]': 'columns()',
    '[class.many]': 'columns() === 4',
    '[class.most]': 'columns() === 5',
  },
})
export class MnemonicWordsComponent {
  readonly wordsOnPage = input.required<number>();

  protected readonly columns = computed(() =>
    this.wordsOnPage() <= 30 ? 3 : this.wordsOnPage() <= 48 ? 4 : 5,
  );
}
