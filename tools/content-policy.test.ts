/*
 * Makes the policy of a release page and reads its `connect-src` list, in which an entry that ends
 * with a colon allows a whole scheme.
 */
import { expect, test } from 'vitest';
import { serversOf } from '#shell/framework/build-settings';
import { withPolicy } from './content-policy';

test('allows a packed app to connect to the web site, but not to all hosts', () => {
  const [page = ''] = withPolicy(['<head></head>'], { kind: 'production', channel: 'beta' });
  const allowed = /connect-src ([^;]*)/.exec(page)![1]!.split(' ');
  expect(allowed).toContain(new URL(serversOf('production').webSite).origin);
  expect(allowed.filter((source) => source.endsWith(':'))).toEqual(['data:', 'blob:']);
});
