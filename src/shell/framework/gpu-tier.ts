import { Injectable } from '@angular/core';

/**
 * How powerful the device's graphics are. Other code only reads `isMobile`, which follows from the pointer, without a
 * benchmark at every start.
 */
@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = { isMobile: matchMedia('(pointer: coarse)').matches };
}
