import { InjectionToken } from '@angular/core';
import type { TesselAppBridge as Bridge } from '#tessel/app-bridge';

/**
 * The connection to the Tessel platform and its other apps. Only provided, and its code only loaded, on the platform.
 */
export type TesselAppBridge = Bridge;
export const TesselAppBridge = new InjectionToken<Bridge>('TesselAppBridge');
