import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, it, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { PromiseOut } from '#toolkit/deferred';
import { remoteOf } from '../ipc/endpoint';
import type { FetchHandler } from '../ipc/fetch-handlers';
import { IPC_ROLE } from '../ipc/messages';
import { StreamIpc } from '../ipc/stream-ipc';
import { socketIpc } from '../ipc/web-socket';
import type { CloseWatcher } from './close-watcher';
import type { BarState, Distances, StateCoder } from './state-plugins';

const asked: string[] = [];
const answers: Record<string, unknown> = {
  '/internal/window-info': { wid: 'w1' },
  '/barcode-scanning.sys.tessel/process': [{ data: 'text' }],
  '/window.sys.tessel/createModal': { modalId: 'm1', renderId: 'r1' },
  '/dock.sys.tessel/getState': { color: 'green', insets: { left: 0, top: 0, right: 0, bottom: 40 } },
  '/window.sys.tessel/getState': { topBarBackgroundColor: 'red', topBarContentColor: '#FFFFFF' },
};
const server = createServer((request, response) => {
  asked.push(request.url!);
  const { pathname } = new URL(request.url!, 'http://host');
  const isRefused = pathname.startsWith('/torch');
  response.writeHead(isRefused ? 403 : 200, isRefused ? 'no torch here' : undefined);
  response.end(JSON.stringify(answers[pathname] ?? true));
});

/** Answers as the other app to which this app sends requests. */
const answerApp = vi.fn<FetchHandler>();
/** How the host answers on its sockets, by path. */
const sockets: Record<string, (socket: WebSocket) => unknown> = {
  '/internal/registry-callback': async (socket) => {
    const ipc = socketIpc(socket, remoteOf('host.tessel'), IPC_ROLE.SERVER);
    const tell = (callback: object) =>
      ipc.request('http://app/', { method: 'POST', body: JSON.stringify(callback) });
    await tell({ type: 'open' });
    await tell({ type: 'close-alert', confirm: true });
  },
  '/wallet-1': (socket) => socketIpc(socket, remoteOf('host.tessel'), IPC_ROLE.SERVER).onFetch(answerApp),
  '/geolocation.sys.tessel/location': (socket) =>
    setTimeout(() => ['', 'no JSON', '{"x":1}'].forEach((reading) => socket.send(reading)), 50),
  '/window.sys.tessel/observe': (socket) => {
    socket.send(new TextEncoder().encode('{"topBarContentColor":"#000000"}\n{"topBar'));
    socket.send(new TextEncoder().encode('Overlay":true}\n'));
    socket.close();
  },
};
new WebSocketServer({ server }).on('connection', (socket, { url }) => {
  asked.push(url!);
  sockets[url!.split('?')[0]!]!(socket as unknown as WebSocket);
});
await new Promise<void>((resolve) => server.listen(0, resolve));
afterAll(() => void server.close());

const origin = `http://localhost:${(server.address() as AddressInfo).port}`;
vi.stubGlobal('location', new URL(`${origin}/?X-Ondrel-External-Url=wallet-1`));
const navigation = new EventTarget();
vi.stubGlobal('navigation', navigation);
const listeners = new Map<string, (event: object) => void>();
vi.stubGlobal('addEventListener', (type: string, listener: (event: object) => void) =>
  listeners.set(type, listener),
);
const [{ alert }, { GeolocationPlugin }, { WindowPlugin }, bars, plugins, { Insets }] = await Promise.all([
  import('./modals'),
  import('./subscriptions'),
  import('./window'),
  import('./bars'),
  import('./plugins'),
  import('./insets'),
]);

it('shows an alert over the window, and returns what the user chose', async () => {
  expect(await alert({ title: 'Sure?', type: 'kind' })).toBe(true);
  const { searchParams } = new URL(
    asked.findLast((url) => url.includes('createModal'))!,
    origin,
  );
  expect([...searchParams.keys()]).toEqual(['type', 'title', 'callbackUrl', 'open', 'once']);
  expect(JSON.parse(searchParams.get('callbackUrl')!)).toMatch(/\/internal\/callback\?id=alert-\w+$/);
});

it('passes on readings as they arrive, and drops invalid ones', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const subscription = await GeolocationPlugin.createLocation({ precise: true });
  const reading = await new Promise((resolve) => subscription.listen(resolve));
  subscription.stop();
  expect(reading).toEqual({ x: 1 });
  expect(asked.at(-1)).toBe('/geolocation.sys.tessel/location?precise=true');
});

