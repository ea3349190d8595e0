import { readFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { siteServer } from '#operator/site';

/** The loader as it runs on an iPhone, where packed apps have their own scheme and no service workers. */
async function loaderOfPhones(): Promise<string> {
  const loader = await readFile('dist/loader.js', 'utf8');
  return `Reflect.deleteProperty(Navigator.prototype, 'serviceWorker');${loader.replace('capacitor:', 'http:')}`;
}

/** Acts like the server inside an app on an iPhone: answers with the root page if an address does not name a file. */
export async function startPackedSite(operatorPort: number): Promise<{ url: string; stop(): void }> {
  const files = siteServer('dist');
  const server = createServer((asked, response) => {
    const { method, headers, url = '/' } = asked;
    if (url.startsWith('/operator/')) {
      const passedOn = request({ port: operatorPort, method, headers, path: url }, (answer) => {
        response.writeHead(answer.statusCode!, answer.headers);
        answer.pipe(response);
      });
      passedOn.on('error', () => response.destroy());
      asked.pipe(passedOn);
    } else if (url === '/loader.js') {
      void loaderOfPhones().then((text) => response.setHeader('content-type', 'text/javascript').end(text));
    } else {
      if (!/\.\w+$/.test(url)) asked.url = '/';
      void files(asked, response);
    }
  }).listen(0, 'localhost');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  const stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return { url: `http://localhost:${port}`, stop };
}
