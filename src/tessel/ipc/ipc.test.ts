/*
 * Joins pairs of endpoints within one process and checks what arrives on the far side. The modules
 * are loaded twice, so the two endpoints of a pair share no module state, and transform streams
 * carry the bytes between them, where a test can split them. A test usually registers a handler on
 * the platform, sends requests from the app and compares the answers; one feeds handwritten frames
 * to a single endpoint instead.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { bytesToText, concatBytes, textToBytes, type Bytes } from './bytes';
import { remoteOf } from './endpoint';
import { IpcEvent, IpcStreamData } from './messages';
import type { StreamIpc } from './stream-ipc';

/**
 * Loads a new copy of the modules. Like another app, the copy knows nothing of the other side's streams.
 */
async function loadContext() {
  // Without the reset, `import()` would hand out the cached modules, and both contexts would share
  // one set of classes and module-level state.
  vi.resetModules();
  const [{ StreamIpc }, { IPC_ROLE }, { IpcFetchError }] = await Promise.all([
    import('./stream-ipc'),
    import('./messages'),
    import('./fetch-handlers'),
  ]);
  return { StreamIpc, role: IPC_ROLE.CLIENT, IpcFetchError };
}
const contexts = [await loadContext(), await loadContext()] as const;
/**
 * The handlers of the tests run on the platform, so the error has to come from the platform's
 * copy. `instanceof` does not match a class from the other copy, and a refusal with 403 would then
 * arrive as 500.
 */
const [, { IpcFetchError }] = contexts;

type Cut = (chunk: Bytes) => readonly Bytes[];

/** Connects an app and a platform. `cut` splits the bytes between them anywhere. */
function connect(cbor: boolean, cut: Cut = (chunk) => [chunk]): [StreamIpc, StreamIpc] {
  const remote = remoteOf('other.tessel', 'Other', cbor);
  const [app, platform] = contexts.map((context) => new context.StreamIpc(remote, context.role)) as [
    StreamIpc,
    StreamIpc,
  ];
  const transform = (chunk: Bytes, controller: TransformStreamDefaultController<Bytes>) => {
    for (const part of cut(chunk)) controller.enqueue(part);
  };
  void app.bindIncomeStream(platform.stream.pipeThrough(new TransformStream({ transform })));
  void platform.bindIncomeStream(app.stream.pipeThrough(new TransformStream({ transform })));
  return [app, platform];
}

/** Splits the bytes once, at this position. */
function cutAt(place: number): Cut {
  // Counts the bytes of earlier chunks, in both directions together, so a cut serves one
  // connection only. With `place` 5 and chunks of 3 and 4 bytes, the first stays whole, since 5 is
  // not below 3; for the second `at` is 5 - 3 = 2, which gives two parts of 2 bytes.
  let passed = 0;
  return (chunk) => {
    const at = place - passed;
    passed += chunk.length;
    return at > 0 && at < chunk.length ? [chunk.subarray(0, at), chunk.subarray(at)] : [chunk];
  };
}

const eachByte: Cut = (chunk) => Array.from(chunk, (_, index) => chunk.subarray(index, index + 1));

const streamOf = (...parts: readonly string[]) =>
  new ReadableStream<Bytes>({
    start(controller) {
      for (const part of parts) controller.enqueue(textToBytes(part));
      controller.close();
    },
  });

const upgrade = { 'X-Tessel-Ipc-Upgrade-Key': '§1' };

