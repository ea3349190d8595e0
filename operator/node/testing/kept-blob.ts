import { createHash } from 'node:crypto';
import type { ChainNode } from '../chain-node';

/** Saves a blob that stays, as if an earlier payment named it. Returns the text by which remarks name the blob. */
export async function keepBlob(node: ChainNode, content: Uint8Array, contentType?: string) {
  const reference = await saveBlob(node, content, contentType);
  const [hash] = /\w{64}/.exec(reference)!;
  node['store'].run("INSERT OR IGNORE INTO node_blob_name VALUES (?, 'earlier', '')", hash);
  return reference;
}

/** Saves a blob that no payment names yet, so it can be deleted. Returns the text by which remarks name the blob. */
export async function saveBlob(node: ChainNode, content: Uint8Array, contentType = 'image/png') {
  const hash = createHash('sha256').update(content).digest('hex');
  const { length: downloadSize } = content;
  const { blobSha256Writer: writer } = node.host;
  const blob = { algorithm: 'SHA256', hash, downloadSize };
  const pointer = await writer.requestStorage(blob, downloadSize, downloadSize, contentType);
  await writer.saveChunk(pointer, 0, content);
  await writer.saveAsBlob(pointer);
  return `blob+sha256+hex://${hash}?size=${downloadSize}`;
}
