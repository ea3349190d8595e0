import { renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import encodeQR from 'qr';

/** A video of one frame for the browser's fake camera: a QR code in the middle of a white wall. */
export function filmOf(text: string): string {
  const [width, height, dot] = [1280, 720, 16];
  const code = encodeQR(text, 'raw');
  const [left, top] = [width, height].map((size) => Math.floor((size - code.length * dot) / 2));
  const light = Buffer.alloc(width * height, 235);
  code.forEach((row, y) =>
    row.forEach((dark, x) => {
      for (let line = 0; dark && line < dot; line++) {
        const start = (top! + y * dot + line) * width + left! + x * dot;
        light.fill(16, start, start + dot);
      }
    }),
  );
  const file = join(tmpdir(), `ravelin-camera-${text}.y4m`);
  const header = Buffer.from(`YUV4MPEG2 W${width} H${height} F10:1 Ip A1:1 C420jpeg\nFRAME\n`);
  const film = Buffer.concat([header, light, Buffer.alloc((width * height) / 2, 128)]);
  // Write the file in one step, because another test run may be reading it.
  writeFileSync(`${file}.${process.pid}`, film);
  renameSync(`${file}.${process.pid}`, file);
  return file;
}
