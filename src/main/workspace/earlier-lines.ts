import { decodeText, looksLikeText } from "../base/index.ts";
import { merge, type Replacement, replacementsIn } from "./merge.ts";

/** What the user or others had made of a file before a turn. */
interface EarlierText {
  readonly before?: Buffer | null;
  readonly after: Buffer;
  /** It is known that this came into the file. */
  readonly isPulled: boolean;
}

/** A paragraph that stood in an earlier text. */
interface Piece {
  readonly lines: readonly string[];
  readonly isPulled: boolean;
  /** The lines of the present text that it had stood for, where that is known. */
  readonly stoodFor: readonly number[];
}

/** What is in a text between two paragraphs of others', or such a paragraph. */
interface Part {
  readonly lines: readonly string[];
  readonly isTheirs: boolean;
  readonly stoodFor?: readonly number[];
}

/** Anybody may write a short line once more, such as a bracket or a heading. In bytes. */
const TELLING = 16;

/**
 * The text with those paragraphs of others that have come back into it, as they had written them: whatever else the assistant
 * has written around them, or changed in them. Not where they have taken the place of something newer. Null where nobody can tell
 * the two apart.
 */
export function withEarlierLines(
  text: Buffer,
  after: Buffer,
  earlier: readonly EarlierText[],
): Buffer | null {
  // Two workbooks have compressed lines in common, and one that is put together from both opens nowhere.
  if (![text, after].every((content) => looksLikeText(decodeText(content)))) return text;
  const lines = linesOf(text);
  const changes = replacementsIn(lines, linesOf(after)) ?? [];
  if (changes.every((change) => change.lines.every(isBlank))) return text;
  const known = new Set(lines);
  const pieces = earlier.flatMap(({ after: made, isPulled }) =>
    (replacementsIn(lines, linesOf(made)) ?? []).flatMap((change) => {
      const paragraphs = paragraphsOf(change.lines);
      const length = paragraphs.length === 1 ? change.to - change.from : 0;
      const stoodFor = Array.from({ length }, (_, index) => change.from + index);
      return paragraphs.map((paragraph): Piece => ({ lines: paragraph, isPulled, stoodFor }));
    }),
  );
  const compared = changes.map(({ from, to, lines: added }) => {
    const parts = partsOf(added, pieces, known);
    const replaced = lines.slice(from, to);
    const others = parts.filter(({ isTheirs, lines }) => !isTheirs && !lines.every(isBlank));
    const isBack = parts.some(({ isTheirs }) => isTheirs);
    return { from, to, added, parts, replaced, others, isBack, isNewer: !replaced.every(isBlank) };
  });
  // Whoever takes a renaming back puts older lines in the place of newer ones everywhere, also where new ones stand beside them.
  const isUndone = compared.some(({ isBack, isNewer, others }) => isBack && isNewer && others.length === 0);
  const areLeft = ({ isBack, isNewer }: (typeof compared)[number]) => !isBack || (isNewer && isUndone);
  // Where a task had rewritten a paragraph, nobody can tell which of the lines there it has put back, and which are new.
  const theirs = new Set(earlier.flatMap((one) => [one.after, one.before ?? []].flat().flatMap(linesOf)));
  const isOfTask = (at: number) => !theirs.has(lines[at] ?? "");
  if (compared.some((one) => !areLeft(one) && one.parts.some(({ stoodFor }) => stoodFor?.some(isOfTask))))
    return null;
  const kept = compared.map((change): Replacement => {
    const { from, to, added, parts, replaced, others } = change;
    if (areLeft(change)) return { from, to, lines: replaced };
    const isBackAs = new Set(parts.flatMap(({ stoodFor = [] }) => stoodFor));
    const rest = replaced.filter((_, index) => !isBackAs.has(from + index));
    // The distance to its neighbour belongs to a paragraph: before it, or else after it.
    const isBefore = isBlank(added[0] ?? "");
    const back = parts.flatMap((part, index) => {
      if (part.isTheirs || part.lines.every(isBlank)) return part.lines;
      const first = part.lines.findIndex((line) => !isBlank(line));
      const last = part.lines.findLastIndex((line) => !isBlank(line));
      const [start, end] = [part.lines.slice(0, first), part.lines.slice(last + 1)];
      const stood = part === others[0] ? rest : [];
      return [
        ...(index > 0 && (!isBefore || stood.length > 0) ? start : []),
        ...stood,
        ...(index < parts.length - 1 && (isBefore || stood.length > 0) ? end : []),
      ];
    });
    return { from, to, lines: back };
  });
  return bufferOf(merge(lines, kept, [])) ?? text;
}

