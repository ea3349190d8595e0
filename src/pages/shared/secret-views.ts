/*
 * Two components that only lay out what the parent gives them: one warns before a secret, the
 * other frames the secret itself. Neither holds state, and the heading above the hints is the one
 * text fixed here. The secret is no input of the second component: the parent projects it and so
 * decides how it is drawn.
 */
import { Component, input } from '@angular/core';

/** The warning that comes before a secret. */
@Component({
  selector: 'w-secret-warning',
  template: `
    <!-- The picture gets smaller if the texts need the space: the warning below must be in view. -->
    <img class="low:mt-0 mx-auto mt-4 max-h-40 min-h-0 flex-[1_0_3rem]" alt="" [src]="picture()" />
    <h1 class="low:mt-2 low:text-xl mt-6 text-center text-2xl font-semibold text-balance">{{ heading() }}</h1>
    <p class="text-text low:mt-1 mt-3 text-center text-sm">{{ text() }}</p>
    <section class="bg-error/8 low:mt-3 low:p-3 mt-8 rounded-2xl p-4 text-sm">
      <h2 class="text-error font-semibold" i18n="@@secret.important">Important Hint !</h2>
      <ul class="mt-2 grid gap-2">
        @for (hint of hints(); track hint) {
          <li
            class="before:bg-error flex gap-2.5 before:mt-2 before:size-1.5 before:shrink-0 before:rounded-full"
          >
            {{ hint }}
          </li>
        }
      </ul>
    </section>
  `,
  host: { class: 'flex min-h-full flex-col' },
})
export class SecretWarningComponent {
  /**
   * The image has an empty `alt`, so screen readers skip it. Whatever the user must know belongs
   * in the texts.
   */
  readonly picture = input.required<string>();
  readonly heading = input.required<string>();
  readonly text = input.required<string>();
  readonly hints = input.required<readonly string[]>();
}

/** Shows a secret (the projected content) with a heading and advice. */
@Component({
  selector: 'w-secret-view',
  template: `
    <h1 class="low:text-xl text-2xl font-semibold">{{ heading() }}</h1>
    <p class="text-text low:mt-0 mt-1 text-sm">{{ caption() }}</p>
    <div class="low:mt-2 mt-4"><ng-content /></div>
    <p class="text-text low:mt-2 mt-4 text-xs leading-relaxed">{{ note() }}</p>
  `,
  host: { class: 'block' },
})
export class SecretViewComponent {
  readonly heading = input.required<string>();
  readonly caption = input.required<string>();
  readonly note = input.required<string>();
}
