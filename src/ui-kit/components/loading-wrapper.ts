/*
 * Lays a spinner and the projected content in the same grid cell and fades between them. The task
 * in `waitFor` drives an effect that sets `running`; this or `showLoading` makes `loading` true,
 * which moves the content away and creates the spinner. The chosen transforms reach the styles as
 * custom properties on the host, and serve for both coming in and going away. The content stays in
 * the page throughout, so its state survives the wait.
 */
import { booleanAttribute, Component, computed, effect, input, signal } from '@angular/core';
import { firstValueFrom, isObservable } from 'rxjs';
import { isPromiseLike } from '#toolkit/deferred';
import { SpinnerComponent } from './spinner';

export interface LoadingAnimation {
  /** The transform of each part while it is hidden. */
  readonly spinner: string;
  readonly content: string;
}

/**
 * The names tell where the content goes as it leaves. With 'content-to-right' it moves right by
 * half its width, while the spinner comes in from the left.
 */
const LOADING_ANIMATIONS = {
  'content-to-right': { spinner: 'translateX(-50%)', content: 'translateX(50%)' },
  'content-to-left': { spinner: 'translateX(50%)', content: 'translateX(-50%)' },
  'content-to-top': { spinner: 'translateY(50%)', content: 'translateY(-50%)' },
  'content-to-bottom': { spinner: 'translateY(-50%)', content: 'translateY(50%)' },
  'content-zoom-out': { spinner: 'scale(1.5)', content: 'scale(0.5)' },
  'content-zoom-in': { spinner: 'scale(0.5)', content: 'scale(1.5)' },
} satisfies Record<string, LoadingAnimation>;

/** Shows a spinner in place of its content while a task runs: `<vo-loading-wrapper [waitFor]="submit.running">`. */
@Component({
  selector: 'vo-loading-wrapper',
  imports: [SpinnerComponent],
  template: `
    <div class="content" [class.w-full]="contentWidthFull()" [class.away]="loading()"><ng-content /></div>
    @if (loading()) {
      <vo-spinner class="spinner" role="status" [theme]="loadingTheme()" animate.leave="away" />
    }
  `,
  styles: `
    :host {
      grid-template: 'content' 1fr / 1fr;
      place-items: center;
    }
    .content,
    .spinner {
      grid-area: content;
      transition: 0.54s cubic-bezier(0.36, 0.72, 0, 1);
      transition-property: opacity, transform;
    }
    .spinner {
      z-index: 1;
      font-size: 1.5em;
      pointer-events: none;
    }
    .content.away {
      opacity: 0;
      transform: var(--content-away);
    }
    .spinner.away {
      opacity: 0;
      transform: var(--spinner-away);
    }
    @starting-style {
      .content {
        opacity: 0;
        transform: var(--content-away);
      }
      .spinner {
        opacity: 0;
        transform: var(--spinner-away);
      }
    }
  `,
  host: {
    '[class]': 'displayInline() ? "inline-grid" : "grid"',
    '[style.--content-away]': 'animation().content',
    '[style.--spinner-away]': 'animation().spinner',
    '[attr.aria-busy]': 'loading()',
  },
})
export class LoadingWrapperComponent {
  /** A promise or a stream. The spinner shows until the promise is settled, or the stream has emitted or ended. */
  readonly waitFor = input<unknown>();
  /**
   * Shows the spinner without a task. False doesn't hide it while a task is running.
   */
  readonly showLoading = input(false, { transform: booleanAttribute });

  readonly loadingTheme = input<'spinner' | 'ellipsis'>('spinner');
  readonly loadingAnimation = input<keyof typeof LOADING_ANIMATIONS>('content-zoom-out');
  /**
   * Takes the place of the animation named by `loadingAnimation`.
   */
  readonly loadingAnimationConfig = input<LoadingAnimation>();
  readonly displayInline = input(false, { transform: booleanAttribute });
  readonly contentWidthFull = input(false, { transform: booleanAttribute });

  private readonly running = signal(false);
  protected readonly loading = computed(() => this.showLoading() || this.running());
  protected readonly animation = computed(
    () => this.loadingAnimationConfig() ?? LOADING_ANIMATIONS[this.loadingAnimation()],
  );

  constructor() {
    effect((onCleanup) => {
      const source = this.waitFor();
      // A stream that ends without a value makes this promise reject, which also counts as the end
      // below.
      const task = isObservable(source) ? firstValueFrom(source) : source;
      // Any other value, such as undefined, turns the spinner off, even if an earlier task is
      // still running.
      this.running.set(isPromiseLike(task));
      if (!isPromiseLike(task)) return;
      // If task A is replaced by B and settles first, its `end` must not hide the spinner that now
      // belongs to B.
      let isLatest = true;
      onCleanup(() => (isLatest = false));
      const end = () => {
        if (isLatest) this.running.set(false);
      };
      // A failure ends the wait just as success does. The rejection is swallowed here, so whoever
      // owns the task must report it.
      task.then(end, end);
    });
  }
}