it("follows the window's state, which the bars show", async () => {
  expect(await bars.TesselStatusBarPlugin.getState()).toMatchObject({ color: 'red', style: 'LIGHT' });
  const states: unknown[] = [];
  const stop = WindowPlugin.state.onChange((state) => states.push(state));
  await WindowPlugin.state.observe();
  stop();
  expect(states).toEqual([{ topBarContentColor: '#000000' }, { topBarOverlay: true }]);
  expect(asked.at(-1)).toBe('/window.sys.tessel/observe?wid=w1');
});

it('sets one part of a state, which also resets the style of a bar', async () => {
  await bars.TesselStatusBarPlugin.setStateByKey('color', 'blue');
  await bars.VirtualKeyboardPlugin.setStateByKey('overlay', true);
  expect(asked.slice(-2)).toEqual([
    '/window.sys.tessel/setStyle?topBarBackgroundColor=blue&topBarContentColor=auto&wid=w1',
    '/window.sys.tessel/setStyle?keyboardOverlaysContent=true&wid=w1',
  ]);
});

it('sends each module its requests in the form that it expects', async () => {
  await plugins.TesselToastPlugin.show({ text: 'Hello' });
  await plugins.TesselSplashScreenPlugin.show({ autoHide: false });
  await plugins.TesselSplashScreenPlugin.hide();
  expect(asked.slice(-3)).toEqual([
    '/toast.sys.tessel/show?message=Hello&duration=long&position=bottom',
    '/splash-screen.nativeui.browser.tessel/show?autoHide=false',
    '/splash-screen.nativeui.browser.tessel/hide',
  ]);
  expect(await plugins.BiometricsPlugin.check()).toBe(0);
  const { BarcodeScanningPlugin } = await import('./barcode-scanning');
  expect(await BarcodeScanningPlugin.process(new Blob(['picture']))).toEqual(['text']);
  expect(asked.at(-1)).toBe('/barcode-scanning.sys.tessel/process?rotation=0&formats=QR_CODE');
  await expect(plugins.TorchPlugin.toggleTorch()).rejects.toThrow('no torch here');
  expect(new Insets(0, 96, 0, 48).toCssText({ density: 3 })).toBe(
    '--inset-left:0px; --inset-top:32px; --inset-right:0px; --inset-bottom:16px;',
  );
});

it('cancels the stream of a request that is answered without reading it', async () => {
  const { ServiceWorkerFetchEvent } = await import('./service-worker');
  const [app, other] = [IPC_ROLE.SERVER, IPC_ROLE.CLIENT].map(
    (role) => new StreamIpc(remoteOf('other'), role),
  );
  void app!.bindIncomeStream(other!.stream);
  void other!.bindIncomeStream(app!.stream);
  app!.onRequest((request) => new ServiceWorkerFetchEvent(request).respondWith({ data: null }));
  const cancel = vi.fn();
  await other!.request('http://app/', { method: 'POST', body: new ReadableStream({ cancel }) });
  expect(cancel).toHaveBeenCalled();
});

it('aborts a request to another app, before and during its answer', async () => {
  vi.stubGlobal('document', { baseURI: origin });
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.spyOn(console, 'warn').mockReturnValue();
  const { TesselAppBridge } = await import('../app-bridge');
  const bridge = new TesselAppBridge();
  answerApp.mockResolvedValueOnce({ body: '{"data":[1]}' });
  expect(await bridge.getExternalAppData('shop.tessel', '/list', { type: 'all' }).getData()).toEqual([1]);
  const { ipcRequest } = answerApp.mock.lastCall![0];
  expect([ipcRequest.url, ipcRequest.headers.get('mmid')]).toEqual([
    `${origin}/list?type=all`,
    'shop.tessel',
  ]);

  for (const isAnswering of [false, true]) {
    const [asked, aborted] = [new PromiseOut(), new PromiseOut()];
    const cancel = vi.fn();
    answerApp.mockImplementationOnce(async () => {
      if (!isAnswering) {
        asked.resolve();
        await aborted.promise;
      }
      return { body: new ReadableStream({ pull: () => asked.resolve(), cancel }, { highWaterMark: 0 }) };
    });
    const request = bridge.getExternalAppData('shop.tessel', '/list');
    await asked.promise;
    request.abort();
    aborted.resolve();
    await expect(request.getData()).rejects.toThrow('request abort');
    await vi.waitFor(() => expect(cancel).toHaveBeenCalledOnce());
  }
});

type HostBar = Omit<BarState, 'insets'> & { readonly insets: Distances };

