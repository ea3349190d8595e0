import '@angular/compiler';
import { beforeEach, expect, test, vi } from 'vitest';

/** The file on the device: empty, as a download leaves it that broke off at once. */
const file = { text: '' };
vi.mock('#shell/device/files', () => ({
  Directory: {},
  FilesystemPlugin: {
    stat: async () => ({ size: file.text.length, uri: 'file:///app.apk' }),
    writeDocumentFile: async ({ data }: { data: string }) => void (file.text = atob(data)),
    appendDocumentFile: async ({ data }: { data: string }) => void (file.text += atob(data)),
  },
}));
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
