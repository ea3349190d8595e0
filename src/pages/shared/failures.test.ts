/*
 * Runs failing steps through `failureText` and compares the text that a user would see. The rows
 * cover a text found by the error's message or by its name, a message shown as it stands, and the
 * general fallback.
 */
import '@angular/localize/init';
import { expect, test } from 'vitest';
import { FetchError } from '#shell/framework/fetch-service';
import { UserFacingError } from '#toolkit/user-facing-error';
import { failureText } from './failures';

test('shows texts that users understand, whatever the error', async () => {
  // Reading through the missing object makes the engine throw a TypeError. Its message is no key
  // of the texts, so the error's name selects the text.
  const misread = (answer: { readonly factors?: { readonly main: number } }) => answer.factors!.main;

  for (const [step, text] of [
    [() => misread({}), 'This could not be loaded. Please check your connection.'],
    [() => Promise.reject(new FetchError('network not connected')), 'Network not connected'],
    [() => Promise.reject(new FetchError('Closed for today', 400, { success: false })), 'Closed for today'],
    [() => Promise.reject(new UserFacingError('你好')), '你好'],
    [
      () => Promise.reject(new FetchError('{"success":false}', undefined, { success: false })),
      'The server is not responding. Please try again later.',
    ],
    // A server's text may be the name of a built-in property.
    [() => Promise.reject(new FetchError('constructor', 400, { success: false })), 'constructor'],
    // If the disk is full, the error may have no message.
    [
      () => Promise.reject(new DOMException('', 'QuotaExceededError')),
      'The storage of this device is full. Free up some space, then try again.',
    ],
    [() => Promise.reject(new Error('key 7 not found')), 'Something went wrong. Please try again.'],
  ] as const) {
    // Calling the step inside `then` turns a synchronous throw, as in the first row, into a
    // rejection like the others.
    const failure = await Promise.resolve()
      .then(step)
      .catch((error: unknown) => error);
    expect(failureText(failure)).toBe(text);
  }
});
