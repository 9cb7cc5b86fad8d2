/*
 * Checks which lines of a commit findTakenOver reports as coming from the user's change, when the
 * assistant has gone on working in the same file. Every check goes through takenOver, which turns
 * lists of lines into buffers and passes the base as the only known text. The table holds small
 * cases with their expected lines. The last test builds 400 files from slots that belong to one
 * writer each, so the right answer is known from how they were built.
 */
import { expect, it } from "vitest";
import { seededRandom } from "../../../shared/testing/seeded-random.ts";
import { findTakenOver } from "./taken-over.ts";

const textOf = (lines: readonly string[]) => Buffer.from(`${lines.join("\n")}\n`);

/** What the user had made of a text, the assistant of that, and a commit of the file. The lines in the commit that are taken over. */
const takenOver = (base: string[], theirs: string[], file: string[], commit = file) =>
  findTakenOver({ made: textOf(theirs), from: textOf(base) }, textOf(commit), {
    known: [textOf(base)],
    present: textOf(file),
  });

/**
 * The middle and last lines are the same whatever the name and value. With a, c and b in the file
 * and only a and c committed, "}" counts 1 in the base, 2 in theirs, 3 in the file and 2 in the
 * commit: 3 - 2 >= 2 - 1, so theirs is held to be left out.
 */
const fn = (name: string, value: number) => [
  `${name}() {`,
  "  if (none) return 0;",
  `  return ${value};`,
  "}",
];

// The texts are in order the base, the user's and the file after the assistant. A case names a
// commit only where that has just a part of the file.
it.each([
  {
    what: "a sign in a line that the assistant has changed too",
    texts: [["if (n > 50) find(n);"], ["if (n >= 50) find(n);"], ["if (n >= 50) load(n);"]],
    taken: ["if (n >= 50) load(n);"],
  },
  {
    what: "a comma in a sentence",
    texts: [
      ["Come early and bring a pen."],
      ["Come early, and bring a pen."],
      ["Come early, and bring two."],
    ],
    taken: ["Come early, and bring two."],
  },
  {
    what: "a word taken out of a sentence",
    texts: [["We do not open at noon."], ["We do open at noon."], ["We do open at ten."]],
    taken: ["We do open at ten."],
  },
  {
    what: "a value in a line of the assistant's own",
    texts: [["return box / 5000;"], ["return box / 6000;"], ["const KG = 6000;", "return box / KG;"]],
    taken: ["const KG = 6000;"],
  },
  {
    what: "a sign and a value in Chinese",
    texts: [
      ["本店八点开门，欢迎光临。", "请带护照，身份证。"],
      ["本店九点开门，欢迎光临。", "请带护照、身份证。"],
      ["开门时间是九点，欢迎您光临。", "请您带护照、身份证。"],
    ],
    taken: ["开门时间是九点，欢迎您光临。", "请您带护照、身份证。"],
  },
  {
    what: "a line that the assistant has moved",
    texts: [
      ["a", "b", "c"],
      ["a", "const LATE = 7;", "b", "c"],
      ["a", "b()", "c", "const LATE = 7;"],
    ],
    taken: ["const LATE = 7;"],
  },
  {
    what: "one of their lines, where the others were left out",
    texts: [["a"], ["a", "first of all", "then the rest"], ["a()", "first of all", "then the rest"]],
    commit: ["a()", "then the rest"],
    taken: ["then the rest"],
  },
  {
    what: "nothing where both have used a word, and theirs was left out",
    texts: [
      ["Day: 700", "Night: 800"],
      ["Day: 720 from February", "Night: 800"],
      ["Day: 720 from February", "Night: 900 from ten"],
    ],
    commit: ["Day: 700", "Night: 900 from ten"],
    taken: [],
  },
  {
    what: "nothing where both have used a word in Chinese",
    texts: [
      ["本店八点开门。", "电话"],
      ["本店九点开门，我们欢迎您。", "电话"],
      ["本店九点开门，我们欢迎您。", "我们周日休息，电话"],
    ],
    commit: ["本店八点开门。", "我们周日休息，电话"],
    taken: [],
  },
  {
    what: "nothing where the assistant's function has lines like theirs",
    texts: [fn("a", 1), [...fn("a", 1), ...fn("b", 2)], [...fn("a", 1), ...fn("c", 3), ...fn("b", 2)]],
    commit: [...fn("a", 1), ...fn("c", 3)],
    taken: [],
  },
  {
    what: "nothing where the assistant has done what their note asked for",
    texts: [
      ["a", "b"],
      ["a", "// TODO: less from 10 pieces on", "b"],
      ["a", "less = [{ from: 10, by: 5 }]", "b"],
    ],
    taken: [],
  },
])("finds $what", ({ texts: [base = [], theirs = [], file = []], commit, taken }) => {
  // An undefined commit falls back to the file, so content and present are then equal and nothing
  // can count as left out.
  expect(takenOver(base, theirs, file, commit).flatMap(({ now }) => now)).toEqual(taken);
});

it("tells lines of two writers apart that stand side by side", () => {
  const commits = Array.from({ length: 400 }, (_, seed) => {
    const random = seededRandom(seed + 1);
    const pick = (count: number) => Math.floor(random() * count);
    // Three of the five kinds are fixed, so both writers often have like lines. The whole list is
    // built before one is picked, so each call draws three numbers; another order would change all
    // 400 files.
    const line = () =>
      ["", "}", "return 0;", `if (${pick(30)}) return day;`, `const day = ${pick(900)};`][pick(5)] ?? "";
    const slots = Array.from({ length: 12 }, (_, index) => {
      const base = [line()];
      const added = [...base, line(), `line ${index}`, ...(random() < 0.5 ? [line()] : [])];
      return {
        base,
        by: ["user", "assistant", "nobody"][pick(3)] ?? "",
        made: random() < 0.7 ? added : [`new ${index}`],
      };
    });
    // The slots are drawn once before this, so a slot reads the same in each text that includes
    // its maker.
    const by = (...makers: string[]) =>
      slots.flatMap((slot) => (makers.includes(slot.by) ? slot.made : slot.base));
    const texts = [by(), by("user"), by("user", "assistant")] as const;
    const hasTheirs = slots.some((slot) => slot.by === "user");
    // The whole file must yield something exactly when a slot is the user's. A commit of the
    // assistant's slots alone must yield nothing, though the file beside it has both.
    return { whole: takenOver(...texts).length > 0 === hasTheirs, own: takenOver(...texts, by("assistant")) };
  });
  expect(commits.filter(({ whole }) => !whole)).toEqual([]);
  expect(commits.flatMap(({ own }) => own)).toEqual([]);
});
