import { InjectionToken } from '@angular/core';
import type { TesselAppBridge as Bridge } from '#tessel/app-bridge';

/**
 * The connection to the Tessel platform and its other apps. Outside the platform, it is not provided, and its code is
 * never loaded.
 */
export type TesselAppBridge = Bridge;
export const TesselAppBridge = new InjectionToken<Bridge>('TesselAppBridge');
