/*
 * Checks the reading of answers from outside, as rendered HTML, settled lengths and time spent.
 * `read` takes a text the whole way: the lexer reads its blocks, `repairTables` mends them, and
 * marked's own renderer draws them, asking the lexer for words as it reaches them. What it gives
 * is held against plain marked, or against the pieces of the same text settled while it grows.
 */
import { createRequire } from "node:module";
import { marked, Parser, type Token } from "marked";
import { expect, test } from "vitest";
import { cpuMsOf } from "../../../../shared/testing/cpu-time.ts";
import { AnswerLexer } from "./lexer.ts";
import { partText, splitMarkdown } from "./sections.ts";
import { repairTables } from "./tables.ts";

const require = createRequire(import.meta.url);
const { tests } = require("commonmark-spec") as {
  tests: { markdown: string; section: string; number: number }[];
};
/**
 * The spec writes a tab as an arrow.
 */
const examples = tests.map((example) => ({ ...example, markdown: example.markdown.replaceAll("→", "\t") }));

/** With the parser's own renderer, so that only the reading differs. */
function markupOf(blocks: Token[], lexer: AnswerLexer): string {
  // Marked's parser has no renderer for this token type and would fail on it.
  const formula = ({ raw }: Token) => `<formula>${raw}</formula>`;
  const parser = new Parser({ extensions: { renderers: { formula }, childTokens: {} } });
  const parseInline = parser.parseInline.bind(parser);
  // Blocks come with empty token lists, which are filled here just before drawing. A list that was
  // already read comes back as it is, so nested calls do no harm. It has to be the lexer that read
  // the blocks, since it alone keeps their sources.
  parser.parseInline = (tokens, renderer) => parseInline(lexer.readWords(tokens), renderer);
  return parser.parse(repairTables(blocks, lexer, { isGrowing: false }));
}

function read(text: string): string {
  const lexer = new AnswerLexer(text);
  return markupOf(lexer.readBlocks(text), lexer);
}

/** The examples with tags that we show as text: forbidden or unknown ones, and those that nothing closes. */
const TAGS_AS_TEXT = [
  163, 170, 171, 172, 173, 176, 178, 180, 181, 182, 187, 344, 476, 477, 494, 613, 614, 615, 616, 630, 631,
  642, 643,
];
/** Two underscores and more, which we leave as blanks to write on. */
const BLANKS = [
  382, 389, 390, 399, 402, 403, 406, 408, 424, 425, 426, 452, 453, 454, 455, 456, 457, 458, 459, 462, 465,
  468, 470,
];
/** `5*6*78`, which we leave a product. */
const PRODUCT = 356;

test("the CommonMark examples are read as the parser reads them without our rules", () => {
  const changed = examples.filter(
    ({ markdown }) => read(markdown) !== marked.parse(markdown, { async: false }),
  );
  expect(examples.length).toBeGreaterThan(600);
  // The list is exact in both directions: an example that begins to agree with marked fails the
  // test just as a new difference does.
  expect(changed.map(({ number }) => number)).toEqual(
    [...TAGS_AS_TEXT, ...BLANKS, PRODUCT].sort((a, b) => a - b),
  );
});

// Plain markdown would take `+ 278` for a list item and a lone `=` for the underline of a heading.
// The last case guards the other side: two years with dashes remain a list.
test.each([
  ["346\n+ 278\n-----", "<p>346\n+ 278</p>\n<hr>\n"],
  ["905\n- 467\n-----", "<p>905\n- 467</p>\n<hr>\n"],
  ["Sign.\n\n- - - ✂ - - -\n\nName", "<p>Sign.</p>\n<p>- - - ✂ - - -</p>\n<p>Name</p>\n"],
  ["48 ÷ 6 + 7\n=\n=", "<p>48 ÷ 6 + 7\n=\n=</p>\n"],
  ["- 2024\n- 2025", "<ul>\n<li>2024</li>\n<li>2025</li>\n</ul>\n"],
])("the signs of a written sum and of a line to cut along stay: %j", (text, markup) =>
  expect(read(text)).toBe(markup),
);

