/*
 * Builds small Word files from lines of plain text with fractions in them, runs the commands for
 * replacing and commenting on them, and reads the paragraphs back in the same notation. A line
 * goes through `block` into `a.docx`, the changes go into `c.json`, and `read` turns the resulting
 * `b.docx` into lines that can be compared with the first ones. Phrases name a formula in TeX,
 * which `inTex` makes from the short notation. Tracked changes are also rejected, which has to
 * bring the old lines back.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { rejectAll } from "../testing/rejected.ts";
import { commentDocument } from "./comments.ts";

const SPACES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"';
const run = (content: string) => `<w:r>${content}</w:r>`;
/**
 * Splitting a line that begins or ends with a fraction leaves an empty text there, which gets no
 * run. The blanks beside a formula have to be preserved, or the words read back would differ.
 */
const words = (text: string) => (text ? run(`<w:t xml:space="preserve">${text}</w:t>`) : "");
const part = (name: string, digit = "") => `<m:${name}><m:r><m:t>${digit}</m:t></m:r></m:${name}>`;
const fraction = (above?: string, below?: string) =>
  `<m:oMath><m:f>${part("num", above)}${part("den", below)}</m:f></m:oMath>`;
/** As older files have it. */
const field = (above?: string, below?: string) =>
  `${run('<w:fldChar w:fldCharType="begin"/>')}${run(`<w:instrText>eq \\f(${above},${below})</w:instrText>`)}${run('<w:fldChar w:fldCharType="end"/>')}`;

/** With fractions written as 3/5, as 3:5 for fields, and as [3/5] on a line of its own. A "|" parts the cells of a row. */
const paragraph = (line: string) => {
  // Without a match, `alone` is empty and the line is an ordinary one. "[3/5]" leaves "3" and "5"
  // in it.
  const [, ...alone] = /^\[(\d)\/(\d)\]$/.exec(line) ?? [];
  if (alone.length) return `<w:p><m:oMathPara>${fraction(...alone)}</m:oMathPara></w:p>`;
  // The group in the pattern keeps the fractions in the result of the split, at the odd places:
  // "by 1/4 of" becomes "by ", "1/4", " of".
  const content = line
    .split(/(\d[/:]\d)/)
    .map((text, at) => {
      const digits = text.split(/[/:]/);
      return at % 2 === 0 ? words(text) : text.includes("/") ? fraction(...digits) : field(...digits);
    })
    .join("");
  return `<w:p>${content}</w:p>`;
};
const row = (line: string) =>
  `<w:tr>${line
    .split("|")
    .map((cell) => `<w:tc>${paragraph(cell)}</w:tc>`)
    .join("")}</w:tr>`;
/**
 * A line break parts rows only where the line has a "|" too.
 */
const block = (line: string) =>
  line.includes("|") ? `<w:tbl>${line.split("\n").map(row).join("")}</w:tbl>` : paragraph(line);

async function read(file: string): Promise<string[]> {
  const xml = await (await JSZip.loadAsync(readFileSync(file))).file("word/document.xml")?.async("string");
  // The order counts: what is struck out goes first, then formulas and fields are written short
  // while their tags can still be found, and the remaining tags go last. Inserted words stay,
  // since merely the tags around them are removed.
  return (xml?.match(/<w:p[ >].*?<\/w:p>/gs) ?? []).map((one) =>
    one
      .replace(/<w:del .*?<\/w:del>/gs, "")
      .replace(/<m:num>.*?<m:t[^>]*>(\d).*?<m:t[^>]*>(\d)/gs, "$1/$2")
      .replace(/<(\/?)m:oMathPara>/g, (_, isEnd) => (isEnd ? "]" : "["))
      .replace(/eq \\f\((\d),(\d)\)/g, "$1:$2")
      .replace(/<[^>]+>/g, ""),
  );
}

async function desk(lines: readonly string[]) {
  const cwd = scratchFolder();
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "_rels/.rels",
      '<Relationships><Relationship Id="a" Type="officeDocument" Target="word/document.xml"/></Relationships>',
    )
    .file(
      "word/document.xml",
      `<w:document ${SPACES}><w:body>${lines.map(block).join("")}</w:body></w:document>`,
    );
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  return {
    at: (name: string) => path.join(cwd, name),
    // Starts from `a.docx` again and writes over `c.json` and `b.docx`, so a second call doesn't
    // build on the first.
    async change(changes: Record<string, string>, ...options: string[]) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      const args = ["a.docx", "c.json", "b.docx", ...options];
      return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
    },
  };
}

const [HILL, LOAD] = [
  "1. The hill rises by 1/4 of its length.",
  "2. The drag is 3/5 of the load, or 3/5 of 9 N.",
];
/**
 * "3/5" and "3:5" both become "$\frac{3}{5}$", so a phrase names a formula and an older field in
 * the same way.
 */
const inTex = (line: string) => line.replace(/(\d)[/:](\d)/g, "$\\frac{$1}{$2}$");

