import { expect, test } from 'vitest';
import { serversOf } from '#shell/framework/build-settings';
import { withPolicy } from './content-policy';

test('a packed app may fetch its new versions from the web site, and nothing from elsewhere', () => {
  const [page = ''] = withPolicy(['<head></head>'], { kind: 'production', channel: 'beta' });
  const allowed = /connect-src ([^;]*)/.exec(page)![1]!.split(' ');
  expect(allowed).toContain(new URL(serversOf('production').webSite).origin);
  expect(allowed.filter((source) => source.endsWith(':'))).toEqual(['data:', 'blob:']);
});
