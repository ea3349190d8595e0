import { Injectable } from '@angular/core';

/**
 * `isMobile` tells whether the device has a touch screen. That stands in for a benchmark of its graphics, which would
 * delay every start.
 */
@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = { isMobile: matchMedia('(pointer: coarse)').matches };
}
