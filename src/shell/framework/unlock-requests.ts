import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';

/** Something in the running app waits for the wallet's owner: as in a window that was open before another one locked the wallet. */
@Injectable({ providedIn: 'root' })
export class UnlockRequests extends Subject<void> {}
