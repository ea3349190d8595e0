/*
 * Averages a peer's latest 32 delays when `delay` is first read, and keeps the mean until the next
 * push clears it; the other values are held as they were last set.
 */
import { ChainChannelBase } from './chain-channel-base';

const DELAY_SAMPLES = 32;

/** A peer's report about itself, and the host's own knowledge of the peer. */
export abstract class KnownPeer extends ChainChannelBase {
  protected _maybeHeight = 1;
  protected _lastConsensusVersion = 1;
  protected _address = '';
  private readonly _delayHistroyList = new Float32Array(DELAY_SAMPLES);
  private meanDelay?: number;

  get maybeHeight(): number {
    return this._maybeHeight;
  }

  get lastConsensusVersion(): number {
    return this._lastConsensusVersion;
  }

  get address(): string {
    return this._address;
  }

  set address(address: string) {
    this._address = address;
  }

  get delay(): number {
    if (this.meanDelay === undefined) {
      // Zero marks an unused slot: after pushes of 10 and 30 the mean is 20, and without samples
      // it is 0.
      const samples = this._delayHistroyList.filter((sample) => sample !== 0);
      this.meanDelay = samples.length && samples.reduce((sum, sample) => sum + sample, 0) / samples.length;
    }
    return this.meanDelay;
  }

  pushDelayHistroy(ms: number): void {
    this._delayHistroyList.copyWithin(0, 1);
    this._delayHistroyList[DELAY_SAMPLES - 1] = ms;
    this.meanDelay = undefined;
  }
}