test("what is settled of a growing example is read as it is in the whole", () => {
  // A definition further down changes links, which the complete render makes up for.
  for (const { markdown } of examples.filter((example) => !example.markdown.includes("]:"))) {
    let [settled, markup] = [0, ""];
    // The text grows by one character at a time, and markup once settled is never drawn again.
    // With a limit of `Infinity` no part is closed, so all that is settled lies in `settled`.
    for (let end = 1; end <= markdown.length; end += 1) {
      const rest = markdown.slice(settled, end);
      const { length } = partText(rest, new AnswerLexer(rest).readBlocks(rest), Infinity).settled;
      markup += read(rest.slice(0, length));
      settled += length;
    }
    const lines = (text: string) => text.replace(/\n+/g, "");
    expect.soft(lines(markup + read(markdown.slice(settled))), markdown).toBe(lines(read(markdown)));
  }
});

// In `1. a`, a blank line and `2`, nothing is settled: the last line has no line feed yet and may
// become the next item.
test.each([
  ["a paragraph", "one\n\n", "one\n\n"],
  ["nothing before a blank line", "one\ntwo", ""],
  ["not within code", "```\na\n\nb", ""],
  ["after code", "```\na\n\nb\n```\n\nc", "```\na\n\nb\n```\n\n"],
  ["not within a formula", "$$\na\n\nb\n", ""],
  ["after a price class", "It is $$ there.\n\nb", "It is $$ there.\n\n"],
  ["not within a list", "one\n\n- a\n\n- b\n\n  more\n\n", "one\n\n"],
  ["not before what may become its next number", "1. a\n\n2", ""],
  ["after a list", "- a\n\n- b\n\nnext\nline", "- a\n\n- b\n\n"],
  ["after a table", "| a |\n|---|\n| 1 |\n\nnext\n", "| a |\n|---|\n| 1 |\n\n"],
  ["not within an open element", "<details>\n\ntext\n\n", ""],
  ["after a tag that is spoken of", "Use a <div> here.\n\nb", "Use a <div> here.\n\n"],
])("a growing text is settled: %s", (_name, text, settled) => {
  // The limit is above the cost of each text here, so `closed` stays empty and the other two make
  // up the whole.
  const parted = partText(text, new AnswerLexer(text).readBlocks(text), 1000);
  expect(text.slice(0, parted.settled.length)).toBe(settled);
  expect(parted.settled.length + parted.open.length).toBe(text.length);
});

test("a long text is parted without loss", () => {
  const text = Array.from({ length: 40 }, (_, index) => `Part ${index}\n\n- a\n\n- b`).join("\n\n");
  const blocks = new AnswerLexer(text).readBlocks(text);
  expect(splitMarkdown(text, blocks, 100).length).toBeGreaterThan(3);
  expect(splitMarkdown(text, blocks, 100).flat()).toEqual(blocks);
});

test("a part holds fewer formulas than words, since each takes its time to draw", () => {
  // Each paragraph costs 217: 17 characters and two marks at 100. A part therefore closes after 28
  // of them, at 6076, which makes four parts. By length alone, 1700 characters would fit into one.
  const text = "So it is $x^2$.\n\n".repeat(100);
  expect(splitMarkdown(text, new AnswerLexer(text).readBlocks(text), 6000).length).toBeGreaterThan(3);
});

test.each([
  "[a](",
  "[a](/b ",
  "$a ",
  "$$ ",
  "\\( ",
  "\\[\n",
  "<b>",
  "~a ",
  "a | b\n",
  "| `a $b ",
  "**a *b*c ",
  "__a ",
  "a__“",
  "__",
])("%j many times over does not hold up the reading", (piece) => {
  // `repeat` drops the fraction, so each text has close to 20,000 characters, whatever the piece.
  const text = piece.repeat(20_000 / piece.length);
  const alone = cpuMsOf(() => marked.parse(text));
  const ours = cpuMsOf(() => read(text));
  // Marked's own time on the same text sets the scale, and the fixed second keeps very short times
  // from deciding.
  expect(ours).toBeLessThan(3 * alone + 1000);
});
