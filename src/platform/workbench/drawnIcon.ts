import { createHash } from 'node:crypto';
import { crc32, deflateSync } from 'node:zlib';

type Shape = (x: number, y: number) => number;

/** Distances to a shape's edge, negative inside, in a square from -1 to 1. */
const shapes: Shape[] = [
  (x, y) => Math.hypot(x, y) - 0.42,
  (x, y) => Math.abs(Math.hypot(x, y) - 0.36) - 0.12,
  (x, y) => Math.max(Math.abs(x) + Math.abs(y) * 0.9 - 0.55, -y - 0.4),
  (x, y) => Math.max(Math.abs(Math.abs(x) - 0.26) - 0.14, Math.abs(y) - 0.44),
  (x, y) => Math.max(Math.abs(x), Math.abs(y + x * 0.35)) - 0.4,
  (x, y) => Math.min(Math.hypot(x + 0.22, y) - 0.28, Math.hypot(x - 0.26, y) - 0.2),
];

const roundedTile: Shape = (x, y) => {
  const [dx, dy] = [Math.max(Math.abs(x) - 0.5, 0), Math.max(Math.abs(y) - 0.5, 0)];
  return Math.hypot(dx, dy) - 0.4;
};

/** An icon of its own for every name, as PNG: the applications of the played desktop have to look like something. */
export function drawIcon(name: string, size: number): Buffer {
  const [hue, tone, shape] = createHash('sha1').update(name).digest();
  const mark = shapes[shape % shapes.length];
  const edge = 2 / size;
  const rows = Buffer.alloc(size * (size * 4 + 1));
  for (let row = 0; row < size; row++) {
    for (let column = 0; column < size; column++) {
      const [x, y] = [((column + 0.5) / size) * 2 - 1, ((row + 0.5) / size) * 2 - 1];
      const lightness = 0.52 - y * 0.08;
      const ground = colorOf((hue / 256) * 360 + x * 14, 0.55 + (tone / 256) * 0.25, lightness);
      const marked = coverage(mark(x, y), edge) * 0.92;
      const pixel = ground.map((part) => Math.round(part + (255 - part) * marked));
      const alpha = Math.round(255 * coverage(roundedTile(x, y), edge));
      rows.set([...pixel, alpha], row * (size * 4 + 1) + 1 + column * 4);
    }
  }
  return toPng(rows, size);
}

function coverage(distance: number, edge: number): number {
  return Math.min(1, Math.max(0, 0.5 - distance / edge));
}

function colorOf(hue: number, saturation: number, lightness: number): number[] {
  const strength = saturation * Math.min(lightness, 1 - lightness);
  return [0, 8, 4].map((offset) => {
    const at = (offset + hue / 30 + 12) % 12;
    return 255 * (lightness - strength * Math.max(-1, Math.min(at - 3, 9 - at, 1)));
  });
}

function toPng(rows: Buffer, size: number): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  // Eight bits a channel, with transparency.
  header.set([8, 6, 0, 0, 0], 8);
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const frame = Buffer.alloc(body.length + 8);
  frame.writeUInt32BE(data.length, 0);
  body.copy(frame, 4);
  frame.writeUInt32BE(crc32(body), body.length + 4);
  return frame;
}
