import { Injectable } from '@angular/core';

/**
 * Tells which devices need simpler animations: all that are mainly used by touch, because measuring their graphics
 * would be slow.
 */
@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = { isMobile: matchMedia('(pointer: coarse)').matches };
}
