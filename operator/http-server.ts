/*
 * Serves the operator's routes over HTTP below one prefix and leaves all other paths to the site's
 * handler. For each request, the switches are worked out first; they can cut, delay, refuse or
 * alter it before and after the route answers. Routes return plain values or throw, and the server
 * wraps either into the JSON that the wallet reads.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { Exception } from '#toolkit/exceptions';
import { attempt, Bare, Refusal, refusal, type Route } from './routes';
import { clockOf, switchesOf, tamperedResult, type Switches } from './switches';

/** All paths of the operator begin with this. All others belong to the site. */
const PREFIX = '/operator';
const OWN_PATHS = /^\/(desk\/.*)?$/;
/**
 * In bytes: 4,194,304.
 */
const LONGEST_BODY = 2 ** 22;
/** The origins of the packed apps' pages, on Android and on iPhones. */
const PACKED_APPS = ['https://localhost', 'capacitor://localhost'];

type Handler = (request: IncomingMessage, response: ServerResponse) => Promise<void>;

export function operatorServer(routes: readonly Route[], common: () => Switches, site: Handler): Server {
  // Paths are matched as a whole together with the method; parameters come from the query or the
  // body.
  const table = new Map(routes.map((route) => [`${route.method} ${route.path}`, route]));

  const answer: Handler = async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://operator');
    const path = pathname.slice(PREFIX.length);
    // The operator's own page must work even if switches make all other paths fail.
    const switches = OWN_PATHS.test(path) ? {} : switchesOf(path, request.headers, common());
    if (switches.offline) {
      request.destroy();
      return;
    }
    const body = await bodyOf(request);
    if (switches.slow) await sleep(switches.slow);
    if (switches.refuse) {
      const { message, code, minFee } = switches.refuse;
      throw new Refusal(message, code, minFee);
    }
    const route = table.get(`${request.method} ${path}`);
    if (!route) throw new Refusal(`No such path: ${request.method} ${path}`, 404);

    // Values from a query are all texts, while a body keeps its JSON types. An empty body counts
    // as an empty object.
    const given =
      route.method === 'GET'
        ? Object.fromEntries(searchParams)
        : attempt(() => Object(JSON.parse(body || '{}')), 'PARAMETER ERROR, the body is no JSON');
    const context = {
      now: clockOf(switches),
      token: request.headers.authorization?.replace(/^Bearer /, ''),
      magic: request.headers['magic']?.toString(),
      trouble: switches.order,
    };
    // Fields set by the switches come last and so replace the client's own.
    const answered = await route.answer({ ...given, ...switches.request }, context);
    // The route has done its work by now, so the client is left without an answer to something
    // that did take effect.
    if (switches.silent) return;
    const bare = answered instanceof Bare;
    // undefined becomes null, because JSON would otherwise leave out the result.
    const result = tamperedResult((bare ? answered.content : answered) ?? null, switches.result);
    send(response, 200, bare ? result : { success: true, result });
  };

  return createServer((request, response) => {
    const { origin = '' } = request.headers;
    // Browsers let these pages read an answer only if it names their origin. Their OPTIONS request
    // beforehand is answered here and reaches no route.
    if (PACKED_APPS.includes(origin)) {
      response.setHeader('access-control-allow-origin', origin);
      response.setHeader('access-control-allow-headers', 'content-type, authorization, magic');
      if (request.method === 'OPTIONS') {
        response.writeHead(204).end();
        return;
      }
    }
    const handler = request.url?.startsWith(`${PREFIX}/`) ? answer : site;
    handler(request, response).catch((error: unknown) => {
      // Once the headers are out the status cannot change, so cutting the connection is the only
      // way left to signal the error.
      if (response.headersSent) response.destroy();
      else if (error instanceof Refusal) refuse(response, error.code === 404 ? 404 : 400, error);
      else if (error instanceof Exception) refuse(response, 400, refusalOf(error));
      else {
        console.error(request.method, request.url, error);
        refuse(response, 500, refusal('SYSTEM_BUSY'));
      }
    });
  });
}

/** Turns an error of the chain core into a refusal, which names the minimum fee if the fee was too low. */
function refusalOf({ message, detail }: Exception): Refusal {
  // A missing minimum gives NaN, which becomes undefined, and JSON then omits the field.
  return new Refusal(message, 400, Number(detail?.['minFee']) || undefined);
}

/** Sends a refusal in the form that the wallet expects. */
function refuse(response: ServerResponse, status: number, { message, code, minFee }: Refusal): void {
  send(response, status, { success: false, error: { message, code }, minFee });
}

function send(response: ServerResponse, status: number, content: unknown): void {
  // A text is sent as an HTML page, so JSON answers have to arrive here as objects.
  const page = typeof content === 'string';
  response.writeHead(status, {
    'content-type': page ? 'text/html; charset=utf-8' : 'application/json',
    'cache-control': 'no-store',
  });
  response.end(page ? content : JSON.stringify(content));
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Uint8Array>) {
    length += chunk.length;
    // Counts while reading, so that a body that is too long is never held in memory as a whole.
    if (length > LONGEST_BODY) throw new Refusal('The request is too long');
    chunks.push(chunk);
  }
  // Joins the chunks before decoding, as a character of several bytes may be split between two of
  // them.
  return Buffer.concat(chunks).toString();
}
