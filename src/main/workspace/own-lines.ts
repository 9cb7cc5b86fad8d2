/* Which lines of a file are a conversation's own, where others have written to it as well: a commit of its work has no others. */
import { decodeText, looksLikeText } from "../base/index.ts";
import { replacementsIn } from "./merge.ts";

type Maker = "own" | "others" | "unclear";

/** What a file held at some time, and who had made that of what it held before. */
export interface FileState {
  readonly content: Buffer;
  readonly by: Maker;
}

/** What somebody has put in the place of other lines. */
interface Step {
  readonly by: Maker;
  readonly old: readonly Line[];
  readonly fresh: Line[];
  /** For lines of which only the commit tells that they were there: those that stand in their place. */
  readonly instead?: readonly Line[];
}

interface Line {
  readonly text: string;
  readonly madeIn: Step;
  goneIn?: Step;
  isCommitted?: boolean;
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
  const linesOf = (content: Buffer) => {
    const text = content.toString("latin1");
    return isText ? (isPlain ? text.replaceAll("\r\n", "\n") : text).split("\n") : [text];
  };
  let lines: readonly Line[] | null = [];
  for (const { content, by } of states) lines = lines && follow(lines, linesOf(content), by);
  lines = lines && withCommitted(lines, linesOf(committed));
  const kept = lines && keepOwn(lines);
  return kept ? Buffer.from(kept.map(({ text }) => text).join("\n"), "latin1") : undefined;
}

const standingIn = (lines: readonly Line[]): readonly Line[] => lines.filter(({ goneIn }) => !goneIn);

const textsOf = (lines: readonly Line[]): string[] => lines.map(({ text }) => text);

/** All lines that ever stood there, with the next ones. Null where it takes too long to compare them. */
function follow(lines: readonly Line[], texts: string[], by: Maker): readonly Line[] | null {
  const standing = standingIn(lines);
  const changes = replacementsIn(textsOf(standing), texts);
  if (!changes) return null;
  const added = new Map<Line | undefined, readonly Line[]>();
  for (const { from, to, lines: next } of changes) {
    const old = standing.slice(from, to);
    // A renaming leaves each line in its place.
    const isEach = old.length === next.length;
    const whole: Step = { by, old, fresh: [] };
    const steps = isEach ? old.map((line): Step => ({ by, old: [line], fresh: [] })) : [];
    for (const [index, line] of old.entries()) line.goneIn = steps[index] ?? whole;
    const fresh = next.map((text, index): Line => ({ text, madeIn: steps[index] ?? whole }));
    for (const line of fresh) line.madeIn.fresh.push(line);
    if (isEach) for (const [index, line] of old.entries()) added.set(line, fresh.slice(index, index + 1));
    else added.set(standing[to - 1], fresh);
  }
  return [...(added.get(undefined) ?? []), ...lines.flatMap((line) => [line, ...(added.get(line) ?? [])])];
}

/** Marks those that the commit has. What never stood there as a turn began or ended is put where it would. */
function withCommitted(lines: readonly Line[], committed: string[]): readonly Line[] | null {
  const standing = standingIn(lines);
  const changes = replacementsIn(textsOf(standing), committed);
  if (!changes) return null;
  const open = new Set(changes.flatMap(({ from, to }) => standing.slice(from, to)));
  for (const line of standing) line.isCommitted = !open.has(line);
  const unknown = new Map<Line | undefined, readonly Line[]>();
  for (const { from, to, lines: texts } of changes) {
    const last = standing[from - 1];
    const next = standing[to];
    let at = last ? lines.indexOf(last) + 1 : 0;
    let missing: string[] = [];
    const place = (end: number) => {
      const instead = lines.slice(at, end).filter(({ goneIn }) => !goneIn);
      const step: Step = { by: "others", old: [], fresh: [], instead };
      const found = missing.map((text) => ({ text, madeIn: step, goneIn: step, isCommitted: true }));
      if (found.length > 0) unknown.set(lines[at], found);
      missing = [];
    };
    const end = next ? lines.indexOf(next) : lines.length;
    for (const text of texts) {
      const first = lines.slice(at, end).find((one) => one.goneIn && one.text === text);
      if (first) {
        const known = latestLike(first);
        const index = lines.indexOf(known);
        place(lines.indexOf(first));
        known.isCommitted = true;
        at = index + 1;
        while (at < end && lines[at]?.madeIn === known.goneIn) at += 1;
      } else missing.push(text);
    }
    place(end);
  }
  return [
    ...lines.flatMap((line) => [...(unknown.get(line) ?? []), line]),
    ...(unknown.get(undefined) ?? []),
  ];
}

