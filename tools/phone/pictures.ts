import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { crc32, deflateSync } from 'node:zlib';
import { initWasm, Resvg } from '@resvg/resvg-wasm';
import { drawLogo, type LogoShape } from '../app-logo';

let started: Promise<void> | undefined;

async function render(shape: LogoShape, size: number) {
  started ??= readFile(createRequire(import.meta.url).resolve('@resvg/resvg-wasm/index_bg.wasm')).then(
    initWasm,
  );
  await started;
  return new Resvg(drawLogo(shape), { fitTo: { mode: 'width', value: size } }).render();
}

/** The logo as a PNG. */
export async function logoPicture(shape: LogoShape, size: number): Promise<Uint8Array> {
  return (await render(shape, size)).asPng();
}

/** The logo as a PNG without an alpha channel: the App Store refuses icons that have one. */
export async function opaqueLogoPicture(shape: LogoShape, size: number): Promise<Uint8Array> {
  const { pixels } = await render(shape, size);
  const row = 1 + 3 * size;
  const rows = Buffer.alloc(row * size); // each row begins with the number of its filter: 0, none
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const from = 4 * (y * size + x);
      rows.set(pixels.subarray(from, from + 3), y * row + 1 + 3 * x);
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  header.set([8, 2], 8); // 8 bits per channel, colour type 2: RGB
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(name: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(name, 'latin1'), data]);
  const whole = Buffer.alloc(named.length + 8);
  whole.writeUInt32BE(data.length, 0);
  whole.set(named, 4);
  whole.writeUInt32BE(crc32(named), named.length + 4);
  return whole;
}
