import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { phone } from '#wallet/testing/phone';
import { installedPlugins } from '../../tools/phone/plugin-needs';

/** Answers that are always the same. Calls that nothing else answers get an empty record. */
const ANSWERS: Record<string, object> = {
  'Camera.checkPermissions': { camera: 'granted', photos: 'granted' },
  'Device.getId': { identifier: '0123456789abcdef' },
  'Filesystem.checkPermissions': { publicStorage: 'granted' },
  'Filesystem.stat': { uri: 'file:///data/file' },
  'Filesystem.writeFile': { uri: 'file:///data/file' },
  'Network.getStatus': { connected: true, connectionType: 'wifi' },
  'Share.canShare': { value: true },
  'Share.share': { activityType: 'com.example.chat' },
  'StatusBar.getInfo': { visible: true, style: 'LIGHT', overlays: true },
};

/**
 * From the next page on, the site runs as in a packed app on Android: Capacitor's own script runs first, and a phone
 * answers. Its plugins have the methods that their native sources have, so that a call of any other fails as it would
 * there.
 *
 * @param own the fake phone, which keeps the keys and reads the fingers
 * @returns the calls that reached the phone, such as "SplashScreen.hide", and the texts of its messages
 */
export async function actAsPhone(page: Page, own = phone()): Promise<string[]> {
  const calls: string[] = [];
  const keyStore = own as unknown as Record<string, (options: object) => Promise<object>>;
  await page.exposeFunction('askPhone', async (plugin: string, method: string, options: object) => {
    const call = `${plugin}.${method}`;
    calls.push(call, ...(call === 'Toast.show' ? [(options as { text: string }).text] : []));
    if (call === 'App.getState') return { data: { isActive: own.isActive } };
    if (plugin !== 'NativeBiometric' || !keyStore[method]) return { data: ANSWERS[call] ?? {} };
    return keyStore[method](options).then(
      (data) => ({ data }),
      (error: Error) => ({ error: { ...error, message: error.message } }),
    );
  });

  const plugins = await installedPlugins();
  const core = 'node_modules/@capacitor/android/capacitor/src/main';
  const sources = plugins.map((name) => join('node_modules', name, 'android/src/main'));
  const headers = [`${core}/java/com/getcapacitor/plugin`, ...sources].flatMap(pluginHeaders);
  await page.addInitScript(`
    window.Capacitor = { DEBUG: false, isLoggingEnabled: false, Plugins: {} };
    window.WEBVIEW_SERVER_URL = location.origin;
    window.phoneListeners = new Map();
    window.androidBridge = {
      async postMessage(message) {
        const { callbackId, pluginId, methodName, options } = JSON.parse(message);
        if (methodName === 'addListener') phoneListeners.set(callbackId, pluginId + '.' + options.eventName);
        if (methodName === 'removeListener') phoneListeners.delete(options.callbackId);
        if (!pluginId || methodName.endsWith('Listener')) return;
        const { data, error } = await window.askPhone(pluginId, methodName, options);
        window.Capacitor.fromNative({ callbackId, pluginId, methodName, success: !error, data, error });
      },
    };
    ${readFileSync(`${core}/assets/native-bridge.js`, 'utf8')}
    window.Capacitor.PluginHeaders = ${JSON.stringify(headers)};
  `);
  return calls;
}

interface Bridge {
  readonly Capacitor: { fromNative(answer: object): void };
  /** The events that the app listens to, by the numbers of its calls. */
  readonly phoneListeners: ReadonlyMap<string, string>;
}

/** Sends a plugin's event, such as "App.pause", to the app. */
export function sendEvent(page: Page, event: string, data: object = {}): Promise<void> {
  return page.evaluate(
    ([event, data]) => {
      const { Capacitor, phoneListeners } = globalThis as unknown as Bridge;
      for (const [callbackId, wanted] of phoneListeners)
        if (wanted === event) Capacitor.fromNative({ callbackId, success: true, save: true, data });
    },
    [event, data] as const,
  );
}

interface PluginHeader {
  readonly name: string;
  readonly methods: readonly { readonly name: string; readonly rtype?: 'promise' }[];
}

/** Methods that every plugin has. */
const INHERITED = [
  { name: 'addListener' },
  { name: 'removeListener' },
  { name: 'removeAllListeners', rtype: 'promise' },
  { name: 'checkPermissions', rtype: 'promise' },
  { name: 'requestPermissions', rtype: 'promise' },
] as const;

function pluginHeaders(folder: string): PluginHeader[] {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return files
    .filter((name) => /\.(java|kt)$/.test(name))
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .flatMap((source) => {
      const plugin = /@CapacitorPlugin(?:\(\s*name = "(\w+)")?[^]*?\bclass (\w+)/.exec(source);
      if (!plugin) return [];
      const name = plugin[1] ?? plugin[2]!;
      const declared = source.matchAll(/@PluginMethod(.*)[^{}]*?\b(?:void|fun) (\w+)\(/g);
      const methods = Array.from(declared, ([, kind, method]) =>
        kind.includes('RETURN_CALLBACK') ? { name: method } : { name: method, rtype: 'promise' as const },
      );
      return [{ name, methods: [...methods, ...INHERITED] }];
    });
}