function partsOf(lines: readonly string[], pieces: readonly Piece[], known: ReadonlySet<string>): Part[] {
  if (lines.length === 0) return [];
  const here = new Set(lines);
  const found = pieces
    .flatMap((piece) => {
      const common = piece.lines.filter((line) => here.has(line));
      const telling = common
        .filter((line) => !known.has(line))
        .join("")
        .replace(/\s+/g, " ").length;
      if (2 * common.length <= piece.lines.length || !(piece.isPulled || telling > TELLING)) return [];
      return placeOf(piece, lines) ?? [];
    })
    .sort((one, other) => one.missing - other.missing || other.lines.length - one.lines.length);
  const [best] = found;
  if (!best) return [{ lines, isTheirs: false }];
  return [
    ...partsOf(lines.slice(0, best.from), pieces, known),
    { lines: best.lines, isTheirs: true, stoodFor: best.stoodFor },
    ...partsOf(lines.slice(best.to), pieces, known),
  ];
}

/** Where most of a paragraph stands in its order. */
function placeOf({ lines: piece, stoodFor }: Piece, lines: readonly string[]) {
  const changes = replacementsIn([...piece], [...lines]);
  const [first, last] = [changes?.[0], changes?.at(-1)];
  const missing = changes?.reduce((count, { from, to }) => count + to - from, 0) ?? piece.length;
  if (2 * missing >= piece.length) return undefined;
  const from = first?.from === 0 ? first.lines.length : 0;
  const to = lines.length - (last?.to === piece.length ? last.lines.length : 0);
  return { lines: piece, stoodFor, missing, from, to };
}

/**
 * The text as it was settled where it had the marks of a conflict: of the lines between them, those that have stayed were there
 * before. Null where somebody has put something together from them.
 */
export function withoutConflicts(text: Buffer, after: Buffer): Buffer | null {
  const lines = linesOf(text);
  const conflicts = conflictsIn(lines);
  if (conflicts.length === 0) return text;
  const known = new Set(lines);
  const settled = replacementsIn(lines, linesOf(after))?.filter((change) =>
    conflicts.some(({ from, to }) => change.from < to && change.to > from),
  );
  if (!settled?.every((change) => change.lines.every((line) => known.has(line)))) return null;
  return bufferOf(merge(lines, settled, []));
}

/** Whether it has the marks of a conflict, with nothing between them that is in none of these texts: git has put that together. */
export function hasConflictOf(text: Buffer, sides: readonly Buffer[]): boolean {
  const lines = linesOf(text);
  const conflicts = conflictsIn(lines);
  const known = new Set(conflicts.length > 0 ? sides.flatMap(linesOf) : []);
  const isKnown = (line: string) => /^(?:<{7}|\|{7}|={7}|>{7})/.test(line) || known.has(line);
  return conflicts.some(({ from, to }) => lines.slice(from, to).every(isKnown));
}

const conflictsIn = (lines: readonly string[]) =>
  lines.flatMap((line, from) => {
    const end = /^<{7} /.test(line) ? lines.findIndex((one, at) => at > from && /^>{7} /.test(one)) : -1;
    return end < 0 ? [] : { from, to: end + 1 };
  });

const isBlank = (line: string): boolean => line.trim() === "";

function paragraphsOf(lines: readonly string[]): string[][] {
  const paragraphs: string[][] = [[]];
  for (const line of lines)
    if (isBlank(line)) paragraphs.push([]);
    else paragraphs.at(-1)?.push(line);
  return paragraphs.filter((paragraph) => paragraph.length > 0);
}

/** One character for each byte: whatever the encoding is, it stays. */
const linesOf = (text: Buffer): string[] => text.toString("latin1").split("\n");
const bufferOf = (lines: readonly string[] | null): Buffer | null =>
  lines && Buffer.from(lines.join("\n"), "latin1");
