/*
 * The recogniser takes the lines of a ruled table for letters, and digits that stand near them for parts of the lines. So
 * the lines are taken out of a picture before it is read.
 */

/** One byte for each pixel, from black to white. */
export interface GreyPicture {
  readonly data: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** One walk finds the lines that lie and those that stand: how far apart pixels are `along` a line, and `across` it. */
interface Axes {
  readonly length: number;
  readonly breadth: number;
  readonly along: number;
  readonly across: number;
  /** In thicknesses. Less may be a tall letter. */
  readonly minLength: number;
}

interface Stroke {
  readonly at: number;
  readonly from: number;
  readonly to: number;
}

interface Line {
  readonly strokes: Stroke[];
  /** Where it goes on, as a straight line through its last strokes: no letter that touches it leads it away. */
  place: number;
  slope: number;
  shade: number;
  /** How many blanks part it into dashes. */
  blanks: number;
  isInBlank: boolean;
}

/** Of the picture's longer edge. */
const MAX_THICKNESS = 1 / 300;
/** In greatest thicknesses. Dashes stand nearer to each other than the rows of a table. */
const MAX_BLANK = 0.85;
/** In greatest thicknesses, of a letter or a line that crosses it. */
const MAX_HIDDEN = 4;
/** In thicknesses. A shorter one that lies may be a row of digits with a flat foot, unless it ends at others that stand. */
const SURE_LENGTH = 80;
/** In thicknesses. The digits 1 of a column are longer, and shorter than a whole line. */
const LONGEST_DASH = 6;
const SHORTEST_LINE = 14;
const MIN_INKED_SHARE = 0.4;
/** Of a line that isn't sure. The grain of the paper makes up others, and a list would be read as a table. */
const SHORT_INKED_SHARE = 0.75;
/** Where others cross a line it may have small faults, and digits that stand below each other have gaps. */
const WHOLE_SHARE = 0.9;
/** Letters have ink beside their strokes, and a price that is struck out must stay so. */
const MAX_INKED_SIDES = 0.15;
/** In shades, to what stands around it. */
const MIN_CONTRAST = 10;
const ALIKE_SHADES = 12;
const MIN_ALIKE_SHARE = 0.7;
// In pixels.
const DOUBLE_LINE_GAP = 4;
const RIM = 3;
const SIDES = [5, 6];
/** Of strokes that tell where a line goes on. */
const MEMORY = 100;

export async function greyOf(picture: Buffer): Promise<GreyPicture> {
  const { default: sharp } = await import("sharp");
  const drawn = sharp(picture).flatten({ background: "#ffffff" }).greyscale();
  const { data, info } = await drawn.raw().toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}

/** From its left or upper end, in pixels. */
export interface Rule {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
}

/** Those that lie, and those that stand. */
export type Rules = readonly [lying: readonly Rule[], standing: readonly Rule[]];

export async function withoutRulingLines(picture: Buffer): Promise<GreyPicture & { readonly rules: Rules }> {
  const grey = await greyOf(picture);
  return { ...grey, rules: removeRulingLines(grey) };
}

/** Paper in even light, or a screen, has one shade nearly everywhere. */
export function isShaded(data: Uint8Array): boolean {
  const counts = new Array<number>(256).fill(0);
  for (const shade of data) counts[shade] = (counts[shade] ?? 0) + 1;
  const commonest = counts.indexOf(Math.max(...counts));
  const alike = counts.slice(Math.max(0, commonest - ALIKE_SHADES), commonest + ALIKE_SHADES + 1);
  return alike.reduce((sum, count) => sum + count, 0) < MIN_ALIKE_SHARE * data.length;
}

function removeRulingLines({ data, width, height }: GreyPicture): Rules {
  const thickness = Math.ceil(MAX_THICKNESS * Math.max(width, height));
  const lying: Axes = { length: width, breadth: height, along: 1, across: width, minLength: 25 };
  const standing: Axes = { length: height, breadth: width, along: width, across: 1, minLength: 25 };
  const [some, down] = [lying, standing].map((axes) => linesAlong(data, axes, thickness)) as [
    Stroke[][],
    Stroke[][],
  ];
  const across = some.filter(
    (line) =>
      lengthOf(line) >= SURE_LENGTH * thicknessOf(line) ||
      [line[0], line.at(-1)].every((end) => end && down.some((other) => meets(end, other, thickness))),
  );
  for (const line of across) paintOver(data, line, lying);
  for (const line of down) paintOver(data, line, standing);
  const ends = (line: Stroke[]) => [line[0], line.at(-1)] as [Stroke, Stroke];
  return [
    across.map(ends).map(([from, to]) => ({ x0: from.at, y0: middleOf(from), x1: to.at, y1: middleOf(to) })),
    down.map(ends).map(([from, to]) => ({ x0: middleOf(from), y0: from.at, x1: middleOf(to), y1: to.at })),
  ];
}

/** What is darker than the pixels on both sides of it. The edge of a shadow or of a coloured row is not. */
function inkAcross(data: Uint8Array, { across }: Axes, thickness: number): Uint8Array {
  const ink = new Uint8Array(data.length);
  const distances = [0.4, 0.7, 1].map((share) => Math.ceil(share * thickness) * across);
  for (let at = thickness * across; at < data.length - thickness * across; at++) {
    const limit = (data[at] ?? 0) + MIN_CONTRAST;
    for (const distance of distances)
      if ((data[at - distance] ?? 0) > limit && (data[at + distance] ?? 0) > limit) ink[at] = 1;
  }
  return ink;
}

function linesAlong(data: Uint8Array, axes: Axes, thickness: number): Stroke[][] {
  const { length, along, across } = axes;
  const ink = inkAcross(data, axes, thickness);
  const ended: Line[] = [];
  let open: Line[] = [];
  for (let at = 0; at < length; at++) {
    const shadeAt = (place: number) => data[at * along + place * across] ?? 0;
    const strokes = strokesAt(at, ink, axes, thickness);
    const goesOn = (line: Line): boolean => {
      line.place += line.slope;
      const place = Math.round(line.place);
      const stroke = [0, -1, 1, -2, 2].map((shift) => strokes.get(place + shift)).find(Boolean);
      if (stroke) {
        strokes.delete(middleOf(stroke));
        extend(line, stroke, shadeAt(middleOf(stroke)));
        return true;
      }
      const isHidden = shadeAt(place) <= line.shade + MIN_CONTRAST;
      line.isInBlank ||= !isHidden;
      const blank = (at - (line.strokes.at(-1)?.at ?? at)) / thickness;
      return blank <= (isHidden ? MAX_HIDDEN : MAX_BLANK);
    };
    const still: Line[] = [];
    for (const line of open) (goesOn(line) ? still : ended).push(line);
    for (const [place, stroke] of strokes)
      still.push({ strokes: [stroke], place, slope: 0, shade: shadeAt(place), blanks: 0, isInBlank: false });
    open = still;
  }
  return [...ended, ...open].filter((line) => isRulingLine(line, ink, axes)).map(({ strokes }) => strokes);
}

const lengthOf = (line: readonly Stroke[]): number => (line.at(-1)?.at ?? 0) - (line[0]?.at ?? 0);

const thicknessOf = (line: readonly Stroke[]): number =>
  line.reduce((sum, { from, to }) => sum + to - from + 1, 0) / line.length;

/** Whether a line that lies ends at one that stands. */
function meets(end: Stroke, standing: readonly Stroke[], distance: number): boolean {
  const place = middleOf(end);
  const [first, last] = [standing[0]?.at ?? 0, standing.at(-1)?.at ?? 0];
  if (place < first - distance || place > last + distance) return false;
  const near = standing.find(({ at }) => at >= place) ?? standing.at(-1);
  return near !== undefined && Math.abs(middleOf(near) - end.at) <= distance;
}

const middleOf = ({ from, to }: Stroke): number => (from + to) >> 1;

/** By their middles. */
function strokesAt(
  at: number,
  ink: Uint8Array,
  { breadth, along, across }: Axes,
  thickness: number,
): Map<number, Stroke> {
  const strokes = new Map<number, Stroke>();
  for (let from = 0; from < breadth; from++) {
    if (!ink[at * along + from * across]) continue;
    let to = from;
    for (let next = from + 1; next < breadth && next - to <= DOUBLE_LINE_GAP; next++)
      if (ink[at * along + next * across]) to = next;
    const stroke = { at, from, to };
    if (to - from <= thickness) strokes.set(middleOf(stroke), stroke);
    from = to;
  }
  return strokes;
}

function extend(line: Line, stroke: Stroke, shade: number): void {
  const count = Math.min(MEMORY, line.strokes.push(stroke));
  if (line.isInBlank) line.blanks += 1;
  line.isInBlank = false;
  const miss = middleOf(stroke) - line.place;
  // The steps by which a line of least squares follows each new point.
  line.place += (miss * 2 * (2 * count - 1)) / (count * (count + 1));
  line.slope += (miss * 6) / (count * (count + 1));
  line.shade += (shade - line.shade) / count;
}

function isRulingLine(
  { strokes: line, blanks }: Line,
  ink: Uint8Array,
  { breadth, along, across, minLength }: Axes,
): boolean {
  const [length, thickness] = [lengthOf(line), thicknessOf(line)];
  const leastShare = length < SURE_LENGTH * thickness ? SHORT_INKED_SHARE : MIN_INKED_SHARE;
  if (length < minLength * thickness || line.length < leastShare * length) return false;
  const dash = line.length / (blanks + 1) / thickness;
  const hasGaps = line.length < WHOLE_SHARE * length;
  if (across === 1 && hasGaps && dash > LONGEST_DASH && dash < SHORTEST_LINE) return false;
  let inkedSides = 0;
  for (const { at, from, to } of line) {
    const isInked = (place: number) => place >= 0 && place < breadth && ink[at * along + place * across];
    if (SIDES.some((distance) => isInked(from - distance))) inkedSides += 1;
    if (SIDES.some((distance) => isInked(to + distance))) inkedSides += 1;
  }
  return inkedSides <= MAX_INKED_SIDES * 2 * line.length;
}

/** With what stands on its two sides, so that a letter that crosses it stays whole. */
function paintOver(data: Uint8Array, line: readonly Stroke[], { breadth, along, across }: Axes): void {
  for (const [index, { at, from, to }] of line.entries()) {
    const [start, end] = [Math.max(0, from - RIM), Math.min(breadth - 1, to + RIM)];
    for (let place = at; place < (line[index + 1]?.at ?? at + 1); place++) {
      const one = data[place * along + start * across] ?? 0;
      const other = data[place * along + end * across] ?? 0;
      for (let step = start + 1; step < end; step++)
        data[place * along + step * across] = one + ((other - one) * (step - start)) / (end - start);
    }
  }
}