it("reads and sets a bar's state in a module of its own", async () => {
  const { BarStatePluginBase } = await import('./state-plugins');
  class DockPlugin extends BarStatePluginBase<HostBar> {
    protected readonly coder: StateCoder<BarState, HostBar> = this.baseCoder;
  }
  const plugin = new DockPlugin('dock.sys.tessel');
  const states: BarState[] = [];
  plugin.state.onChange((state) => states.push(state));
  expect(await plugin.getColor()).toBe('green');
  expect(states[0]!.insets.toCss({ density: 2 })[3]).toEqual(['--inset-bottom', '20px']);
  await plugin.getState(true);
  await plugin.hide();
  await plugin.setStateByKey('insets', new Insets(1, 2, 3, 4));
  expect(asked.slice(-4).map(decodeURIComponent)).toEqual([
    '/dock.sys.tessel/getState?rid=1',
    '/dock.sys.tessel/getState?rid=2',
    '/dock.sys.tessel/setState?visible=false',
    '/dock.sys.tessel/setState?insets={"left":1,"top":2,"right":3,"bottom":4}',
  ]);
});

it('calls listeners with the data of an event, as often as they registered', async () => {
  const { EventPluginBase } = await import('./event-plugin');
  class DoorPlugin extends EventPluginBase<{ open: string }> {
    constructor() {
      super();
      const handler = () => this.notifyListeners('open', 'front');
      this.app_kit._windowListeners.set('open', { windowEventName: 'knock', handler, registered: false });
    }
  }
  const door = new DoorPlugin();
  const heard: string[] = [];
  const knock = () => {
    heard.length = 0;
    door.dispatchEvent(new Event('knock'));
    door.dispatchEvent(new Event('open'));
    return heard.join();
  };
  const listener = (where: string) => heard.push(where);
  const first = await door.addEventListener('open', listener);
  const second = door.addEventListener('open', listener);
  expect(knock()).toBe('front,front');
  door.removeEventListener('open', () => undefined);
  first.remove();
  expect(knock()).toBe('front');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  second.remove();
  expect(warn).toHaveBeenCalledWith("Using addListener() without 'await' is deprecated.");
  expect([knock(), door.hasListeners('open')]).toEqual(['', false]);
  await door.addEventListener('open', listener);
  expect(knock()).toBe('front');
});

it.each([
  ['ethernet', 'wifi'],
  ['toString', 'unknown'],
])('a connection of the type "%s" is %s', async (type, connectionType) => {
  vi.stubGlobal('navigator', { onLine: true, connection: { type } });
  const { TesselNetworkPlugin } = await import('./network');
  expect(await TesselNetworkPlugin.getStatus()).toEqual({ connected: true, connectionType });
});

it('closes the top dialog when the user goes back, in browsers without a CloseWatcher', async () => {
  const navigate = (navigationType: string) =>
    navigation.dispatchEvent(Object.assign(new Event('navigate', { cancelable: true }), { navigationType }));
  const { CloseWatcher } = await import('./close-watcher');
  const closed: string[] = [];
  for (const name of ['first', 'second', 'third', 'fourth']) {
    vi.stubGlobal('navigator', { userActivation: { isActive: true } });
    new CloseWatcher().onclose = () => closed.push(name);
  }
  await Promise.resolve();
  for (const key of ['a', 'Escape', 'Escape']) listeners.get('keydown')!({ key });
  expect(closed).toEqual(['fourth', 'third']);
  // Going back must not leave the page, but the page's own navigations must work.
  expect(['traverse', 'push', 'traverse'].map(navigate)).toEqual([false, true, true]);
  expect(closed).toEqual(['fourth', 'third', 'second', 'first']);
});

interface HostPage {
  readonly CloseWatcher: typeof CloseWatcher;
  readonly __native_close_watcher_kit__: {
    readonly _tasks: Map<string, (id: string) => void>;
    readonly _watchers: Map<string, EventTarget>;
  };
}

it("learns from the host's browser that the user goes back, if it has a message bridge", async () => {
  const postMessage = vi.fn();
  vi.stubGlobal('webkit', { messageHandlers: { closeWatcher: { postMessage } } });
  vi.stubGlobal('CloseWatcher', undefined);
  vi.stubGlobal('__native_close_watcher_kit__', undefined);
  vi.resetModules();
  await import('./close-watcher');
  const { CloseWatcher, __native_close_watcher_kit__: kit } = globalThis as unknown as HostPage;
  const watcher = new CloseWatcher();
  watcher.onclose = 5 as never;
  expect(watcher.onclose).toBe(null);
  const closed = (watcher.onclose = vi.fn());
  const { token } = postMessage.mock.lastCall![0] as { token: string };
  kit._tasks.get(token)!('cw-1');
  await watcher.close();
  expect(postMessage).toHaveBeenLastCalledWith({ id: 'cw-1' });
  kit._watchers.get('cw-1')!.dispatchEvent(new Event('close'));
  expect(closed).toHaveBeenCalledOnce();
  expect([kit._tasks.size, kit._watchers.size]).toEqual([0, 0]);
});
