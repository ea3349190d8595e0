import { defineElement, defineStateElement } from './elements';
import { Insets } from './insets';
import { WindowPlugin, type WindowState } from './window';

export enum BAR_STYLE {
  Dark = 'DARK',
  Light = 'LIGHT',
  Default = 'DEFAULT',
}

const contentColors: Readonly<Record<BAR_STYLE, string>> = {
  [BAR_STYLE.Dark]: '#000000',
  [BAR_STYLE.Light]: '#FFFFFF',
  [BAR_STYLE.Default]: 'auto',
};

export interface BarState {
  readonly color?: string;
  readonly style: BAR_STYLE;
  readonly overlay?: boolean;
  readonly visible: boolean;
  readonly insets: Insets;
}

/** The window's style as one of its bars has it. The host always shows both. */
function barPlugin(bar: 'topBar' | 'bottomBar') {
  const [color, content, overlay] = [`${bar}BackgroundColor`, `${bar}ContentColor`, `${bar}Overlay`] as const;

  /** What is left out falls back to the host's choice. */
  const setState = (state: Partial<BarState>): Promise<void> =>
    WindowPlugin.setStyle({
      [color]: state.color,
      [content]: contentColors[state.style ?? BAR_STYLE.Default],
      [overlay]: state.overlay,
    });
  const getState = async (): Promise<BarState> => {
    const state: WindowState = await WindowPlugin.getState();
    const isShown = (style: BAR_STYLE) => contentColors[style] === state[content];
    const style = [BAR_STYLE.Dark, BAR_STYLE.Light].find(isShown) ?? BAR_STYLE.Default;
    return { color: state[color], style, overlay: state[overlay], visible: true, insets: new Insets() };
  };
  return {
    setState,
    getState,
    setColor: (value: string) => setState({ color: value }),
    getColor: async () => (await getState()).color,
    setStyle: (style: BAR_STYLE) => setState({ style }),
    getStyle: async () => (await getState()).style,
    setOverlay: (value: boolean) => setState({ overlay: value }),
    getOverlay: async () => (await getState()).overlay,
    // Pages may ask for these, too, though no bar can be hidden.
    setVisible: (visible: boolean) => setState({ visible }),
    getVisible: async () => (await getState()).visible,
    show: async (): Promise<void> => undefined,
    hide: async (): Promise<void> => undefined,
  };
}

export const TesselStatusBarPlugin = barPlugin('topBar');
export const TesselNavigationBarPlugin = barPlugin('bottomBar');

export const VirtualKeyboardPlugin = {
  /** Whether the keyboard lies over the page instead of making it smaller. */
  setOverlay: (overlay: boolean): Promise<void> =>
    WindowPlugin.setStyle({ keyboardOverlaysContent: overlay }),
  getOverlay: async () => (await WindowPlugin.getState()).keyboardOverlaysContent,
  getState: async () => ({
    overlay: (await WindowPlugin.getState()).keyboardOverlaysContent,
    insets: new Insets(),
  }),
};

export const TesselSafeAreaPlugin = { getOverlay: async (): Promise<boolean> => false };

defineElement('tessel-status-bar', () => TesselStatusBarPlugin);
defineElement('tessel-navigation-bar', () => TesselNavigationBarPlugin);
defineElement('tessel-safe-area', () => TesselSafeAreaPlugin);
defineStateElement('tessel-virtual-keyboard', VirtualKeyboardPlugin, WindowPlugin.state);
