/*
 * Runs a small app of four pages whose moves and lifecycle events can be followed from outside.
 * The pages share a base class that writes their events into one diary and keeps a weak reference
 * to each page. The start page opens the word page and shows the value that it returns, while
 * guards on other routes refuse or redirect. The root component puts the diary, the references and
 * the navigation objects on `globalThis`, where a script in the page can read them.
 */
import { Component, inject, provideZonelessChangeDetection } from '@angular/core';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { bootstrapApplication } from '@angular/platform-browser';
import { Router, type CanActivateFn, type Routes } from '@angular/router';
import { PageBase } from '#shell/framework/bases';
import { AppComponentToken } from '#shell/framework/environment';
import { FormValidator } from '#shell/framework/form-validators';
import { NavController, provideNavigation, type NoQuery } from '#shell/framework/navigation';
import { OpenOverlays } from '#shell/framework/overlays';
import { PageReturnController, ReturnValueSubject } from '#shell/framework/page-results';
import { singleFlight } from '#shell/framework/pacing';
import { FormValidationTopTipsComponent } from '#shell/framework/validation-top-tips';
import { CommonPagesOutlet } from '#ui-kit/page/pages-outlet';
import { work } from '../../support/held-work';

/**
 * Merges these pages into the framework's own interface, so that `routeTo` and its kin know their
 * names and queries. It exists for the type checker alone, and adds no routes: those are in
 * `routes` below.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    start: NoQuery;
    word: { phrase: string; times?: number; gone?: string };
    end: { phrase?: string };
    broken: NoQuery;
  }
}

/** The events of all pages, such as "start pause". */
const diary: string[] = [];
/** All pages that were created, in weak references, to see which are released. */
const pages: WeakRef<object>[] = [];

abstract class SamplePage extends PageBase {
  abstract readonly name: string;
  @PageBase.QueryParam('phrase') phrase = '';

  /**
   * Reads `name` when a hook runs, not in a constructor: a subclass sets its fields only after the
   * base constructor has ended.
   */
  private note(what: string): void {
    diary.push(`${this.name} ${what}`);
  }
  @PageBase.OnInit() protected noteInit(): void {
    // Weak, so that this list does not itself keep a page in memory.
    pages.push(new WeakRef(this));
    // Without a phrase, trim() drops the space left at the end: "start init", but "word init legal
    // winner thank year".
    this.note(`init ${this.phrase}`.trim());
  }
  @PageBase.OnReady() protected noteReady(): void {
    this.note('ready');
  }
  @PageBase.OnPause() protected notePause(): void {
    this.note('pause');
  }
  @PageBase.OnResume() protected noteResume(): void {
    this.note('resume');
  }
  @PageBase.OnDestroy() protected noteDestroy(): void {
    this.note('destroy');
  }
}

@Component({
  selector: 'sample-word',
  template: `
    <h1>Word</h1>
    <p>Phrase: {{ phrase }}</p>
    <button (click)="answer()">Answer</button>
    <button (click)="nav.routeTo('end', { phrase }, true)">Replace</button>
    <button (click)="nav.routeTo('word', { phrase: phrase + ' again' })">Again</button>
    <button (click)="nav.back()">Back</button>
  `,
})
class WordPage extends SamplePage {
  readonly name = 'word';
  readonly returnValue$ = new ReturnValueSubject<string>();

  protected answer(): void {
    // The value goes out before the page is left. StartPage gets it through its
    // PageReturnController, so the phrase 'legal winner' comes back as 'LEGAL WINNER'.
    this.returnValue$.return(this.phrase.toUpperCase());
    this.nav.back();
  }
}

