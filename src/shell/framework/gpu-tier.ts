import { inject, Injectable, InjectionToken } from '@angular/core';

export interface GpuTier {
  readonly isMobile: boolean;
}

/** What start-up found out about the device's graphics. */
export const GPU_TIER = new InjectionToken<GpuTier>('gpu-tier');

@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = inject(GPU_TIER, { optional: true }) ?? { isMobile: true };
}
