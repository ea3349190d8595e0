import { Insets } from './insets';
import { BasePlugin } from './module-client';
import { StateObserver, type StateView } from './state-observer';

/** State of a part of the screen that the host draws, such as a bar or the keyboard. */
export interface SurfaceState {
  /** Whether it covers the page instead of making it smaller. */
  readonly overlay?: boolean;
  readonly insets: Insets;
}

/** Converts a state from the host's form, and back. `encode` also takes a single part of a state. */
export interface StateCoder<State, HostState> {
  decode(state: HostState): State;
  encode(state: Partial<State>): Partial<HostState>;
}

export type Distances = Pick<Insets, 'left' | 'top' | 'right' | 'bottom'>;

/** The client of a module that keeps the state of a bar, the keyboard or another surface of the host. */
export abstract class StatePluginBase<
  State extends SurfaceState,
  HostState extends object,
> extends BasePlugin {
  private static rid_acc = 1;

  protected abstract readonly coder: StateCoder<State, HostState>;
  protected readonly hostState = new StateObserver<HostState>(this, () => this.commonGetState());

  /** Converts the insets, for hosts that send them as a plain record. */
  protected readonly baseCoder = {
    decode: <Given extends { insets: Distances }>({ insets, ...state }: Given) => ({
      ...state,
      insets: new Insets(insets.left, insets.top, insets.right, insets.bottom),
    }),
    encode: <Given extends { insets?: Insets }>({ insets, ...state }: Given) => ({
      ...state,
      insets: insets && { ...insets },
    }),
  };

  get state(): StateView<State> {
    return this.hostState.as((state) => this.coder.decode(state));
  }

  protected commonGetState(): Promise<HostState> {
    return this.fetchApi('/getState', { search: { rid: StatePluginBase.rid_acc++ } }).object();
  }

  protected commonSetState(state: Partial<HostState>): Promise<void> {
    return this.fetchApi('/setState', { search: { ...(state as object) } }).void();
  }

  getState = (force?: boolean): Promise<State> => this.state.getState(force);
  setState = (state: Partial<State>): Promise<void> => this.commonSetState(this.coder.encode(state));
  setStateByKey = <Key extends keyof State>(key: Key, value: State[Key]): Promise<void> =>
    this.setState({ [key]: value } as unknown as Partial<State>);

  setOverlay = (overlay: boolean) => this.setStateByKey('overlay', overlay);
  getOverlay = async () => (await this.getState()).overlay;
}

export enum BAR_STYLE {
  Dark = 'DARK',
  Light = 'LIGHT',
  Default = 'DEFAULT',
}

export interface BarState extends SurfaceState {
  readonly color?: string;
  readonly style: BAR_STYLE;
  readonly visible: boolean;
}

export abstract class BarStatePluginBase<HostState extends object> extends StatePluginBase<
  BarState,
  HostState
> {
  setColor = (color: string) => this.setStateByKey('color', color);
  getColor = async () => (await this.getState()).color;
  setStyle = (style: BAR_STYLE) => this.setStateByKey('style', style);
  getStyle = async () => (await this.getState()).style;
  setVisible = (visible: boolean) => this.setStateByKey('visible', visible);
  getVisible = async () => (await this.getState()).visible;
  show = () => this.setVisible(true);
  hide = () => this.setVisible(false);
}
