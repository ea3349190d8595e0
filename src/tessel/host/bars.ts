import { defineElement, defineStateElement } from './elements';
import { Insets } from './insets';
import {
  BAR_STYLE,
  BarStatePluginBase,
  StatePluginBase,
  type BarState,
  type StateCoder,
  type SurfaceState,
} from './state-plugins';
import { WindowPlugin, type WindowState } from './window';

const contentColors: Readonly<Record<BAR_STYLE, string>> = {
  [BAR_STYLE.Dark]: '#000000',
  [BAR_STYLE.Light]: '#FFFFFF',
  [BAR_STYLE.Default]: 'auto',
};

/**
 * Converts between a bar's state and its part of the window's style. A missing style is sent as "auto", so setting
 * only the colour resets the style.
 */
function barCoder(bar: 'topBar' | 'bottomBar'): StateCoder<BarState, WindowState> {
  const [color, content, overlay] = [`${bar}BackgroundColor`, `${bar}ContentColor`, `${bar}Overlay`] as const;
  return {
    decode(state) {
      const isShown = (style: BAR_STYLE) => contentColors[style] === state[content];
      const style = [BAR_STYLE.Dark, BAR_STYLE.Light].find(isShown) ?? BAR_STYLE.Default;
      return { color: state[color], style, overlay: state[overlay], visible: true, insets: new Insets() };
    },
    encode: (state) => ({
      [color]: state.color,
      [content]: contentColors[state.style ?? BAR_STYLE.Default],
      [overlay]: state.overlay,
    }),
  };
}

class WindowBarPlugin extends BarStatePluginBase<WindowState> {
  protected override readonly hostState = WindowPlugin.state;
  protected override commonSetState(style: WindowState): Promise<void> {
    return WindowPlugin.setStyle(style);
  }

  constructor(protected readonly coder: StateCoder<BarState, WindowState>) {
    super(WindowPlugin.mmid);
  }

  // Pages may call these operations, although no bar can be hidden.
  override show = async (): Promise<void> => undefined;
  override hide = async (): Promise<void> => undefined;
}

export const TesselStatusBarPlugin = new WindowBarPlugin(barCoder('topBar'));
export const TesselNavigationBarPlugin = new WindowBarPlugin(barCoder('bottomBar'));

class KeyboardPlugin extends StatePluginBase<SurfaceState, WindowState> {
  protected override readonly hostState = WindowPlugin.state;
  protected override commonSetState(style: WindowState): Promise<void> {
    return WindowPlugin.setStyle(style);
  }
  protected readonly coder: StateCoder<SurfaceState, WindowState> = {
    decode: ({ keyboardOverlaysContent: overlay }) => ({ overlay, insets: new Insets() }),
    encode: ({ overlay }) => ({ keyboardOverlaysContent: overlay }),
  };
}

export const VirtualKeyboardPlugin = new KeyboardPlugin(WindowPlugin.mmid);
export const TesselSafeAreaPlugin = { getOverlay: async (): Promise<boolean> => false };

defineElement('tessel-status-bar', () => TesselStatusBarPlugin);
defineElement('tessel-navigation-bar', () => TesselNavigationBarPlugin);
defineElement('tessel-safe-area', () => TesselSafeAreaPlugin);
/** The operations of the keyboard as a page element: `setState` takes the name of a part and its value. */
const keyboardElement = { ...VirtualKeyboardPlugin, setState: VirtualKeyboardPlugin.setStateByKey };
defineStateElement('tessel-virtual-keyboard', keyboardElement, WindowPlugin.state);
