/** The wrappers that pages use most, to be imported together. */
export { BrowserPlugin, DevicePlugin } from './app';
export { ToastPlugin } from './feedback';
export { SharePlugin } from './files';
export { KeyboardPlugin } from './keyboard';
export { NetworkPlugin } from './network';