// The second column is the file, the third what is changed in it, and the fourth what should be
// left. An empty wording takes the phrase out.
test.each<[what: string, lines: string[], changes: Record<string, string>, after: string[]]>([
  ["goes with its question", [HILL, LOAD], { [inTex(LOAD)]: "" }, [HILL]],
  [
    "moves with its question, which has a new number",
    [HILL, LOAD],
    { [inTex(HILL)]: inTex(`1${LOAD.slice(1)}\n2${HILL.slice(1)}`), [inTex(LOAD)]: "" },
    [`1${LOAD.slice(1)}`, `2${HILL.slice(1)}`],
  ],
  [
    "stays, or becomes another one, in new words",
    [HILL, LOAD],
    // As JSON has it when a backslash was forgotten.
    { "by $\frac{1}{4}$ of": "by $\\frac{1}{8}$ of", [inTex("is 3/5 of the load")]: inTex("was 3/5 of it") },
    [HILL.replace("1/4", "1/8"), LOAD.replace("is 3/5 of the load", "was 3/5 of it")],
  ],
  [
    "of an older file is one too",
    ["Half is 1:2 of it.", HILL],
    { [inTex("is 1:2 of it")]: "is enough" },
    ["Half is enough.", HILL],
  ],
  [
    "stands in a row",
    ["Drag|3/5\nLoad|1/4", HILL],
    { [`| Load | ${inTex("1/4")} |`]: "" },
    ["Drag", "3/5", HILL],
  ],
])("a formula that a phrase names as the extracted text shows it %s", async (_, lines, changes, after) => {
  const { at, change } = await desk(lines);
  expect(await change(changes)).toMatchObject({ ok: true });
  expect(await read(at("b.docx"))).toEqual(after);
  // A tracked deletion leaves a paragraph that reads as empty once its struck-out words are gone,
  // hence the filter here and not above.
  expect(await change(changes, "--track", "Li")).toMatchObject({ ok: true });
  expect((await read(at("b.docx"))).filter(Boolean)).toEqual(after);
  await rejectAll(at("b.docx"), at("c.docx"));
  // The cells of a table come back as paragraphs of their own, so "Drag|3/5\nLoad|1/4" is compared
  // as four lines.
  expect((await read(at("c.docx"))).filter(Boolean)).toEqual(lines.flatMap((line) => line.split(/[|\n]/)));
});

test("a formula is named whose words went without it, or that would be plain digits", async () => {
  const { change } = await desk([HILL, LOAD]);
  expect(await change({ "1. The hill rises by": "", "of its length.": "" })).toMatchObject({
    formulasLeftAlone: { formulas: [inTex("1/4")] },
  });
  // Without the slash, "3/5" is "35", which is how the digits of a formula would look as plain
  // text.
  const [hill, load] = [HILL, LOAD].map((line) => line.replaceAll("/", "")) as [string, string];
  const moved = { [hill]: `1${load.slice(1)}\n2${hill.slice(1)}`, [load]: "" };
  const { fieldsLost } = await change(moved);
  expect(fieldsLost.hint).toContain("a formula as the extracted text shows it");
  expect(fieldsLost.words).toEqual(["is [35] of", "or [35] of"]);
  // The file has "is" and not "was". The phrase has to come back in TeX, as it was given, and not
  // with the letter that holds the formula's place.
  const missing = inTex("The drag was 3/5 of the load");
  expect(await change({ [missing]: "" })).toMatchObject({ error: "TEXT_NOT_FOUND", missing: [missing] });
  // The digits that are left belong to a year.
  const alone = await desk(["It was 1935.", "[3/5]"]);
  expect(await alone.change({ 35: "Little" })).not.toHaveProperty("fieldsLost");
});

test("a comment can be on words with a formula", async () => {
  const { at } = await desk([HILL, LOAD]);
  writeFileSync(at("c.json"), JSON.stringify([{ on: inTex("3/5 of the load"), text: "Right?" }]));
  const args = ["a.docx", "c.json", "b.docx", "--author", "Li"];
  await runCommand(commentDocument, { cwd: at("."), args });
  expect(await read(at("b.docx"))).toEqual([HILL, LOAD]);
  const xml = await (await JSZip.loadAsync(readFileSync(at("b.docx"))))
    .file("word/document.xml")
    ?.async("string");
  // The range has to open right before the formula with which the phrase begins, not at the first
  // word behind it.
  expect(xml).toMatch(/<w:commentRangeStart [^>]*><m:oMath>.*of the load<.*<w:commentRangeEnd/);
});

test("another formula on a line of its own stands there as the old one did, and words do not", async () => {
  const { at, change } = await desk([HILL, "[3/5]"]);
  const old = inTex("3/5");
  for (const [fresh, line] of [
    ["4/5", "[4/5]"],
    ["about 4/5", "about 4/5"],
  ] as const) {
    // The brackets in what is read show whether the formula still stands in its `m:oMathPara`.
    await change({ [old]: inTex(fresh) });
    expect(await read(at("b.docx"))).toEqual([HILL, line]);
  }
});
