/** Black and white dots, one in each bit. Its left half is black. */
interface ScannedPage {
  readonly width: number;
  readonly height: number;
  /** In dots an inch. */
  readonly across?: number;
  readonly down?: number;
  readonly orientation?: number;
  readonly isSmallCopy?: boolean;
}

const [NUMBER, FRACTION] = [4, 5];

/** A TIFF file with these pages. */
export function scanOf(pages: readonly ScannedPage[]): Buffer {
  const head = Buffer.from("II*\0\0\0\0\0", "latin1");
  const parts: Buffer[] = [head];
  let end = head.length;
  // Holds the four bytes that wait for the place of the next directory: first those in the header,
  // then the last four of each directory. The last page's stay zero, which ends the chain.
  let next: { readonly part: Buffer; readonly place: number } = { part: head, place: 4 };
  // Answers where the part begins in the file, which is what the entries point to.
  const add = (part: Buffer) => {
    const place = end;
    parts.push(part);
    end += part.length;
    return place;
  };
  for (const { width, height, across = 200, down = across, orientation = 1, isSmallCopy = false } of pages) {
    // A row fills whole bytes: 1600 dots take 200, of which the first 100 are zeros.
    const row = Buffer.alloc(Math.ceil(width / 8), 0xff).fill(0, 0, width / 16);
    const dots = add(Buffer.concat(Array.from({ length: height }, () => row)));
    const resolutions = add(Buffer.from(new Uint32Array([across, 1, down, 1]).buffer));
    // TIFF wants the entries in ascending order of their first number.
    const entries = [
      [254, NUMBER, Number(isSmallCopy)],
      [256, NUMBER, width],
      [257, NUMBER, height],
      [258, NUMBER, 1],
      [259, NUMBER, 1],
      [262, NUMBER, 1],
      [273, NUMBER, dots],
      [274, NUMBER, orientation],
      [277, NUMBER, 1],
      [278, NUMBER, height],
      [279, NUMBER, row.length * height],
      [282, FRACTION, resolutions],
      [283, FRACTION, resolutions + 8],
      [296, NUMBER, 2],
    ] as const;
    // The count, the entries and the link: 2 + 12 × 14 + 4 = 174 bytes.
    const directory = Buffer.alloc(2 + 12 * entries.length + 4);
    directory.writeUInt16LE(entries.length);
    for (const [index, [tag, type, value]] of entries.entries()) {
      const place = 2 + 12 * index;
      directory.writeUInt16LE(tag, place);
      directory.writeUInt16LE(type, place + 2);
      directory.writeUInt32LE(1, place + 4);
      // A fraction takes eight bytes, so its entry holds its place instead.
      directory.writeUInt32LE(value, place + 8);
    }
    // The earlier part can still be written to, since the parts are joined only at the end.
    next.part.writeUInt32LE(add(directory), next.place);
    next = { part: directory, place: directory.length - 4 };
  }
  return Buffer.concat(parts);
}
