import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';

const LOCAL_HEADER = 0x04034b50;
const CENTRAL_HEADER = 0x02014b50;
const END_OF_DIRECTORY = 0x06054b50;
const VERSION = 20;
const UTF8_NAME = 0x0800;
const DEFLATE = 8;
const FIRST_DOS_YEAR = 1980;

export interface ZipEntry {
  name: string;
  data: Buffer;
  /** Epoch milliseconds. */
  mtime: number;
}

/** Fails at 4 GiB, where sizes no longer fit their fields. */
export async function buildZip(entries: readonly ZipEntry[]): Promise<Buffer> {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  for (const entry of entries) {
    const name = Buffer.from(entry.name);
    const packed = await promisify(deflateRaw)(entry.data);
    const { time, date } = dosDateTime(entry.mtime);
    const description = [
      u16(VERSION, UTF8_NAME, DEFLATE, time, date),
      u32(crc32(entry.data), packed.length, entry.data.length),
      u16(name.length, 0),
    ];
    // The zeros mean: no comment, the first disk, no attributes.
    const place = [u16(0, 0, 0), u32(0, sizeOf(files))];
    directory.push(u32(CENTRAL_HEADER), u16(VERSION), ...description, ...place, name);
    files.push(u32(LOCAL_HEADER), ...description, name, packed);
  }
  const count = entries.length;
  const end = [u32(END_OF_DIRECTORY), u16(0, 0, count, count), u32(sizeOf(directory), sizeOf(files)), u16(0)];
  return Buffer.concat([...files, ...directory, ...end]);
}

/** The time in the computer's own zone, as the zip format wants it, exact to two seconds. */
export function dosDateTime(mtimeMs: number): { time: number; date: number } {
  const at = new Date(Math.max(mtimeMs, new Date(FIRST_DOS_YEAR, 0, 1).getTime()));
  return {
    time: (at.getHours() << 11) | (at.getMinutes() << 5) | (at.getSeconds() >> 1),
    date: ((at.getFullYear() - FIRST_DOS_YEAR) << 9) | ((at.getMonth() + 1) << 5) | at.getDate(),
  };
}

const littleEndian =
  (width: number) =>
  (...values: number[]): Buffer => {
    const bytes = Buffer.alloc(width * values.length);
    for (const [at, value] of values.entries()) bytes.writeUIntLE(value, at * width, width);
    return bytes;
  };
const u16 = littleEndian(2);
const u32 = littleEndian(4);

function sizeOf(parts: readonly Buffer[]): number {
  return parts.reduce((size, { length }) => size + length, 0);
}
