import { encode } from 'cborg';
import { bytesToText } from '../ipc/bytes';
import { defineElement } from './elements';
import { pluginOf, type PluginRequestInit } from './module-client';

/** A file on its way to the host, which reads the fields in this order. */
interface FileRecord {
  readonly name: string;
  readonly type: string;
  readonly size: number;
  readonly encoding: 'base64';
  readonly data: string;
}

const isPicture = ({ type }: File): boolean => type.startsWith('image/');

/** @param content the file itself, or its converted picture */
async function recordOf({ name, type, size }: File, content: Blob): Promise<FileRecord> {
  const data = bytesToText(new Uint8Array(await content.arrayBuffer()), 'base64');
  return { name, type, size, encoding: 'base64', data };
}

function cborRequest(content: unknown): PluginRequestInit {
  const body = encode(content, { mapSorter: undefined }) as Uint8Array<ArrayBuffer>;
  const headers = { 'Content-Type': 'application/cbor', 'Content-Length': String(body.length) };
  return { method: 'POST', headers, body };
}

// Pictures, into the host's album

export const MediaPlugin = pluginOf('media.file.sys.tessel', {
  savePictures:
    (plugin) =>
    async ({ file, saveLocation }: { file?: File; saveLocation?: string }): Promise<Response> => {
      const records = file && isPicture(file) ? [await recordOf(file, file)] : [];
      return plugin.fetchApi('/savePictures', { ...cborRequest(records), search: { saveLocation } });
    },
});

// Files, texts and addresses, to other apps

export interface ShareOptions {
  readonly title?: string;
  readonly text?: string;
  readonly url?: string;
  readonly file?: File;
  readonly files?: readonly File[];
  /**
   * If `file` or the first of `files` is a picture, all are converted: into JPEG, unless this names another type of
   * picture.
   */
  readonly imageBlobOptions?: { readonly type?: string; readonly quality?: number };
}

export const TesselSharePlugin = pluginOf('share.sys.tessel', {
  canShare: () => async (): Promise<boolean> => 'share' in navigator,
  share:
    (plugin) =>
    async ({ title, text, url, file, files = [], imageBlobOptions }: ShareOptions): Promise<unknown> => {
      const all = file ? [...files, file] : files;
      const hasPicture = [file, files[0]].some((first) => first && isPicture(first));
      const content = hasPicture ? cborRequest(await pictureRecords(all, imageBlobOptions)) : formOf(all);
      return plugin.fetchApi('/share', { ...content, search: { title, text, url } }).object();
    },
});

function formOf(files: readonly File[]): PluginRequestInit {
  const body = new FormData();
  for (const file of files) body.append('files', file);
  return { method: 'POST', body };
}

async function pictureRecords(
  files: readonly File[],
  options: ShareOptions['imageBlobOptions'],
): Promise<FileRecord[]> {
  const records: FileRecord[] = [];
  for (const file of files) records.push(await recordOf(file, options ? await redrawn(file, options) : file));
  return records;
}

async function redrawn(
  file: File,
  { type = '', quality = 0 }: { type?: string; quality?: number },
): Promise<Blob> {
  const picture = await createImageBitmap(file);
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')?.drawImage(picture, 0, 0);
  return canvas.convertToBlob({
    type: type.startsWith('image/') ? type : 'image/jpeg',
    quality: quality > 0 && quality <= 1 ? quality : 0.8,
  });
}

// Shortcuts on the app's icon. The user's choice comes back as the event "shortcut".

export interface ShortcutOptions {
  readonly title: string;
  readonly data: unknown;
  readonly icon?: unknown;
}

export const ShortcutPlugin = pluginOf('shortcut.sys.tessel', {
  registry:
    (plugin) =>
    async ({ title, data, icon }: ShortcutOptions): Promise<boolean> =>
      plugin.fetchApi('/registry', cborRequest({ title, data, icon })).boolean(),
});

defineElement('tessel-media', () => ({ savePictures: MediaPlugin.savePictures }));
defineElement('tessel-share', () => ({
  canShare: TesselSharePlugin.canShare,
  share: TesselSharePlugin.share,
}));
defineElement('tessel-shortcut', () => ({ registry: ShortcutPlugin.registry }));
