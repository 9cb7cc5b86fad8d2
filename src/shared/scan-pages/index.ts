/* The pages of a scan or fax that was saved as TIFF. Programs that show pictures mostly open the first one alone. */

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Upright and with square dots, of which a coarse fax has half as many down as across. */
export interface ScanPage extends Size {
  /** By which the library for pictures opens it. */
  readonly page: number;
  /** Of its rows and columns, which may lie on their side. */
  readonly stored: Size;
  /** As a camera notes it. */
  readonly orientation: number;
  /** Where it is known. */
  readonly dotsPerInch: number;
  /** Neither grey nor in colours. */
  readonly isBlackAndWhite: boolean;
}

const [KIND, WIDTH, HEIGHT, BITS, COLOURS, ORIENTATION, SAMPLES, ACROSS, DOWN, UNIT] = [
  ...[254, 256, 257, 258, 262, 274, 277, 282, 283, 296],
] as const;
/** Of a kind: a small copy of another page, and a mask for one. */
const [SMALL_COPY, MASK] = [1, 4];
const FRACTION = 5;
const SIZES: Readonly<Record<number, number>> = { 1: 1, 3: 2, 4: 4, [FRACTION]: 8, 16: 8 };
const CENTIMETRES = 3;
/** What lies further apart was noted wrongly. */
const MOST_STRETCHED = 4;

/** None for any other file. Of one that was cut off, the first lost page counts as one, so that nobody takes the rest for all. */
export function pagesOfScan(content: Uint8Array): ScanPage[] {
  const mark = new TextDecoder("latin1").decode(content.subarray(0, 4));
  if (!/^(?:II[*+]\0|MM\0[*+])$/.test(mark)) return [];
  const directories = readDirectories(content, mark.startsWith("II"), mark.includes("+"));
  const all = directories.map(pageOf);
  const largest = Math.max(...all.map(({ width, height }) => width * height));
  // Some programs mark whole pages so, too.
  const isWhole = ({ width, height, kind }: (typeof all)[number]) =>
    !(kind & MASK) && !(kind & SMALL_COPY && 2 * width * height < largest);
  const pages = all.filter(isWhole);
  return (pages.length > 0 ? pages : all).map(({ kind: _, ...page }) => page);
}

/** For the library for pictures: no side is longer than `most`, and the dots of a scan become square. Other pictures have such dots. */
export function sizeWithin(page: Size | undefined, most: number) {
  if (!page) return { width: most, height: most, fit: "inside", withoutEnlargement: true } as const;
  const scale = Math.min(1, most / Math.max(page.width, page.height));
  const [width, height] = [page.width, page.height].map((side) => Math.max(1, Math.round(scale * side)));
  return { width, height, fit: "fill" } as const;
}

type Directory = ReadonlyMap<number, number>;

function pageOf(directory: Directory, page: number) {
  const numberOf = (tag: number, usual = 0) => directory.get(tag) ?? usual;
  const stored = { width: numberOf(WIDTH), height: numberOf(HEIGHT) };
  const [across, down] = [numberOf(ACROSS), numberOf(DOWN)];
  const finest = Math.max(across, down);
  const isKnown = across > 0 && down > 0 && finest <= MOST_STRETCHED * Math.min(across, down);
  const width = Math.round(stored.width * (isKnown ? finest / across : 1));
  const height = Math.round(stored.height * (isKnown ? finest / down : 1));
  const orientation = numberOf(ORIENTATION, 1);
  return {
    ...{ page, stored, orientation, kind: numberOf(KIND) },
    ...(orientation > 4 ? { width: height, height: width } : { width, height }),
    dotsPerInch: finest * (numberOf(UNIT) === CENTIMETRES ? 2.54 : 1),
    isBlackAndWhite: numberOf(BITS, 1) === 1 && numberOf(SAMPLES, 1) === 1 && numberOf(COLOURS) <= 1,
  };
}

/** Lists of entries, in either order of bytes, each of which tells where the next one is. A large file has longer numbers. */
function readDirectories(content: Uint8Array, isLittleEndian: boolean, isLarge: boolean): Directory[] {
  const view = new DataView(content.buffer, content.byteOffset, content.byteLength);
  const numberAt = (place: number, size: number): number => {
    if (place + size > content.length) return 0;
    if (size === 8) return Number(view.getBigUint64(place, isLittleEndian));
    if (size === 4) return view.getUint32(place, isLittleEndian);
    return size === 2 ? view.getUint16(place, isLittleEndian) : (content[place] ?? 0);
  };
  const [wide, ofCount, ofEntry] = isLarge ? [8, 8, 20] : [4, 2, 12];
  const valueAt = (entry: number): number => {
    const type = numberAt(entry + 2, 2);
    const size = SIZES[type] ?? 0;
    const field = entry + 4 + wide;
    const place = size * numberAt(entry + 4, wide) > wide ? numberAt(field, wide) : field;
    if (type !== FRACTION) return numberAt(place, size);
    return numberAt(place, 4) / (numberAt(place + 4, 4) || 1);
  };
  const directories: Directory[] = [];
  const seen = new Set([0]);
  for (let place = numberAt(isLarge ? 8 : 4, wide); !seen.has(place); ) {
    seen.add(place);
    const first = place + ofCount;
    const end = first + ofEntry * numberAt(place, ofCount);
    if (place >= content.length || end > content.length) {
      directories.push(new Map());
      break;
    }
    const directory = new Map<number, number>();
    for (let entry = first; entry < end; entry += ofEntry) directory.set(numberAt(entry, 2), valueAt(entry));
    directories.push(directory);
    place = numberAt(end, wide);
  }
  return directories;
}