/** Sends a JSON answer, a streamed one and a channel's frames at the same time. */
async function talk([app, platform]: [StreamIpc, StreamIpc]) {
  const heard = new Promise<unknown[]>((resolve) => {
    platform.onFetch(async ({ ipcRequest }) => {
      if (!ipcRequest.channelId) return;
      const channel = ipcRequest.getChannel();
      channel.send('welcome');
      const frames: unknown[] = [];
      for await (const frame of channel.frames) frames.push(frame);
      resolve(frames);
    });
  });
  platform.onFetch(async ({ ipcRequest, pathname, searchParams, json }) => {
    if (ipcRequest.channelId) return undefined;
    if (pathname === '/stream') return { body: streamOf('str', 'eam') };
    return Response.json({ asked: searchParams.get('q'), body: await json() });
  });

  const body = JSON.stringify({ a: ['ä', 1] });
  const channelRequest = app.createRequest('http://x/channel', { headers: upgrade });
  // No handler answers this request, so it is not awaited. The empty `catch` keeps a later
  // rejection from counting as unhandled.
  void app.request(channelRequest).catch(() => undefined);
  const channel = channelRequest.getChannel();
  channel.send('Zürich');
  channel.send(new Uint8Array([0, 255]));
  const [json, stream] = await Promise.all([
    app.request('http://x/json?q=1%202', { method: 'post', body }),
    app.request('http://x/stream'),
  ]);
  const [welcome, answers] = await Promise.all([
    channel.frames.getReader().read(),
    Promise.all([json.toResponse().json(), stream.body.text()]),
  ]);
  // Ends the platform's loop over the frames; without it `heard` would stay pending. The endpoint
  // itself is closed only after the frames have arrived.
  channel.close();
  const frames = await heard;
  app.close();
  return { frames, answers, welcome: welcome.value };
}
const said = {
  frames: ['Zürich', new Uint8Array([0, 255])],
  answers: [{ asked: '1 2', body: { a: ['ä', 1] } }, 'stream'],
  welcome: 'welcome',
};

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

it('converts bytes into text and back, in each encoding', () => {
  const bytes = Uint8Array.of(0x0a, 0x41, 0x7f);
  expect([textToBytes('0a417F', 'hex'), bytesToText(bytes, 'hex')]).toEqual([bytes, '0a417f']);
  for (const Message of [IpcStreamData, IpcEvent])
    for (const message of [Message.fromBase64('x', bytes), Message.fromUtf8('x', bytes)])
      expect([typeof message.data, message.binary]).toEqual(['string', bytes]);
});

describe.each([
  { name: 'JSON', cbor: false },
  { name: 'CBOR', cbor: true },
])('two endpoints that speak $name', ({ cbor }) => {
  it('understand each other wherever their bytes are cut', async () => {
    // The first run leaves the chunks whole and adds up the bytes of both directions. The loop
    // then repeats the talk on a new connection for each place within that length, and the last
    // run passes on single bytes.
    let length = 0;
    const measure: Cut = (chunk) => {
      length += chunk.length;
      return [chunk];
    };
    expect(await talk(connect(cbor, measure))).toEqual(said);
    for (let place = 1; place < length; place++) {
      expect(await talk(connect(cbor, cutAt(place))), `cut at ${place}`).toEqual(said);
    }
    expect(await talk(connect(cbor, eachByte))).toEqual(said);
  });

  it('buffer little of a long stream, however slowly it is read', async () => {
    const [app, platform] = connect(cbor);
    const chunk = crypto.getRandomValues(new Uint8Array(65_536));
    // 20 MiB are 320 chunks of 65,536 bytes, so `made` meets `total` exactly. With a chunk size
    // that does not divide the total, the source would never close.
    const total = 20 * 2 ** 20;
    let made = 0;
    const body = new ReadableStream<Bytes>({
      pull(controller) {
        made += chunk.length;
        controller.enqueue(chunk);
        if (made === total) controller.close();
      },
    });
    platform.onFetch(() => ({ body }));
    const reader = (await app.request('http://x/')).body.stream().getReader();
    let [read, most] = [0, 0];
    for (let step = await reader.read(); !step.done; step = await reader.read()) {
      read += step.value.length;
      most = Math.max(most, made - read);
      // True once, if the reads add up to exactly 10 MiB. The pause gives a source that ignores
      // the slow reader time to run ahead, which would raise `most` above the limit of about 6.7
      // MiB.
      const isHalfWay = read === total / 2;
      if (isHalfWay) await new Promise((resolve) => setTimeout(resolve, 300));
    }
    expect(read).toBe(total);
    expect(most).toBeLessThan(total / 3);
  });
});

