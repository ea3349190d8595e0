import {
  ChangeDetectorRef,
  Directive,
  ElementRef,
  inject,
  Injector,
  Renderer2,
  ViewContainerRef,
  type ProviderToken,
  type SimpleChanges,
} from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { ActivatedRoute, Router, type Data, type Resolve } from '@angular/router';
import {
  BehaviorSubject,
  endWith,
  firstValueFrom,
  ignoreElements,
  isObservable,
  takeUntil,
  type Observable,
} from 'rxjs';
import { AppPlugin } from '#shell/device/app';
import { cacheGetter } from '#toolkit/members';
import { sleep } from '#toolkit/deferred';
import { registerDevHandleLazy } from './dev-registry';
import {
  StandardDialogs,
  type TipDialogInput,
  type ConfirmDialogInput,
  type DialogOpenOptions,
  type PromptDialogInput,
} from './dialogs';
import { Environment, type AppEnvironment } from './environment';
import {
  addLifecycleHooks,
  hookDecorator,
  LIFECYCLE,
  LifecycleSubject,
  runLifecycleHooks,
} from './lifecycle';
import { LoggerService, type Logger, type LoggerInternalConfig } from './logger';
import type { QueryTexts } from './nav-router';
import { NavController, type QueryName } from './navigation';
import { whenIdle } from './pacing';
import { PageBridgeDirective, type ReturningPage } from './page-results';
import { State, States } from './state';
import { ThemeStorageDirective, type PageTheme } from './theme-storage';

export abstract class PipeBase {
  protected readonly injector = inject(Injector);
  __console_internal_config__?: LoggerInternalConfig;

  @cacheGetter
  get console(): Logger {
    return this.injector.get(LoggerService).createLoggerFromPipe(this);
  }
}

/**
 * The capitalised members of the bases are decorators: `@PageBase.State()` for a field that the template shows,
 * `@PageBase.OnInit()` for a method that runs at that moment. Hooks take an order, 1 by default; lower ones run
 * earlier.
 */
@Directive()
export abstract class DirectiveBase {
  static readonly State = State;
  static readonly States = States;
  /** Runs before `OnInit`, when inputs and query parameters have their values. */
  static readonly OnConstructor = hookDecorator('ngOnConstructor');
  static readonly OnChanges = hookDecorator('ngOnChanges');
  static readonly OnInit = hookDecorator('ngOnInit');
  static readonly OnDestroy = hookDecorator('ngOnDestroy');

  /** Runs a method when any of these inputs has changed, and passes it only their changes. */
  static OnChangesBy(inputs: string | readonly string[], order = 1) {
    return (prototype: object, method: string): void => {
      addLifecycleHooks(
        prototype,
        'ngOnChanges',
        function (changes: SimpleChanges) {
          const named = Object.entries(changes).filter(([input]) => [inputs].flat().includes(input));
          if (named.length > 0)
            (this as Record<string, (changes: SimpleChanges) => void>)[method]!(Object.fromEntries(named));
        },
        order,
      );
    };
  }

  readonly lifecycle$ = new LifecycleSubject();
  readonly injector = inject(Injector);
  __console_internal_config__?: LoggerInternalConfig;

  constructor() {
    registerDevHandleLazy(() => [
      `${this.devPrefix}_${this.hostElement.localName?.replaceAll('-', '_') ?? ''}`,
      this,
    ]);
  }

  protected get devPrefix(): string {
    return `${this.console.getName().replace(/[-/]/g, '_')}$`;
  }

  @cacheGetter
  get console(): Logger {
    return this.injectorForceGet(LoggerService).createLoggerFromDirective(this);
  }

  @cacheGetter
  get hostElement(): HTMLElement {
    return this.injectorForceGet<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  }

  get vcRef(): ViewContainerRef {
    return this.injectorForceGet(ViewContainerRef);
  }

  get environment(): AppEnvironment {
    return this.injectorForceGet(Environment);
  }

  @cacheGetter
  get nav(): NavController {
    return this.injectorForceGet(NavController);
  }

  /** Returns the instance for the token. Throws if nothing provides one. */
  injectorForceGet<T>(token: ProviderToken<T>): T {
    return this.injector.get(token);
  }

