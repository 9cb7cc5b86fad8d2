import { type Candidate, changeInPieces, withoutNumbers } from "../../shared/secret-values/index.ts";
import { distinct } from "../../shared/values/index.ts";

/** What a model gets to decide by. */
export interface Excerpt {
  /** The lines with candidates and those before them. A mark stands for each candidate. */
  readonly text: string;
  /** By mark, from 1. Lines that differ in their values only share their marks. */
  readonly marked: ReadonlyMap<number, readonly Candidate[]>;
  /** Too many to ask about: if one of the others opens something, so do they. */
  readonly rest: readonly Candidate[];
}

const MARK = /⟦(\d+) [^⟧]*⟧/g;
const LINES_BEFORE = 2;
/** Of lines that are alike. The first may be the one that is different. */
const SAMPLES = 3;
const MOST_MARKS = 60;

/** Null when nothing is open. `isSettled` tells the candidates that need no decision, `isKnown` what opens something elsewhere. */
export function excerptOf(
  text: string,
  source: string,
  isSettled: (candidate: Candidate) => boolean,
  isKnown: (value: string) => boolean,
): Excerpt | null {
  const open: Candidate[] = [];
  const lines = changeInPieces(
    text,
    source,
    (candidate) => (isSettled(candidate) ? "⟦…⟧" : `⟦${open.push(candidate)} ${formOf(candidate)}⟧`),
    isKnown,
  ).filter((line) => /[\p{L}\p{N}]/u.test(line) && line !== "\\n");
  if (open.length === 0) return null;

  const marked = new Map<number, Candidate[]>();
  const rest: Candidate[] = [];
  /** By what lines have in common: the marks of the first. */
  const samples = new Map<string, number[][]>();
  const shown = new Set<number>();
  const headings = new Map<number, string>();
  for (const [index, line] of lines.entries()) {
    const marks = [...line.matchAll(MARK)].map(([, mark]) => Number(mark));
    if (marks.length === 0) continue;
    const first = Math.max(0, index - LINES_BEFORE);
    // Letters put the name in a line of its own, and settings that of their section.
    const around = lines.slice(first, index + 1).join("\n");
    const alike = withoutValues(around);
    // A large table has other words in each row.
    const shape = withoutValues(line).replace(/\p{L}+/gu, "⟧");
    const isFull = marked.size >= MOST_MARKS;
    const known = samples.get(alike) ?? (isFull ? samples.get(shape) : undefined) ?? [];
    const isShown = known.length < SAMPLES && !isFull;
    if (isShown) {
      for (const key of [alike, shape])
        samples.set(key, [...(samples.get(key) ?? []), marks].slice(0, SAMPLES));
      for (const mark of marks) marked.set(mark, []);
      for (let each = first; each <= index; each++) shown.add(each);
      // The heading of a long table stands far above. A name that is masked there holds a value itself.
      const names = marks
        .map((mark) => open[mark - 1]?.name ?? "")
        .filter(
          (name) => !around.includes(name) && lines.slice(0, first).some((line) => line.includes(name)),
        );
      if (names.length > 0) headings.set(index, `(${distinct(names).join(", ")}:)`);
    }
    for (const [place, mark] of marks.entries()) {
      const leaders = isShown ? [mark] : known.flatMap((sample) => sample[place] ?? []);
      const decided = leaders.length > 0 ? leaders.flatMap((leader) => [marked.get(leader) ?? []]) : [rest];
      for (const candidates of decided) candidates.push(...open.slice(mark - 1, mark));
    }
  }
  const excerpt = [...shown].flatMap((index) => [headings.get(index) ?? [], lines[index] ?? ""].flat());
  return { text: excerpt.join("\n"), marked, rest };
}

const withoutValues = (line: string) =>
  line
    .replace(/⟦\d+ (“?)([^⟧]*)⟧/g, (_, hasWords, form) => (hasWords ? `⟦${form}⟧` : "⟦⟧"))
    .replace(/\p{N}+/gu, "0");

/** Letters, digits and signs, without which ones they are. */
function formOf({ value, isInWords }: Candidate): string {
  // Without them, the way to open a safe looks like a recipe.
  if (isInWords) return `“${withoutNumbers(value).replace(/[⟦⟧]/g, "")}”`;
  const form = value
    .replace(/\p{Lu}/gu, "A")
    .replace(/[^\P{L}A]/gu, "a")
    .replace(/\p{N}/gu, "0")
    .replace(/[^Aa0 ._/:@-]/g, "!");
  return form.length > 40 ? `${form.slice(0, 30)}… ${form.length} characters` : form;
}
