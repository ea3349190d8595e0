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
    setStateByKey: byKey(setState),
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

/** Sets one part of a state. */
function byKey<State>(setState: (state: Partial<State>) => Promise<void>) {
  return <Key extends keyof State>(key: Key, value: State[Key]) =>
    setState({ [key]: value } as unknown as Partial<State>);
}

export const TesselStatusBarPlugin = barPlugin('topBar');
export const TesselNavigationBarPlugin = barPlugin('bottomBar');

interface KeyboardState {
  /** Whether the keyboard lies over the page instead of making it smaller. */
  readonly overlay: boolean;
}
const setKeyboard = ({ overlay }: Partial<KeyboardState>): Promise<void> =>
  WindowPlugin.setStyle({ keyboardOverlaysContent: overlay });

export const VirtualKeyboardPlugin = {
  setState: setKeyboard,
  setStateByKey: byKey<KeyboardState>(setKeyboard),
  setOverlay: (overlay: boolean): Promise<void> => setKeyboard({ overlay }),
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
/** In a page, it takes the name of a part and its value. */
const keyboardElement = { ...VirtualKeyboardPlugin, setState: VirtualKeyboardPlugin.setStateByKey };
defineStateElement('tessel-virtual-keyboard', keyboardElement, WindowPlugin.state);
