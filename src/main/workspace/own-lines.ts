/* Which lines of a file are a conversation's own, where others have written to it as well: a commit of its work has no others. */
import { decodeText, looksLikeText } from "../base/index.ts";
import { merge, type Replacement, replacementsIn } from "./merge.ts";
import { piecesIn } from "./pieces.ts";

type Maker = "own" | "others" | "unclear";
type Lines = string[];

/** What a file held at some time, and who had made that of what it held before. */
export interface FileState {
  readonly content: Buffer;
  readonly by: Maker;
}

interface Step {
  readonly by: Maker;
  readonly lines: Lines;
}

/** What a commit and the conversation have made of a text. */
interface Changes {
  readonly committed: readonly Replacement[];
  readonly own: readonly Replacement[];
  readonly both: readonly Replacement[];
}

/**
 * What the last commit has of a file, with all that is the conversation's own since then, and nothing else. Undefined where the
 * lines don't tell. The states are in the order of their time, up to the present one.
 */
export function ownWorkOn(committed: Buffer, states: readonly FileState[]): Buffer | undefined {
  const contents = [committed, ...states.map(({ content }) => content)];
  const isText = contents.every((content) => looksLikeText(decodeText(content)));
  // Git may keep a text with other line ends than the disk has.
  const isPlain = !committed.includes("\r\n");
  const texts = contents.map((content) => {
    const text = content.toString("latin1");
    return isText ? (isPlain ? text.replaceAll("\r\n", "\n") : text).split("\n") : [text];
  });
  const [last = []] = texts;
  const steps = stepsOf(states, texts).slice(texts.findLastIndex((lines) => isSame(lines, last)));
  const mirrored = steps.map(({ by, lines }) => ({ by, lines: lines.toReversed() }));
  const [own, ...others] = [
    putOn(last, steps, "others"),
    ...(steps.some(({ by }) => by === "unclear") ? [putOn(last, steps, "own")] : []),
    // Of several like lines in a row nobody knows which one is gone: there it matters from which end they are compared.
    putOn(last.toReversed(), mirrored, "others")?.toReversed(),
  ];
  const isSure = own && others.every((one) => one && isSame(one, own));
  return isSure ? Buffer.from(own.join("\n"), "latin1") : undefined;
}

const isSame = (some: Lines, others: Lines): boolean =>
  some.length === others.length && some.every((line, index) => line === others[index]);

function stepsOf(states: readonly FileState[], texts: readonly Lines[]): readonly Step[] {
  const written = { own: new Set<string>(), others: new Set<string>() };
  return states.map(({ by }, index) => {
    const [before, lines = []] = texts.slice(index);
    const had = new Set(before);
    const fresh = lines.filter((line) => !had.has(line));
    if (by === "unclear") return { by, lines };
    // Where what the other one had written once stands again, nobody has written it anew, and no record tells who has brought it back.
    const isBack = fresh.some((line) => written[by === "own" ? "others" : "own"].has(line));
    for (const line of fresh) written[by].add(line);
    return { by: isBack ? "unclear" : by, lines };
  });
}

/** Merges the conversation's steps into the commit. What is unclear counts as this maker's. Null where both have the same lines. */
function putOn(committed: Lines, steps: readonly Step[], unclear: Maker): Lines | null {
  /** The present text without those of the conversation's changes that the commit hasn't. */
  let without: Lines | null = committed;
  let present = committed;
  for (const { by, lines } of steps) {
    const isOwn = (by === "unclear" ? unclear : by) === "own";
    if (!isOwn) without = merge(present, replacementsIn(present, without), replacementsIn(present, lines));
    present = lines;
    if (!without) return null;
    const done = isOwn && compare(without, committed, present)?.both;
    if (done) without = merge(without, done, []);
    if (!without) return null;
  }
  const changes = compare(without, committed, present);
  if (!changes) return null;
  const had = new Set(without);
  const fresh = new Set(changes.committed.flatMap(({ lines }) => lines.filter((line) => !had.has(line))));
  // The commit may have the same work in another place.
  const isMoved = changes.own.some(({ lines }) => lines.some((line) => fresh.has(line)));
  return isMoved ? null : merge(without, changes.committed, changes.own);
}

/** Null where it takes too long. */
function compare(base: Lines, last: Lines, present: Lines): Changes | null {
  const [others, all] = [replacementsIn(base, last), replacementsIn(base, present)];
  if (!others || !all) return null;
  // A name that the conversation has changed in others' new lines goes with these.
  const own = all.filter(
    ({ from, to, lines }) =>
      to - from !== lines.length ||
      !others.some((gone) => gone.lines.length === 0 && gone.from <= from && to <= gone.to) ||
      !lines.every((line, index) => isLike(line, base[from + index] ?? "")),
  );
  const committed = others.flatMap((change) => partsOf(change, own));
  return { committed, own, both: own.filter((change) => committed.includes(change)) };
}

/** Whether most of a line is still there. Another one has taken its place otherwise. */
function isLike(line: string, before: string): boolean {
  const [pieces = [], former = []] = [line, before].map((one) =>
    piecesIn(decodeText(Buffer.from(one, "latin1"))),
  );
  const gone = (replacementsIn(former, pieces) ?? []).reduce((sum, { from, to }) => sum + to - from, 0);
  return 2 * (former.length - gone) >= Math.max(former.length, pieces.length);
}

/** The change, parted where it begins or ends with one of these. */
function partsOf(change: Replacement, others: readonly Replacement[]): readonly Replacement[] {
  const { from, to, lines } = change;
  for (const part of others) {
    const isFirst = part.from === from && part.to <= to;
    const isLast = part.from >= from && part.to === to;
    const start = isFirst ? 0 : lines.length - part.lines.length;
    const end = start + part.lines.length;
    if (!(isFirst || isLast) || start < 0 || !isSame(lines.slice(start, end), part.lines)) continue;
    const before = { from, to: part.from, lines: lines.slice(0, start) };
    const after = { from: part.to, to, lines: lines.slice(end) };
    return [before, part, after].filter((one) => one === part || one.to > one.from || one.lines.length > 0);
  }
  return [change];
}
