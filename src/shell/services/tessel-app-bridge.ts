import { InjectionToken } from '@angular/core';
import type { TesselAppBridge as Bridge } from '#tessel/app-bridge';

/**
 * The connection to the Tessel platform and its other apps. Only builds for the platform provide it and load its code.
 */
export type TesselAppBridge = Bridge;
export const TesselAppBridge = new InjectionToken<Bridge>('TesselAppBridge');
