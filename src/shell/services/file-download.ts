import { Injectable, signal, type Signal } from '@angular/core';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { base64 } from '@scure/base';
import { Directory, FilesystemPlugin } from '#shell/device/files';

export interface FileDownload {
  /** The downloaded part, from 0 to 1. Stays 0 if the server does not tell the file's size. */
  readonly progress: Signal<number>;
  /** The address of the complete file. */
  readonly filePath: Promise<string>;
}

/** Bytes that are collected in memory before they are written to the file. */
const BATCH_BYTES = 1_048_576;

/** Downloads files into the app's own folder. */
@Injectable({ providedIn: 'root' })
export class FileDownloadService {
  private readonly running = new Map<string, FileDownload>();

  /**
   * Downloads a file, or joins the download from the same address that is in progress. Without a digest, a file on the
   * device that has the same name and size may be used instead.
   * @param digest the SHA-256 that the file must have, as hex
   */
  download(url: string, digest?: string): FileDownload {
    const known = this.running.get(url);
    if (known) return known;
    const progress = signal(0);
    const filePath = fetchFile(url, digest, (part) => progress.set(part)).finally(() =>
      this.running.delete(url),
    );
    const download = { progress, filePath };
    this.running.set(url, download);
    return download;
  }
}

async function fetchFile(
  url: string,
  digest: string | undefined,
  onProgress: (part: number) => void,
): Promise<string> {
  const { protocol, origin, pathname } = new URL(url);
  // The file may be a new version of the app, so nobody on the way must be able to change it.
  if (protocol !== 'https:' && origin !== location.origin) throw new Error(`not over HTTPS: ${url}`);
  const file = { path: pathname.slice(pathname.lastIndexOf('/') + 1), directory: Directory.Data };

  const reply = await fetch(url);
  if (!reply.ok || !reply.body) throw new Error(`${url} answered ${reply.status}`);
  /**
   * The file's size, or 0 when the server does not tell: then a file on the device cannot be recognised as complete.
   */
  const total = Number(reply.headers.get('content-length'));
  const existing = await FilesystemPlugin.stat(file).catch(() => undefined);
  // If the file must have a digest, its size proves nothing.
  if (total > 0 && existing?.size === total && !digest) {
    await reply.body.cancel();
    return existing.uri;
  }

  // A part of an earlier download is overwritten, because it may be of another version.
  await FilesystemPlugin.writeDocumentFile({ ...file, data: '' }, false);
  const reader = reply.body.getReader();
  const hash = sha256.create();
  let batch = new Blob();
  let written = 0;
  for (let isLast = false; !isLast;) {
    const { done, value } = await reader.read();
    isLast = done;
    if (value) batch = new Blob([batch, value]);
    if (batch.size < BATCH_BYTES && !isLast) continue;
    const bytes = new Uint8Array(await batch.arrayBuffer());
    hash.update(bytes);
    await FilesystemPlugin.appendDocumentFile({ ...file, data: base64.encode(bytes) });
    written += batch.size;
    batch = new Blob();
    onProgress(Math.min(written / (total || Infinity), 1));
  }
  if (digest && bytesToHex(hash.digest()) !== digest.toLowerCase()) {
    await FilesystemPlugin.deleteFile(file);
    throw new Error(`${url} is not the file that was announced`);
  }
  return (await FilesystemPlugin.stat(file)).uri;
}
