import { Injectable } from '@angular/core';

/**
 * How much the device's graphics can be asked for. Nothing but `isMobile` is ever read, and the pointer tells that without
 * a benchmark at every start.
 */
@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = { isMobile: matchMedia('(pointer: coarse)').matches };
}