@Component({
  selector: 'sample-start',
  imports: [FormValidationTopTipsComponent, ReactiveFormsModule],
  template: `
    <h1>Start</h1>
    <w-form-validation-top-tips tips="One word, please" [tipControl]="word" />
    <input aria-label="Note" />
    <input aria-label="Word" [formControl]="word" />
    <output>{{ answer }}</output>
    <button (click)="nav.routeTo('word', { phrase: 'legal winner thank year', times: 2, gone: undefined })">
      Ask
    </button>
    <button (click)="count()">{{ count.running ? 'Counting' : counted }}</button>
    <div style="height: 300px; overflow: auto" data-testid="list">
      <div style="height: 3000px">A long list</div>
    </div>
  `,
})
class StartPage extends SamplePage {
  readonly name = 'start';
  @PageBase.State() answer = '';
  protected readonly word = new FormControl('', new FormValidator(this).whitespace);
  @PageBase.State() counted = 0;
  private readonly words = new PageReturnController(this, WordPage);

  /**
   * The number rises only after `work()` resolves, and stays as it was if that rejects. While
   * `count.running` is true, the button shows 'Counting' in its place.
   */
  protected readonly count = singleFlight(async () => {
    await work();
    this.counted++;
  });

  @PageBase.OnInit() protected listen(): void {
    // The subscription is tied to the life of this page, so it has to be made again by each new
    // StartPage.
    this.takeUntilDestroy(this.words.pageReturn$).subscribe((word) => (this.answer = word));
  }
}

@Component({
  selector: 'sample-end',
  template: `
    <h1>End</h1>
    <p>Phrase: {{ phrase }}</p>
    <button (click)="nav.back()">Back</button>
    <button (click)="nav.routeBack('start')">Start</button>
    <button (click)="nav.setPageRoot('start')">New root</button>
  `,
})
class EndPage extends SamplePage {
  readonly name = 'end';
}

@Component({ selector: 'sample-broken', template: '<h1>Broken</h1>' })
class BrokenPage extends SamplePage {
  readonly name = 'broken';

  constructor() {
    super();
    // Each attempt to create this page throws, so a navigation to `broken` fails while its
    // component is being made.
    throw new Error('never made');
  }
}

/** Whether the guard lets the user in. It does so only once, like a lock. */
let isOpen = true;
/**
 * Reads the flag before closing it, so the first call gives true, and later calls redirect to
 * `/end?phrase=locked`. The flag belongs to the module, so only a reload opens the lock again.
 */
const once: CanActivateFn = () => {
  const canEnter = isOpen;
  isOpen = false;
  return canEnter || inject(Router).createUrlTree(['/end'], { queryParams: { phrase: 'locked' } });
};
const toEnd: CanActivateFn = () =>
  inject(Router).createUrlTree(['/end'], { queryParams: { phrase: 'redirected' } });
/**
 * Looks for the key alone, so an empty phrase passes too. A false result cancels the navigation.
 */
const withPhrase: CanActivateFn = () => 'phrase' in inject(NavController).getQueryParams();

/**
 * The first route needs `pathMatch: 'full'`, because an empty path is a prefix of each address and
 * would redirect them all. `elsewhere` does not get to show WordPage, as its guard always answers
 * with another address.
 */
const routes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: '/start' },
  { path: 'start', component: StartPage },
  { path: 'word', component: WordPage, canActivate: [withPhrase] },
  { path: 'end', component: EndPage },
  { path: 'broken', component: BrokenPage },
  { path: 'once', component: WordPage, canActivate: [once] },
  { path: 'elsewhere', canActivate: [toEnd], component: WordPage },
];

@Component({
  selector: 'ravelin-app',
  imports: [CommonPagesOutlet],
  template: '<common-pages-outlet />',
})
class Sample {
  constructor() {
    // The arrays are passed by reference, so entries made later can be seen as well.
    const sample = { diary, pages, nav: inject(NavController), overlays: inject(OpenOverlays) };
    Object.assign(globalThis, { sample });
  }
}

export function start(): Promise<unknown> {
  return bootstrapApplication(Sample, {
    providers: [
      provideZonelessChangeDetection(),
      provideNavigation(routes),
      { provide: AppComponentToken, useValue: Sample },
    ],
  });
}
