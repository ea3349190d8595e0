import { createServer } from 'node:http';
import { parseArgs } from 'node:util';
import { siteServer } from './site';

const { values } = parseArgs({
  options: { port: { type: 'string', default: '4600' }, site: { type: 'string', default: 'dist' } },
});
const site = siteServer(values.site);

const server = createServer((request, response) => {
  site(request, response).catch((error: unknown) => {
    console.error(request.url, error);
    if (!response.headersSent) response.writeHead(500);
    response.end();
  });
});
server.listen(Number(values.port), 'localhost', () => {
  console.log(`Ravelin runs at http://localhost:${values.port}`);
});
