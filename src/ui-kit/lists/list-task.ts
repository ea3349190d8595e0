import { isObservable, lastValueFrom } from 'rxjs';
import type { Logger } from '#shell/framework/logger';

/**
 * Waits for a page's load, given as a promise or a stream. Logs a failure, and then returns false. A stream that ends
 * without a value counts as a failure.
 */
export async function succeeds(task: unknown, console: Logger): Promise<boolean> {
  try {
    await (isObservable(task) ? lastValueFrom(task) : task);
    return true;
  } catch (error) {
    console.error(error);
    return false;
  }
}
