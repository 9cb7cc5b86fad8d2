/*
 * Checks what `ownWorkOn` makes of a committed text and a series of later states, each marked with
 * who made it: the commit plus the conversation's own changes, or undefined where these can't be
 * told apart. A table of small cases spells out single rules, with words standing for lines.
 * Random histories then compare the result with one worked out separately from parts that have one
 * writer each.
 */
import { expect, it } from "vitest";
import { seededRandom } from "../../shared/testing/seeded-random.ts";
import { type FileState, ownWorkOn } from "./own-lines.ts";

/**
 * Each word becomes a line with a newline after it, so two spaces in a row give a blank line. An
 * empty string stays empty, without a newline.
 */
const text = (lines: string) => Buffer.from(lines && `${lines.split(" ").join("\n")}\n`);

/** Each state with its maker's mark: "+" for the conversation, "?" where nobody knows. */
const states = (...all: readonly string[]): FileState[] =>
  all.map((one) => {
    const by = one.startsWith("+") ? "own" : one.startsWith("?") ? "unclear" : "others";
    // Only a leading mark is cut off: "+A u b" is the conversation's own state with the lines A, u
    // and b.
    return { by, content: text(one.replace(/^[+?]/, "")) };
  });

// Each row has a title, the committed text, the states from oldest to newest, and the expected
// text. In the first, the own state turns a into A while u came from others and is not committed,
// so "A b" remains.
it.each([
  ["leaves out what others had added before", "a b", ["a u b", "+A u b"], "A b"],
  ["leaves out what they have added later, right below", "a b", ["a b", "+A b", "A u b"], "A b"],
  ["leaves out an old line beside a commit that was parted", "A b", ["a u b", "+A u b", "+A u B"], "A B"],
  [
    "leaves out their function with a name that the turn has changed in it",
    "a b",
    ["a f1 use(f2) b", "+A f1 use(F2) b"],
    "A b",
  ],
  ["knows no line of theirs in whose place its own has come", "a b", ["a u(1) b", "+a v.w b"], undefined],
  ["puts back what they have deleted and changed", "a b c d", ["a B d", "+A B d"], "A b c d"],
  ["has what a later turn has made of its own lines", "a b", ["a u b", "+x u b", "+y u z b"], "y z b"],
  [
    "knows no line that was committed before the turn had gone on with it",
    "x b",
    ["a u b", "+y u b"],
    undefined,
  ],
  [
    "has its change of a line that is in git once more",
    "A b",
    ["a b", "+A b", "+B b", "A b", "+C u b", "C u b v"],
    "C u b",
  ],
  ["deletes what the conversation has deleted", "a b c", ["a b c u", "+a c u"], "a c"],
  ["keeps a line in its place among blank ones", "a  u  x", ["a  U  x", "+a  n  U  x"], "a  n  u  x"],
  ["keeps another place of the same line", "a } b", ["a } f } b", "+a } f } g } b"], "a } g } b"],
  ["knows no line that both have changed", "a b", ["u b", "+v b"], undefined],
  ["knows no line that others have made of the turn's", "a b", ["a b", "+x b", "u b"], undefined],
  [
    "knows no line that is again as the turn had once left it",
    "B b",
    ["a b", "+A b", "+B b", "A u b"],
    undefined,
  ],
  ["knows no line of theirs that it has brought back", "a b", ["a u b", "a b", "+A u b"], undefined],
  ["knows nothing of what may be the user's", "a b", ["a b", "?a u b"], undefined],
  ["has all that was made there since a commit of the whole", "a u", ["a", "?a u", "+A u"], "A u"],
])("%s", (_, committed, all, expected) => {
  expect(ownWorkOn(text(committed), states(...all))?.toString()).toBe(expected && text(expected).toString());
});

/** A text whose parts have one writer each, with a line between them that nobody touches. Each part may be committed at any time. */
function historyOf(random: () => number) {
  const pick = (count: number) => Math.floor(random() * count);
  // Blank lines and braces come often, so that the same line stands in several places.
  const write = (count: number) =>
    Array.from({ length: count }, () => (random() < 0.4 ? ["", "}"][pick(2)] : `line ${pick(40)}`));
  const parts = Array.from({ length: 5 }, () => {
    const lines = write(1 + pick(4));
    return { isOwn: random() < 0.5, lines, committed: lines, below: write(1) };
  });
  const join = (linesOf: (part: (typeof parts)[number]) => typeof part.lines) =>
    Buffer.from(parts.flatMap((part) => [...linesOf(part), ...part.below]).join("\n"));
  const present = () => join(({ lines }) => lines);
  const all: FileState[] = [{ by: "others", content: present() }];
  for (let step = 0; step < 5; step += 1) {
    const part = parts[pick(parts.length)];
    if (!part) continue;
    // `toSpliced` copies: `committed` may be the same array, and a change in place would alter the
    // commit too.
    part.lines = part.lines.toSpliced(pick(part.lines.length + 1), pick(3), ...write(pick(3)));
    all.push({ by: part.isOwn ? "own" : "others", content: present() });
    if (random() < 0.2) part.committed = part.lines;
  }
  // Own parts count as they stand last, the others' as last committed.
  const expected = join(({ isOwn, lines, committed }) => (isOwn ? lines : committed));
  return { committed: join(({ committed }) => committed), all, expected };
}

it("has exactly the conversation's changes on top of the commit, or knows nothing", () => {
  // Fixed seeds, 1 to 300, give the same histories in each run.
  const histories = Array.from({ length: 300 }, (_, seed) => historyOf(seededRandom(seed + 1)));
  const known = histories.flatMap(({ committed, all, expected }) => {
    const made = ownWorkOn(committed, all);
    return made ? { made: made.toString(), expected: expected.toString() } : [];
  });
  expect(known.filter(({ made, expected }) => made !== expected)).toEqual([]);
  // Without this, answering undefined for every history would pass.
  expect(known.length).toBeGreaterThan(270);
});