/** Where a line has stood in the same place several times, the commit mostly has the last one. */
function latestLike(line: Line): Line {
  let latest = line;
  for (let next: Line | undefined = line; next?.goneIn; next = next.goneIn.fresh[0])
    if (next.text === line.text) latest = next;
  return latest;
}

/** Undefined for none. */
const oneOf = (makers: readonly Maker[]): Maker | undefined =>
  makers.every((maker) => maker === makers[0]) ? makers[0] : "unclear";

/** Those of a commit of the conversation's own work. Null where somebody else has gone on with its lines. */
function keepOwn(lines: readonly Line[]): readonly Line[] | null {
  const origins = new Map<Step, { readonly makers: ReadonlySet<Maker>; readonly areOthers: boolean }>();
  /** Who had a hand in a step's lines since they were committed, and whether all of them were others' new ones at first. */
  const originOf = (step: Step): { readonly makers: ReadonlySet<Maker>; readonly areOthers: boolean } => {
    const known = origins.get(step);
    if (known) return known;
    const earlier = step.old.map((line) => (line.isCommitted ? null : originOf(line.madeIn)));
    const origin = {
      makers: new Set([step.by, ...earlier.flatMap((one) => [...(one?.makers ?? [])])]),
      areOthers: earlier.length > 0 ? earlier.every((one) => one?.areOthers) : step.by === "others",
    };
    origins.set(step, origin);
    return origin;
  };
  const formerOwn = new Set(
    lines.flatMap(({ goneIn, madeIn, text }) => (goneIn && madeIn.by === "own" ? text : [])),
  );
  const makerOf = ({ madeIn, text }: Line): Maker => {
    const { makers, areOthers } = originOf(madeIn);
    // Where what it had written once stands again, it may have done that itself, and no record tells it.
    if (formerOwn.has(text) && madeIn.old.some(({ isCommitted }) => isCommitted)) return "unclear";
    // What the conversation has done to others' new lines goes with these.
    return areOthers && !makers.has("unclear") ? "others" : (oneOf([...makers]) ?? "unclear");
  };
  const ends = new Map<Step, Maker>();
  /** Who has taken the lines away in whose place a step has put others. */
  const endOf = (step: Step): Maker => {
    const known = ends.get(step);
    if (known) return known;
    const later = step.fresh.map((line) => (line.goneIn ? endOf(line.goneIn) : makerOf(line)));
    // A turn may have committed it, and gone on with it. Where nothing is in its place, somebody had deleted it before.
    const makers = step.instead?.flatMap(({ madeIn }) => [...originOf(madeIn).makers]);
    const end = oneOf(makers ?? [step.by, ...later]) ?? step.by;
    ends.set(step, end);
    return end;
  };
  const makers = lines.map((line): Maker | "committed" | "gone" => {
    if (line.isCommitted) return line.goneIn ? endOf(line.goneIn) : "committed";
    return line.goneIn ? "gone" : makerOf(line);
  });
  if (makers.includes("unclear")) return null;
  const isKept = (line: Line, index: number) =>
    makers[index] === "committed" || makers[index] === (line.isCommitted ? "others" : "own");
  // Amid a function of the user's, a line alone would make no sense.
  const standing = lines.flatMap((line, index) => {
    const isAdded = makers[index] === "own" && line.madeIn.old.length === 0;
    return line.goneIn ? [] : isAdded ? "added" : makers[index];
  });
  const isAmid = standing.some((maker, index) => {
    const isFirst = maker === "added" && standing[index - 1] === "others";
    return isFirst && standing.slice(index).find((next) => next !== "added") === "others";
  });
  return isAmid ? null : lines.filter(isKept);
}
