import '@angular/localize/init';
import { expect, test } from 'vitest';
import { FetchError } from '#shell/framework/fetch-service';
import { failureText } from './failures';

test('a failure has words that its reader understands', async () => {
  const misread = (answer: { readonly factors?: { readonly main: number } }) => answer.factors!.main;

  for (const [step, text] of [
    [() => misread({}), 'This could not be loaded. Please check your connection.'],
    [() => Promise.reject(new FetchError('network not connected')), 'Network not connected'],
    [() => Promise.reject(new FetchError('Closed for today', 400)), 'Closed for today'],
  ] as const) {
    const failure = await Promise.resolve()
      .then(step)
      .catch((error: unknown) => error);
    expect(failureText(failure)).toBe(text);
  }
});
