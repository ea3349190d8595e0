import { createServer } from 'node:http';
import { parseArgs } from 'node:util';
import { resolveLocale } from '#shell/request-router/locale-choice';
import { siteServer } from '#operator/site';

// Serves the sample apps in the browser's language. Paths that name no file are the app's own routes.
const { values } = parseArgs({ options: { port: { type: 'string', default: '4611' } } });
const assets = siteServer('src');

createServer((request, response) => {
  const locale = resolveLocale(request.headers['accept-language'] ?? 'en-US');
  const path = new URL(request.url ?? '/', 'http://samples').pathname;
  if (path.startsWith('/assets/')) return void assets(request, response);
  if (!/\.\w+$/.test(path)) request.url = '/';
  void siteServer(`dist/samples/${locale}`)(request, response);
}).listen(Number(values.port), 'localhost', () => console.log(`Samples at http://localhost:${values.port}`));
