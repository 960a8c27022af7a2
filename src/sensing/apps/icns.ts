import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';

/** Twice the size of the pages' tile, for dense screens. */
export const PREFERRED_PX = 64;

const CHUNK_HEADER_BYTES = 8;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const PNG_WIDTH_AT = 16;

/** The application bundle that a path is or lies in, or null. ".app" only counts at the end of a folder's name. */
export function bundleRootOf(path: unknown): string | null {
  return typeof path === 'string' ? (/^.*?\.app(?=\/|$)/s.exec(path)?.[0] ?? null) : null;
}

/** The file that holds a bundle's icon, or null. */
export function findIcns(bundlePath: string): string | null {
  const contents = join(bundlePath, 'Contents');
  const resources = join(contents, 'Resources');
  const named = bundleText(bundlePath, 'CFBundleIconFile')?.replace(/(\.icns)?$/, '.icns');
  for (const name of [named, 'AppIcon.icns']) {
    if (name && existsSync(join(resources, name))) return join(resources, name);
  }
  const icons = listIcons(resources);
  const bundleName = basename(bundlePath)
    .replace(/\.app$/, '')
    .toLowerCase();
  const icon = icons.find((name) => name.toLowerCase().startsWith(bundleName)) ?? icons[0];
  return icon === undefined ? null : join(resources, icon);
}

/** What a bundle says of itself, or null. Only property lists in text form can be read. */
export function bundleText(bundlePath: string, key: string): string | null {
  try {
    const plist = readFileSync(join(bundlePath, 'Contents', 'Info.plist'), 'utf8');
    const text = new RegExp(`<key>${key}</key>\\s*<string>([^<]+)</string>`).exec(plist)?.[1];
    return text?.replaceAll('&amp;', '&') ?? null;
  } catch {
    return null;
  }
}

function listIcons(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith('.icns'));
  } catch {
    return [];
  }
}

/** The smallest picture in an icon file that is wide enough, else the largest; null without any PNG. */
export function pngFromIcns(icns: Uint8Array, minPx: number = PREFERRED_PX): Buffer | null {
  const bytes = Buffer.from(icns.buffer, icns.byteOffset, icns.byteLength);
  if (bytes.length < CHUNK_HEADER_BYTES || bytes.toString('latin1', 0, 4) !== 'icns') return null;
  const pictures: Buffer[] = [];
  for (let at = CHUNK_HEADER_BYTES; at + CHUNK_HEADER_BYTES <= bytes.length; ) {
    const length = bytes.readUInt32BE(at + 4);
    if (length < CHUNK_HEADER_BYTES || at + length > bytes.length) break;
    const data = bytes.subarray(at + CHUNK_HEADER_BYTES, at + length);
    if (pngWidth(data) !== null) pictures.push(data);
    at += length;
  }
  pictures.sort((a, b) => pngWidth(a)! - pngWidth(b)!);
  return pictures.find((picture) => pngWidth(picture)! >= minPx) ?? pictures.at(-1) ?? null;
}

/** Null for anything but a PNG. */
export function pngWidth(picture: Buffer): number | null {
  const isPng = picture.length > 24 && picture.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
  return isPng ? picture.readUInt32BE(PNG_WIDTH_AT) : null;
}

export function iconPngFromBundle(appPath: unknown): Buffer | null {
  const bundle = bundleRootOf(appPath);
  const icon = bundle && findIcns(bundle);
  try {
    return icon ? pngFromIcns(readFileSync(icon)) : null;
  } catch {
    return null;
  }
}
