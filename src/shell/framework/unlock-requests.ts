import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';

/**
 * Emits when work has to wait until the wallet's owner signs in, for example in a window that was open before another
 * one locked the wallet.
 */
@Injectable({ providedIn: 'root' })
export class UnlockRequests extends Subject<void> {}