describe('a connection', () => {
  it('keeps all data that was on its way when the sender was asked to pause', async () => {
    const [app, platform] = connect(false);
    platform.onFetch(() => ({ body: new ReadableStream<Bytes>() }));
    const { body } = await app.request('http://x/');
    const reader = body.stream().getReader();
    await reader.read(); // the data that came with the answer itself
    const first = reader.read();
    const piece = IpcStreamData.fromBinary(body.metaBody.streamId!, new Uint8Array(2 ** 20));
    // The loop never yields, so no request to pause can be handled before all 40 pieces of 1 MiB
    // are posted. They use the body's own stream id but bypass the source that the handler
    // returned.
    for (let sent = 0; sent < 40; sent++) platform.postMessage(piece);
    expect((await first).value).toHaveLength(2 ** 20);
    await new Promise((resolve) => setTimeout(resolve, 100));
    for (let read = 1; read < 40; read++) expect((await reader.read()).value).toHaveLength(2 ** 20);
  });

  it('rejects requests and reads whose data will not arrive', async () => {
    vi.spyOn(console, 'error').mockReturnValue();
    const [app, platform] = connect(false);
    // Three kinds of body: a text of 40 MiB, a stream that fails when it is pulled, and for other
    // paths a stream whose pull never settles, so that it brings neither data nor an end.
    platform.onFetch(({ url }) => ({
      body:
        url.pathname === '/long'
          ? 'x'.repeat(40 * 2 ** 20)
          : new ReadableStream<Bytes>({
              async pull(controller) {
                if (url.pathname === '/fails') controller.error(new Error('the disk is gone'));
                else await new Promise(() => undefined);
              },
            }),
    }));
    const broken = (await app.request('http://x/fails')).body.u8a();
    await expect(broken).rejects.toThrow('could not go on');
    const cut = (await app.request('http://x/waits')).body.u8a();
    const { body: flood } = await app.request('http://x/waits');
    const piece = IpcStreamData.fromBinary(flood.metaBody.streamId!, new Uint8Array(2 ** 20));
    for (let sent = 0; sent < 20; sent++) platform.postMessage(piece);
    expect((await app.request('http://x/long')).statusCode).toBe(413);
    await expect(flood.u8a()).rejects.toThrow('does not pause');

    const waiting = app.request('http://x/');
    const ready = app.ready();
    await waiting;
    // Joined before the close, so that both promises have a handler when they reject.
    // `Promise.all` passes on the first rejection only.
    const unanswered = Promise.all([cut, ready]);
    platform.close();
    await expect(unanswered).rejects.toThrow('closed');
    await expect(app.request('http://x/')).rejects.toThrow('closed');
  });

  it('stops a source that nobody reads any more', async () => {
    const [app, platform] = connect(false);
    const cancel = vi.fn();
    platform.onFetch(() => ({ body: new ReadableStream<Bytes>({ cancel }) }));
    await (await app.request('http://x/')).body.stream().cancel();
    await vi.waitFor(() => expect(cancel).toHaveBeenCalled());
  });

  it('returns the answer to a request that was sent with `postMessage`', async () => {
    const [app, platform] = connect(false);
    platform.onFetch(async ({ typedArray }) => ({ body: await typedArray() }));
    const heard: unknown[] = [];
    app.onMessage((message) => heard.push(message));
    const request = app.createRequest('http://x/', { method: 'POST', body: 'by hand' });
    // Registered before the request is sent, so the answer cannot come too early. Both
    // registrations share one id and must get the same answer, which `onMessage` also hears once.
    const answers = [app.registerReqId(request.req_id), app.registerReqId(request.req_id)];
    app.postMessage(request);
    const [answer, same] = await Promise.all(answers.map(({ promise }) => promise));
    expect(await answer!.body.text()).toBe('by hand');
    expect([same, ...heard]).toEqual([answer, answer]);
    expect(app.allocReqId()).toBe(request.req_id + 1);
  });

  it('survives invalid messages, and refuses far too long ones', async () => {
    const [{ StreamIpc, role }] = contexts;
    const ipc = new StreamIpc(remoteOf('other.tessel'), role);
    ipc.onFetch(() => ({ body: 'here' }));
    // A frame is the payload's length in four bytes, then the payload: `ping` becomes the number 4
    // and four letters, 8 bytes in all.
    const frame = (text: string) => {
      const payload = textToBytes(text);
      return concatBytes([new Uint8Array(new Uint32Array([payload.length]).buffer), payload]);
    };
    const request = (req_id: number, rest: string) => frame(`{"type":0,"req_id":${req_id},${rest}}`);
    const metaBody = { type: 3, senderUid: 1, data: '', metaId: 'x' };
    const good = `"method":"GET","url":"http://x/","headers":{},"metaBody":${JSON.stringify(metaBody)}`;
    const long = request(7, `"url":"${'x'.repeat(40 * 2 ** 20)}"`);
    const income = new ReadableStream<Bytes>({
      start(controller) {
        // The first two frames carry no `req_id` and get no answer. The last two do, so their
        // refusals can name the request.
        for (const bytes of [frame('no JSON'), frame('{"type":99}'), request(5, '"headers":1'), long])
          controller.enqueue(bytes);
        controller.enqueue(frame('ping'));
        controller.enqueue(request(9, good));
      },
    });
    void ipc.bindIncomeStream(income);
    const answers: string[] = [];
    for await (const bytes of ipc.stream) {
      answers.push(bytesToText(bytes.subarray(4)));
      if (answers.length === 4) break;
    }
    // `pong` is plain text. From the other answers the pattern takes two numbers, such as `5 400`,
    // and it needs `statusCode` to follow `req_id` directly.
    const statuses = answers.map((answer) =>
      answer === 'pong' ? answer : /"req_id":(\d+),"statusCode":(\d+)/.exec(answer)?.slice(1).join(' '),
    );
    expect(statuses).toEqual(['5 400', '7 413', 'pong', '9 200']);
  });

  it('tells why a request fails, in escaped text and without a stack trace', async () => {
    const [app, platform] = connect(false);
    // The order decides which answers get the CORS headers: `cors` adds them to answers made
    // before it and puts its reply to OPTIONS in front of the other steps. `noFound` comes later,
    // so its 404 has none.
    platform
      .onFetch(({ url }) => {
        if (url.pathname === '/throws') throw new Error('<img src=x onerror=alert(1)>');
        if (url.pathname === '/forbidden') throw new IpcFetchError('Forbidden', { status: 403 });
        return undefined;
      })
      .cors()
      .noFound();
    const ask = async (path: string, init = {}) => {
      const { statusCode, headers, body } = await app.request(`http://x${path}`, init);
      return [statusCode, headers.get('access-control-allow-origin'), await body.text()];
    };
    const Accept = 'application/json';
    // The angle brackets arrive as character references with their codes 60 and 62, so a browser
    // shows the message as text and does not read it as a tag.
    expect(await ask('/throws')).toEqual([500, '*', '<h1>&#60;img src=x onerror=alert(1)&#62;</h1>']);
    expect(await ask('/forbidden', { headers: { Accept } })).toEqual([
      403,
      '*',
      '{"message":"Forbidden","detail":""}',
    ]);
    expect(await ask('/unknown')).toEqual([404, null, '<h1>No Found</h1>']);
    expect(await ask('/', { method: 'OPTIONS' })).toEqual([200, '*', '']);
  });
});