  get isDestroyed(): boolean {
    return this.lifecycle$.value === LIFECYCLE.on_destroy;
  }

  /** Returns the stream, but ends it when this object is destroyed. */
  takeUntilDestroy<T>(source: Observable<T>): Observable<T> {
    return source.pipe(takeUntil(this.lifecycle$.pipe(ignoreElements(), endWith(true))));
  }

  ngOnConstructor(): void {
    runLifecycleHooks(this, 'ngOnConstructor');
  }

  ngOnChanges(changes: SimpleChanges): void {
    runLifecycleHooks(this, 'ngOnChanges', changes);
  }

  ngOnInit(): void {
    this.ngOnConstructor();
    this.lifecycle$.nextByName('on_init');
    runLifecycleHooks(this, 'ngOnInit');
  }

  ngOnDestroy(): void {
    this.lifecycle$.nextByName('on_destroy');
    this.lifecycle$.complete();
    runLifecycleHooks(this, 'ngOnDestroy');
  }
}

@Directive()
export abstract class ComponentBase extends DirectiveBase {
  static readonly AfterContentInit = hookDecorator('ngAfterContentInit');
  static readonly AfterViewInit = hookDecorator('ngAfterViewInit');

  readonly cdRef = inject(ChangeDetectorRef);

  protected override get devPrefix(): string {
    return 'comp';
  }

  @cacheGetter
  override get console(): Logger {
    return this.injectorForceGet(LoggerService).createLoggerFromComp(this, this.__console_internal_config__);
  }

  get renderer2(): Renderer2 {
    return this.injectorForceGet(Renderer2);
  }

  get domSanitizer(): DomSanitizer {
    return this.injectorForceGet(DomSanitizer);
  }

  /**
   * Redraws the view once, after the current task. Only needed after changes of values that the template shows, but
   * that are not declared as `State`.
   */
  requestUpdate(): void {
    if (!this.isDestroyed) this.cdRef.markForCheck();
  }

  /** Redraws the view now. */
  performUpdate(): void {
    if (!this.isDestroyed) this.cdRef.detectChanges();
  }

  alert(input: TipDialogInput, options?: DialogOpenOptions): Promise<void> {
    return this.injectorForceGet(StandardDialogs).alert(input, options);
  }

  confirm(input: ConfirmDialogInput, options?: DialogOpenOptions): Promise<boolean> {
    return this.injectorForceGet(StandardDialogs).confirm(input, options);
  }

  prompt(input: PromptDialogInput, options?: DialogOpenOptions): Promise<string | null> {
    return this.injectorForceGet(StandardDialogs).prompt(input, options);
  }

  get activatedRoute(): ActivatedRoute {
    return this.injectorForceGet(ActivatedRoute);
  }

  /**
   * The data of the route and the results of its resolvers, by key. The resolvers run again when the user comes back to
   * the page.
   */
  get resolveData(): Data {
    return this.activatedRoute.snapshot.data;
  }

  get resolveData$(): Observable<Data> {
    return this.activatedRoute.data;
  }

  /** Runs a resolver for the current address. */
  async getResolver<T>(type: ProviderToken<Resolve<T>>): Promise<T> {
    const { snapshot } = this.injectorForceGet(Router).routerState;
    const result = await this.injectorForceGet(type).resolve(snapshot.root, snapshot);
    return (isObservable(result) ? firstValueFrom(result) : result) as Promise<T>;
  }

  /** Runs resolvers one after another, and returns their results by key. */
  async getResolveData<T extends object>(types: {
    [Key in keyof T]: ProviderToken<Resolve<T[Key]>>;
  }): Promise<T> {
    const results = {} as T;
    for (const key of Object.keys(types) as (keyof T)[]) results[key] = await this.getResolver(types[key]);
    return results;
  }

  ngAfterContentInit(): void {
    this.lifecycle$.nextByName('after_content_init');
    runLifecycleHooks(this, 'ngAfterContentInit');
  }

  ngAfterViewInit(): void {
    this.lifecycle$.nextByName('after_view_init');
    runLifecycleHooks(this, 'ngAfterViewInit');
  }
}

export type PauseReason = 'app' | 'nav';

