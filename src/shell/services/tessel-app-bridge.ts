import { InjectionToken } from '@angular/core';
import type { TesselAppBridge as Bridge } from '#tessel/app-bridge';

/** The way to the Tessel platform, and to its other apps. On other phones nothing provides it, and its code never loads. */
export type TesselAppBridge = Bridge;
export const TesselAppBridge = new InjectionToken<Bridge>('TesselAppBridge');
