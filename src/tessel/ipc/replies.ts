/*
 * Lets callers read an answer before it has arrived, as in `await reply.text()`. The methods share
 * one response, whose body can be read only once, so a caller picks one of them. Those built on
 * `ok` fail on an error status.
 */
import type { Bytes } from './bytes';
import { JsonLinesTransform } from './streams';

/** A promise of an answer, with methods that read it. */
export type Reply = Promise<Response> & ReturnType<typeof readersOf>;

export function readable(address: string, answer: Promise<Response>): Reply {
  // Extends the given promise itself. A promise derived from it with `then` lacks the methods.
  return Object.assign(answer, readersOf(address, answer));
}

function readersOf(address: string, answer: Promise<Response>) {
  /** Waits for the answer. Fails with the server's message if the status is an error. */
  const ok = async (): Promise<Response> => {
    const response = await answer;
    if (response.status >= 400) throw new Error(response.statusText || (await response.text()));
    return response;
  };
  const text = async (): Promise<string> => (await ok()).text();
  const stream = async (): Promise<ReadableStream<Bytes>> => {
    // Takes the answer without `ok`, so the body of a 404 is streamed too.
    const { body } = await answer;
    if (!body) throw new Error(`request ${address} could not by stream.`);
    return body;
  };
  return {
    ok,
    text,
    stream,
    void: async (): Promise<void> => void (await ok()),
    // An empty text gives 0, and one that is no number gives NaN.
    number: async (): Promise<number> => Number(await text()),
    boolean: async (): Promise<boolean> => (await text()) === 'true',
    binary: async (): Promise<Bytes> => new Uint8Array(await (await ok()).arrayBuffer()),
    object: async <T>(): Promise<T> => JSON.parse(await text()) as T,
    jsonlines: async <T>(decode?: (value: unknown) => T): Promise<ReadableStream<T>> =>
      (await stream()).pipeThrough(new TextDecoderStream()).pipeThrough(new JsonLinesTransform(decode)),
  };
}
