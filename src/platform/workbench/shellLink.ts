const HAS_LINK_INFO = 0x02;
const HAS_ARGUMENTS = 0x20;
const IS_UNICODE = 0x80;
const HEADER_BYTES = 0x4c;
const CLASS_ID = '0114020000000000c000000000000046';

/** A shortcut's file as Windows writes it, with no more than what it starts. */
export function shellLink(program: string, programArguments = ''): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32LE(HEADER_BYTES);
  header.write(CLASS_ID, 4, 'hex');
  header.writeUInt32LE(HAS_LINK_INFO | IS_UNICODE | (programArguments ? HAS_ARGUMENTS : 0), 0x14);

  const volume = Buffer.alloc(0x11);
  for (const [at, value] of [0x11, 3, 0, 0x10].entries()) volume.writeUInt32LE(value, at * 4);
  const path = Buffer.from(`${program}\0\0`, 'latin1');
  const infoHeader = Buffer.alloc(0x1c);
  const pathAt = infoHeader.length + volume.length;
  const info = [
    pathAt + path.length,
    infoHeader.length,
    1,
    infoHeader.length,
    pathAt,
    0,
    pathAt + path.length - 1,
  ];
  for (const [index, value] of info.entries()) infoHeader.writeUInt32LE(value, index * 4);

  const length = Buffer.alloc(2);
  length.writeUInt16LE(programArguments.length);
  const texts = programArguments ? [length, Buffer.from(programArguments, 'utf16le')] : [];
  return Buffer.concat([header, infoHeader, volume, path, ...texts, Buffer.alloc(4)]);
}
