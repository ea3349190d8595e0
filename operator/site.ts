import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, normalize } from 'node:path';
import { brotliCompress, constants } from 'node:zlib';
import { promisify } from 'node:util';

const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.md': 'text/markdown; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};
const PACKED = new Set(['.css', '.html', '.js', '.json', '.md', '.svg']);
const compress = promisify(brotliCompress);

/** Serves the files of a folder. Keeps compressed texts in memory until their files change. */
export function siteServer(folder: string) {
  const packed = new Map<string, { changed: number; bytes: Buffer }>();

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    let file = join(folder, pathOf(request.url ?? '/'));
    let found = await stat(file).catch(() => undefined);
    // After a hard reload or in a private window, browsers request the address of a page, which is no file. They get
    // the root page, which starts the app.
    if (!found?.isFile() && request.headers.accept?.includes('text/html')) {
      file = join(folder, 'index.html');
      found = await stat(file).catch(() => undefined);
    }
    if (!found?.isFile()) {
      response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found');
      return;
    }
    const type = extname(file);
    // Scripts and styles with a hash in their name never change. For all other files, browsers must ask each time.
    const lasting = /-[\w-]{8}\.(js|css)$/.test(file);
    response.setHeader('content-type', TYPES[type] ?? 'application/octet-stream');
    response.setHeader('cache-control', lasting ? 'public, max-age=31536000, immutable' : 'no-cache');
    // A weak tag, because the compressed and the plain file share it.
    const mark = `W/"${found.mtimeMs}-${found.size}"`;
    response.setHeader('etag', mark);
    if (request.headers['if-none-match'] === mark) {
      response.writeHead(304).end();
      return;
    }
    if (!PACKED.has(type) || !/\bbr\b/.test(String(request.headers['accept-encoding']))) {
      createReadStream(file).pipe(response);
      return;
    }
    let entry = packed.get(file);
    if (entry?.changed !== found.mtimeMs) {
      const options = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };
      entry = { changed: found.mtimeMs, bytes: await compress(await readFile(file), options) };
      packed.set(file, entry);
    }
    response.setHeader('content-encoding', 'br');
    response.end(entry.bytes);
  };
}

/** The path of the requested file. It never leads out of the folder. */
function pathOf(url: string): string {
  let [path] = url.split('?');
  try {
    path = decodeURIComponent(path);
  } catch {
    // A path that cannot be decoded stays as it is: no file has such a name.
  }
  path = normalize(`/${path}`);
  return path.endsWith('/') ? `${path}index.html` : path;
}
