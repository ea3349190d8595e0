/*
 * Tests the download service with a stubbed `fetch` and a device file that is kept as a string.
 * The mocked plugin decodes the base64 batches into that string, so the tests can compare it with
 * the body that was sent.
 */
import '@angular/compiler';
import { createHash } from 'node:crypto';
import { beforeEach, expect, test, vi } from 'vitest';

/** The file on the device. At first it is empty, as after a download that failed at once. */
const file = { text: '' };
vi.mock('#shell/device/files', () => ({
  Directory: {},
  FilesystemPlugin: {
    stat: async () => ({ size: file.text.length, uri: 'file:///app.apk' }),
    writeDocumentFile: async ({ data }: { data: string }) => void (file.text = atob(data)),
    deleteFile: async () => void (file.text = ''),
    appendDocumentFile: async ({ data }: { data: string }) => void (file.text += atob(data)),
  },
}));
const PACKAGE_DIGEST = createHash('sha256').update('package').digest('hex');
const { FileDownloadService } = await import('./file-download');

beforeEach(() => void (file.text = ''));

// Without the header, `Number(null)` makes the expected size 0, which equals the empty file's
// size. Only the service's `total > 0` condition then stops the empty file from passing as
// complete.
test.each([
  ['of known length', { 'content-length': '7' }],
  ['of unknown length', {}],
])('a download %s replaces an empty file', async (_, headers: Record<string, string>) => {
  vi.stubGlobal('fetch', async () => new Response('package', { headers }));
  const { filePath } = new FileDownloadService().download('https://ravelin.example/app.apk');
  expect(await filePath).toBe('file:///app.apk');
  expect(file.text).toBe('package');
});

test('deletes a file with a wrong digest, and replaces an old file even if its size is right', async () => {
  const service = new FileDownloadService();
  const download = async (body: string) => {
    vi.stubGlobal('fetch', async () => new Response(body, { headers: { 'content-length': '7' } }));
    return service.download('https://ravelin.example/app.apk', PACKAGE_DIGEST).filePath;
  };
  await expect(download('malware')).rejects.toThrow('is not the file that was announced');
  expect(file.text).toBe('');
  // Both bodies have 7 bytes, so the size matches the header, and without a digest this old file
  // would be kept.
  file.text = 'malware';
  await download('package');
  expect(file.text).toBe('package');
});
