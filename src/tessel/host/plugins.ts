import { defineElement } from './elements';
import { asks, pluginOf, read } from './module-client';

// Plugins that only forward requests, with a row for each operation. Most have a page element with the same operations.

export const TesselDevicePlugin = pluginOf('device.sys.tessel', { getUUID: asks('/uuid', read.object) });

export interface ClipboardWriteOptions {
  readonly string?: string;
  readonly url?: string;
  readonly image?: string;
  readonly label?: string;
}
export const ClipboardPlugin = pluginOf('clipboard.sys.tessel', {
  read: asks('/read', read.object),
  write: asks<void, ClipboardWriteOptions>('/write', read.nothing, ['string', 'url', 'image', 'label']),
});

export const BiometricsPlugin = pluginOf('biometrics.sys.tessel', {
  /** Returns 0 for the answer "true", -1 for "false", and otherwise the answer as a number. */
  check: asks('/check', async (reply) => {
    const text = await (await reply).text();
    return text === 'true' ? 0 : text === 'false' ? -1 : Number(text);
  }),
  biometrics: asks('/biometrics', read.object),
});

export interface ToastShowOptions {
  readonly text?: string;
  readonly duration?: string;
  readonly position?: string;
}
export const TesselToastPlugin = pluginOf('toast.sys.tessel', {
  show: asks<void, ToastShowOptions>(
    '/show',
    read.nothing,
    ({ text: message, duration = 'long', position = 'bottom' }) => ({ message, duration, position }),
  ),
});

export const TorchPlugin = pluginOf('torch.nativeui.browser.tessel', {
  toggleTorch: asks('/toggleTorch', read.boolean),
  getTorchState: asks('/torchState', read.boolean),
});

export interface SplashShowOptions extends SplashHideOptions {
  readonly autoHide?: boolean;
  readonly showDuration?: number;
  readonly fadeInDuration?: number;
}
export interface SplashHideOptions {
  readonly fadeOutDuration?: number;
}
export const TesselSplashScreenPlugin = pluginOf('splash-screen.nativeui.browser.tessel', {
  show: asks<boolean, SplashShowOptions | void>('/show', read.boolean, (options) => ({ ...options })),
  hide: asks<boolean, SplashHideOptions | void>('/hide', read.boolean, (options) => ({ ...options })),
});

/** Installs apps and new versions of them, through the platform's own browser. */
export const UpdateControllerPlugin = pluginOf('browser.tessel', {
  download: asks<boolean, string>('/install', read.boolean, (url) => ({ url })),
});

const elements = {
  'tessel-device': TesselDevicePlugin,
  'tessel-clipboard': ClipboardPlugin,
  'tessel-biometrics': BiometricsPlugin,
  'tessel-torch': TorchPlugin,
  'tessel-splash-screen': TesselSplashScreenPlugin,
};
for (const [tag, plugin] of Object.entries(elements)) defineElement(tag, () => plugin);
