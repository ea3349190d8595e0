import { Injectable } from '@angular/core';

/** `isMobile` says whether there is a touch screen, which stands in for a slow benchmark of the graphics. */
@Injectable({ providedIn: 'root' })
export class GpuTierService {
  readonly tier = { isMobile: matchMedia('(pointer: coarse)').matches };
}
