/*
 * Controls this window through the host and follows its state. Requests built by `ask` first wait
 * for `windowInfo`, and the socket of `state` takes its `wid` from the same place. `openInBrowser`
 * addresses a different module and sends no window id.
 */
import { loadOnce } from '#toolkit/call-once';
import { BasePlugin } from './module-client';
import { StateObserver } from './state-observer';

/** How the host draws the window. The host may send more fields. */
export interface WindowState {
  readonly topBarBackgroundColor?: string;
  readonly topBarContentColor?: string;
  readonly topBarOverlay?: boolean;
  readonly bottomBarBackgroundColor?: string;
  readonly bottomBarContentColor?: string;
  readonly bottomBarOverlay?: boolean;
  readonly keyboardOverlaysContent?: boolean;
}

type WindowInfo = Readonly<Record<string, unknown>> & { readonly wid: string };

const WINDOW_MODULE = 'window.sys.tessel';
const module = new BasePlugin(WINDOW_MODULE);
const windowInfo = loadOnce(() =>
  module.fetchApi('/window-info', { pathPrefix: 'internal' }).object<WindowInfo>(),
);

/** Sends a request about this window. Each such request must contain the window's id. */
async function ask(path: string, given: object = {}) {
  // The window's own fields are spread last, so a `wid` in `given` can't replace the real one.
  const search = { ...given, ...(await windowInfo()) };
  // Wrapped in an object because an async function resolves a bare promise before its caller gets
  // it, and callers need the request itself to choose `void()` or `object()`.
  return { reply: module.fetchApi(path, { search }) };
}
const tell = (path: string) => async (): Promise<void> => (await ask(path)).reply.void();
const fetchState = async (): Promise<WindowState> => (await ask('/getState')).reply.object();

const state = new StateObserver<WindowState>(module, fetchState, async ({ searchParams }) => {
  searchParams.set('wid', (await windowInfo()).wid);
});

export const WindowPlugin = {
  mmid: WINDOW_MODULE,
  state,
  getState: (force?: boolean): Promise<WindowState> => state.getState(force),
  getDisplay: async (): Promise<unknown> => (await ask('/display')).reply.object(),
  // Does not touch `state`: once a state is known, `getState()` returns the earlier one until it
  // is forced or an observed change arrives.
  setStyle: async (style: WindowState): Promise<void> => (await ask('/setStyle', style)).reply.void(),
  focusWindow: tell('/focus'),
  blurWindow: tell('/blur'),
  maximize: tell('/maximize'),
  unMaximize: tell('/unMaximize'),
  visible: tell('/visible'),
  close: tell('/close'),
  openInBrowser: (url: string): void => {
    new BasePlugin('web.browser.tessel')
      .fetchApi('/openinbrowser', { search: { url } })
      .catch((error: unknown) => console.warn(error));
  },
};
