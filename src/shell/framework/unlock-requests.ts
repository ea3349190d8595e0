import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';

/**
 * Emits when the wallet's owner has to sign in again while the app runs, for example in a window that was open before
 * another one locked the wallet.
 */
@Injectable({ providedIn: 'root' })
export class UnlockRequests extends Subject<void> {}
