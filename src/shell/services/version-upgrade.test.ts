import '@angular/compiler';
import { expect, test } from 'vitest';
import { isNewer } from './version-upgrade';

test.each([
  ['1.5.3', '1.5.2', true],
  ['1.5.1', '1.5.2', false],
  ['v1.5.2', '1.5.2', false],
  ['2.0.0', '1.100.0', true],
  ['1.10', '1.9.9', true],
  ['1.5.2.1', '1.5.2', true],
  ['soon', '0.0.1', false],
])('%s after %s: %s', (version, than, newer) => expect(isNewer(version, than)).toBe(newer));