/** A page, or a page-like part of the screen, such as the content of a tab, a sheet or a dialog. */
@Directive()
export abstract class PageBase extends ComponentBase {
  /** Runs soon after the view exists, if possible when the phone is idle. */
  static readonly OnReady = hookDecorator('ngOnReady');
  static readonly OnPause = hookDecorator('ngOnPause');
  static readonly OnResume = hookDecorator('ngOnResume');

  /** Field decorator: sets the field to the query parameter of that name, a text or a list of texts, if given. */
  static QueryParam(name: QueryName) {
    return PageBase.fromQuery((query, initial) => (name in query ? query[name] : initial));
  }

  /** Field decorator: all query parameters, merged into the field's initial value. */
  static QueryParams() {
    return PageBase.fromQuery((query, initial) => ({ ...(initial as object | undefined), ...query }));
  }

  private static fromQuery(valueOf: (query: QueryTexts, initial: unknown) => unknown) {
    return (prototype: object, field: string): void => {
      addLifecycleHooks(
        prototype as PageBase,
        'ngOnConstructor',
        function () {
          if (this.givenInputs.has(field)) return;
          const page = this as unknown as Record<string, unknown>;
          page[field] = valueOf(this.nav.getQueryParams(this.activatedRoute.snapshot), page[field]);
        },
        0,
      );
    };
  }

  /** Why the page is paused: the app is in the background, another page covers this one, or both. */
  readonly pauseReasons$ = new BehaviorSubject(new Set<PauseReason>());
  /** Inputs set by a parent take precedence over query parameters. */
  private readonly givenInputs = new Set<string>();

  protected override get devPrefix(): string {
    return 'page';
  }

  get isPaused(): boolean {
    return this.pauseReasons$.value.size > 0;
  }

  /** The page's theme, once its view exists. */
  get pageTheme$(): BehaviorSubject<PageTheme> | undefined {
    const theme = ThemeStorageDirective.of(this.hostElement);
    if (!theme)
      this.console.warn('miss ThemeStorageDirective, are you missing <common-page> or [wThemeStorage]?');
    return theme?.theme$;
  }

  override ngOnChanges(changes: SimpleChanges): void {
    for (const input in changes) this.givenInputs.add(input);
    super.ngOnChanges(changes);
  }

  override ngOnInit(): void {
    super.ngOnInit();
    this.injector.get(PageBridgeDirective, null)?.notify(this);
    void this.followApp();
  }

  private async followApp(): Promise<void> {
    const paused$ = await AppPlugin.getIsPaused$();
    this.takeUntilDestroy(paused$).subscribe((paused) =>
      paused ? this.ngOnPause('app') : this.ngOnResume('app'),
    );
  }

  override ngAfterViewInit(): void {
    super.ngAfterViewInit();
    void this.becomeReady();
  }

  /** Runs the `OnReady` hooks. The two delays are a third and two thirds of a page's transition. */
  private async becomeReady(): Promise<void> {
    await sleep(180);
    await whenIdle({ timeout: 360 });
    if (!this.isDestroyed) this.ngOnReady();
  }

  ngOnReady(): void {
    this.lifecycle$.nextByName('on_ready');
    runLifecycleHooks(this, 'ngOnReady');
  }

  ngOnPause(reason: PauseReason): void {
    if (this.isDestroyed) return;
    const reasons = this.pauseReasons$.value;
    const wasPaused = this.isPaused;
    this.pauseReasons$.next(reasons.add(reason));
    if (!wasPaused) runLifecycleHooks(this, 'ngOnPause', reasons);
  }

  ngOnResume(reason: PauseReason): void {
    if (this.isDestroyed) return;
    const reasons = this.pauseReasons$.value;
    if (!reasons.delete(reason)) return;
    this.pauseReasons$.next(reasons);
    if (!this.isPaused) runLifecycleHooks(this, 'ngOnResume');
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    (this as ReturningPage).returnValue$?.finally();
  }
}

export {
  /** Components that navigate and open dialogs. */
  ComponentBase as NavComponentBase,
  /** Page-like parts of a screen, such as the cards of dialogs. */
  PageBase as NavPageBase,
};
