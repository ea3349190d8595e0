import { defineElement } from './elements';
import { BasePlugin } from './module-client';

interface MessageHandlers {
  readonly webkit?: {
    readonly messageHandlers?: Readonly<
      Record<string, { postMessage(message: unknown): unknown } | undefined>
    >;
  };
}

/** On iOS, the host's browser takes messages through such handlers, in place of some requests. */
export const messageHandler = (name: string) =>
  (globalThis as MessageHandlers).webkit?.messageHandlers?.[name];

const handler = messageHandler('haptics');
const plugin = new BasePlugin(handler ? 'haptics.browser.tessel' : 'haptics.sys.tessel');

/** Sends a request for a vibration, and returns the host's answer without reading it. */
async function vibrate(path: string, search: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
  return handler ? handler.postMessage({ path, search }) : plugin.fetchApi(path, { search });
}

export const TesselHapticsPlugin = {
  impactLight: ({ style }: { style?: string } = {}) => vibrate('/impactLight', { style }),
  notification: ({ type }: { type?: string } = {}) => vibrate('/notification', { style: type }),
  vibrateClick: () => vibrate('/vibrateClick'),
  vibrateDisabled: () => vibrate('/vibrateDisabled'),
  vibrateDoubleClick: () => vibrate('/vibrateDoubleClick'),
  vibrateHeavyClick: () => vibrate('/vibrateHeavyClick'),
  vibrateTick: () => vibrate('/vibrateTick'),
  /** Durations in milliseconds. */
  vibrate: ({ duration = [300] }: { duration?: readonly number[] } = {}) =>
    vibrate('/customize', { duration }),
};

defineElement('tessel-haptics', () => TesselHapticsPlugin);
