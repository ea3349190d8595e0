/*
 * Checks which camera errors still let the scanner page open: a missing or busy camera does, a
 * refusal by the user does not.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { BarcodeScannerPlugin } from './camera';

afterEach(() => vi.unstubAllGlobals());

it.each([
  ['NotFoundError', true],
  ['NotReadableError', true],
  ['NotAllowedError', false],
])('after a %s of the camera, the scanner may open: %s', async (name, isOpen) => {
  const getUserMedia = () => Promise.reject(new DOMException('', name));
  // Only 'prompt' leads on to `getUserMedia`; 'granted' and 'denied' are answered before it.
  const permissions = { query: async () => ({ state: 'prompt' }) };
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia }, permissions });
  expect(await BarcodeScannerPlugin.checkCameraPermission(true)).toBe(isOpen);
});
