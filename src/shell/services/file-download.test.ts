import '@angular/compiler';
import { createHash } from 'node:crypto';
import { beforeEach, expect, test, vi } from 'vitest';

/** The file on the device: empty, as a download leaves it that broke off at once. */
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

test.each([
  ['with its length', { 'content-length': '7' }],
  ['without', {}],
])('a file that comes %s is downloaded over an empty one', async (_, headers: Record<string, string>) => {
  vi.stubGlobal('fetch', async () => new Response('package', { headers }));
  const { filePath } = new FileDownloadService().download('https://ravelin.example/app.apk');
  expect(await filePath).toBe('file:///app.apk');
  expect(file.text).toBe('package');
});

test('a file with another digest than the announced one is not kept; its size does not vouch for it', async () => {
  const service = new FileDownloadService();
  const download = async (body: string) => {
    vi.stubGlobal('fetch', async () => new Response(body, { headers: { 'content-length': '7' } }));
    return service.download('https://ravelin.example/app.apk', PACKAGE_DIGEST).filePath;
  };
  await expect(download('malware')).rejects.toThrow('is not the file that was announced');
  expect(file.text).toBe('');
  file.text = 'malware';
  await download('package');
  expect(file.text).toBe('package');
});
