/*
 * Checks how the `replaceText` command treats pictures, tables, captions and references when lines
 * of a Word file are replaced, struck, moved or tracked. `write` turns a short line notation into
 * a .docx and `read` turns the result back, so a test compares a whole document as one string.
 * `desk` puts a.docx into a scratch folder and returns a function that runs the command and gives
 * back its error or the text it wrote. What the command reports gathers on that same function,
 * where the tests look it up after a call.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "./replace-text.ts";

/** "*a" is a picture, "#a" a table, "{1}" counted by Word, "/" the end of a line within a paragraph, and "§" that of a section. */
const TEXT =
  "Start.|*a|(a) 左|图 1 湖|Fig. 1 Lake|Text.|*b|注:乙。|图 2 河|Fig. 2 River|More.|*c|图 3 海/Fig. 3 Sea|End.";

/**
 * Lands inside an open run and text, so it closes both, puts in the field and opens new ones for
 * the words behind it. In "图1-{2}河", $1 is 图, $2 is "1-" and $3 is 2: the field counts 图 and shows
 * 2.
 */
const COUNTED =
  '$1$2</w:t></w:r><w:fldSimple w:instr="SEQ $1"><w:r><w:t>$3</w:t></w:r></w:fldSimple><w:r><w:t>';

/**
 * Lines go into the XML as they are, so a text must hold no < or &. A "*" takes exactly one
 * character as the name, which is also all that `read` looks for.
 */
async function write(file: string, text: string, rows = ""): Promise<void> {
  // Sizes are in EMU, 360000 to the centimetre, which makes the 5.0 × 2.5 cm that a test below
  // expects.
  const picture = (name: string) =>
    `<w:drawing><a:extent cx="1800000" cy="900000"/><a:blip r:embed="${name}"/></w:drawing>`;
  // The group in the split pattern keeps the marks among the parts, so "图 3 海/Fig. 3 Sea" stays
  // one run with a break in it. Counted numbers are put in last, on tagged text; as the pattern
  // allows no < or > in between, a match can't run across tags.
  const content = (line: string) =>
    line
      .split(/(\*.|\/)/)
      .map((part) => {
        if (part.startsWith("*")) return picture(part.slice(1));
        return part === "/" ? "<w:br/>" : part && `<w:t>${part}</w:t>`;
      })
      .join("")
      .replace(/(\p{L}+)([^\p{L}<>]*)\{(\d)\}/gu, COUNTED);
  const body = text.split("|").map((line) => {
    // Word keeps the end of a section in the properties of its last paragraph, so a figure whose
    // caption is that paragraph can't simply be lifted out.
    const format = line.endsWith("§") ? "<w:pPr><w:sectPr/></w:pPr>" : "";
    const paragraph = `<w:p>${format}<w:r>${content(line.replace(/[#§]/g, ""))}</w:r></w:p>`;
    // Where `rows` is given, it fills every table and the words behind the # are dropped.
    return line.startsWith("#")
      ? `<w:tbl>${rows || `<w:tr><w:tc>${paragraph}</w:tc></w:tr>`}</w:tbl>`
      : paragraph;
  });
  const names =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="a" xmlns:r="r"';
  const made = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "_rels/.rels",
      '<Relationships><Relationship Id="a" Type="officeDocument" Target="word/document.xml"/></Relationships>',
    )
    .file("word/document.xml", `<w:document ${names}><w:body>${body.join("")}</w:body></w:document>`);
  writeFileSync(file, await made.generateAsync({ type: "uint8array" }));
}

/**
 * The order of the steps matters. Tables go first and become one paragraph each, so that
 * paragraphs in their cells don't count as lines; their pictures don't show. Stripping the
 * remaining tags comes last: a counted number then reads as a plain digit, and in a tracked file
 * struck and inserted words both stay in the string.
 */
async function read(file: string): Promise<string> {
  const made = await JSZip.loadAsync(readFileSync(file));
  const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
  return xml
    .replace(/<w:tbl>(.*?)<\/w:tbl>/gs, (_, table: string) => `<w:p>#${table.replace(/<[^>]+>/g, "")}</w:p>`)
    .replace(/<w:pPr>((?!<\/w:pPr>).)*<w:sectPr\/>.*?<\/w:pPr>(.*?)<\/w:p>/gs, "$2§</w:p>")
    .replace(/<a:blip[^>]*embed="(.)"\/>/g, "*$1")
    .replace(/<w:br\/>/g, "/")
    .replace(/<\/w:p>(?=<w:p[ >])/g, "|")
    .replace(/<[^>]+>/g, "");
}

/** `rows` are those of its tables, where they have more than one cell. */
async function desk(text = TEXT, rows = "") {
  const cwd = scratchFolder();
  await write(path.join(cwd, "a.docx"), text, rows);
  // These objects are handed out once with the function, so each call must fill them in place.
  // `toCheck` holds just the last answer, while the others gather over calls: a test that compares
  // `inQuestion` exactly has to do so before a further call adds to it.
  const toCheck: string[] = [];
  const inQuestion: unknown[] = [];
  const takenOut: unknown[] = [];
  const outOfOrder: Record<string, string> = {};
  const changed: Record<string, string> = {};
  const change = async (changes: Record<string, string>, line: string) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    // "a.docx b.docx --track Ann" is cut at its blanks into two files and the options, and c.json
    // goes between the files. No name may hold a blank.
    const [from = "", to = "", ...options] = line.split(" ");
    const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
    const answer = JSON.parse(stdout);
    toCheck.splice(0, toCheck.length, ...(answer.linesToCheck ?? []));
    inQuestion.push(...(answer.inQuestion ?? []));
    takenOut.push(...(answer.figuresTakenOut ?? []));
    Object.assign(outOfOrder, answer.captionsOutOfOrder);
    Object.assign(changed, answer.numbersChanged);
    // On an error the output isn't read, so what an earlier call left under that name can't pass
    // for a result.
    return answer.error ?? (await read(path.join(cwd, to)));
  };
  return Object.assign(change, { cwd, toCheck, inQuestion, takenOut, outOfOrder, changed });
}

/**
 * The lines that have to move as one. SEA has both captions in one paragraph; in a change, its
 * line break and the end of a paragraph are both written \n.
 */
const LAKE = "*a|(a) 左|图 1 湖|Fig. 1 Lake";
const RIVER = "*b|注:乙。|图 2 河|Fig. 2 River";
const SEA = "*c|图 3 海/Fig. 3 Sea";

// A key names the picture and one caption: "[Picture]\n图 1 湖" leaves out "(a) 左" and the English
// caption, yet all four lines must move. The typed numbers stay here, so after the first case 图 2
// stands above 图 1.
test.each([
  [
    "two change places",
    { "[Picture]\n图 1 湖": "[Picture]\n图 2 河", "[Picture]\n图 2 河": "[Picture]\n图 1 湖" },
    ["Start.", RIVER, "Text.", LAKE, "More.", SEA, "End."],
  ],
  [
    "three go on by one place",
    {
      "[Picture]\nFig. 1 Lake": "[Picture]\nFig. 3 Sea",
      "[Picture]\n图 2 河": "[Picture]\n(a) 左\n图 1 湖\nFig. 1 Lake",
      "[Picture]\n图 3 海\nFig. 3 Sea": "[Picture]\n注:乙。\n图 2 河",
    },
    ["Start.", SEA, "Text.", LAKE, "More.", RIVER, "End."],
  ],
  [
    "one takes the place of another, which goes",
    { "[Picture]\n图 1 湖": "[Picture]\n图 3 海", "[Picture]\n图 3 海": "" },
    ["Start.", SEA, "Text.", RIVER, "More.", "End."],
  ],
  [
    "one comes in above another",
    { "[Picture]\n图 1 湖": "[Picture]\n图 3 海\n[Picture]\n图 1 湖", "[Picture]\n图 3 海": "" },
    ["Start.", SEA, LAKE, "Text.", RIVER, "More.", "End."],
  ],
  [
    "one whose captions share a paragraph moves into the text",
    { "[Picture]\n图 3 海": "", "Text.": "[Picture]\n图 3 海\nFig. 3 Sea\nText." },
    ["Start.", LAKE, SEA, "Text.", RIVER, "More.", "End."],
  ],
  [
    "one makes room for another and moves into the text",
    {
      "[Picture]\n图 1 湖": "[Picture]\n图 2 河",
      "[Picture]\n图 2 河": "",
      "End.": "[Picture]\n图 1 湖\nEnd.",
    },
    ["Start.", RIVER, "Text.", "More.", SEA, LAKE, "End."],
  ],
])("figures are whole units, tracked or not: %s", async (_, changes, lines) => {
  const change = await desk();
  expect(await change(changes, "a.docx b.docx")).toBe(lines.join("|"));
  // Writes over b.docx; the empty changes that follow only settle what is tracked in it. Accepting
  // must give what the untracked run gave, and rejecting the text from before, so a move may
  // neither lose nor double a line.
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(lines.join("|"));
  expect(await change({}, "b.docx c.docx --reject Ann")).toBe(TEXT);
});

// The section end must not travel with the figure that stood before it. It stays between the two
// as an otherwise empty paragraph, hence the lone "§" in the expected text.
test.each([
  ["a section ends between them", "*a|图 1 湖§|*b|图 2 河|End.", "*b|图 2 河|§|*a|图 1 湖|End."],
  ["they are tables", "图 1 湖|#a|Text.|图 2 河|#b|End.", "图 2 河|#b|Text.|图 1 湖|#a|End."],
])("figures change places and leave nothing behind where %s", async (_, text, result) => {
  const change = await desk(text);
  const thing = text.includes("#") ? "[Table]" : "[Picture]";
  const [lake, river] = [`${thing}\n图 1 湖`, `${thing}\n图 2 河`];
  const changes = { [lake]: river, [river]: lake };
  expect(await change(changes, "a.docx b.docx")).toBe(result);
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(result);
});

test("typed captions count on, with lines between them and their pictures too", async () => {
  const change = await desk(
    "*a|图 1-1 湖|*b|(a) 左|图 1-2 河|Fig. 1-2 River|*c|注:丙。|图 1-3 海|*d|图 1-4 山|见图1-4。",
  );
  // Both captions of a figure go down together, 1-2 to 1-1, even with a panel label or a note in
  // between. The reference in the text isn't rewritten: 图1-4 is now 图1-3, so "见图1-4。" has to come
  // back as a line to check.
  expect(await change({ "[Picture]\n图 1-1 湖": "" }, "a.docx b.docx")).toBe(
    "*b|(a) 左|图 1-1 河|Fig. 1-1 River|*c|注:丙。|图 1-2 海|*d|图 1-3 山|见图1-4。",
  );
  expect(change.toCheck).toEqual(["见图1-4。"]);
});

test.each([
  ["counted by Word", "*a|图1-{1}湖|Fig. 1-{1} Lake|*b|图1-{2}河|Fig. 1-{2} River|*c|图1-{3}海|见图1-3。"],
  ["typed", "*a|图1-1湖|*b|图1-2河|*c|图1-3海|见图1-3。"],
])("a caption needs no blank behind its number where that is %s", async (_, text) => {
  const change = await desk(text);
  // Derives the expected text from the input. A string pattern replaces only the first 3, which is
  // the caption's, so the reference keeps its own. The braces go because `read` shows a counted
  // number as a digit.
  const result = text
    .replace(/\*b.*(?=\*c)/, "")
    .replace("3", "2")
    .replace(/[{}]/g, "");
  expect(await change({ "[Picture]\n图1-2河": "", "图1-2河": "" }, "a.docx b.docx")).toBe(result);
});

test("words that begin with a small letter or a digit are no part of the number right before them", async () => {
  // 图3-32025年硝氮 is figure 3-3 with words that begin with 2025, as its place after 3-2 shows. It
  // must become 图3-22025年硝氮; read as number 32025 it would break the count.
  const change = await desk(
    "*a|图3-1湖|Fig. 3-1 Lake|*b|图3-2pH变化|*c|图3-32025年硝氮|Fig. 3-3 Nitrate|*d|图3-4α多样性|*e|图3-52026年总磷|见图3-5。",
  );
  expect(await change({ "[Picture]\n图3-1湖": "" }, "a.docx b.docx")).toBe(
    "*b|图3-1pH变化|*c|图3-22025年硝氮|Fig. 3-2 Nitrate|*d|图3-3α多样性|*e|图3-42026年总磷|见图3-5。",
  );
  expect(await change({ "[Picture]\n图3-32025年硝氮": "" }, "a.docx b.docx")).toMatch(
    /\*d\|图3-3α多样性\|\*e\|图3-42026年/,
  );
});

// Later numbers go down by one and aren't counted afresh from 1: a file that begins at 6 still
// does, and 1, 2, 4, 5 without its first figure gives 1, 3, 4. A gap that was there before is kept
// and not reported.
test.each([
  [
    "share a line",
    "*a|图5-1湖|*b|图5-2河    图5-3海|*c|图5-4山|见图5-3、图5-4。",
    "*b|图5-1河    图5-2海|*c|图5-3山|见图5-3、图5-4。",
  ],
  [
    "share a line and are counted by Word",
    "*a|图5-{1}湖|*b|图5-{2}河    图5-{3}海|*c|图5-{4}山|见图5-3、图5-4。",
    "*b|图5-1河    图5-2海|*c|图5-3山|见图5-3、图5-4。",
  ],
  [
    "go on from another file",
    "*a|图5-6湖|*b|图5-7河|*c|图5-8海|见图5-7、图5-8。",
    "*b|图5-6河|*c|图5-7海|见图5-7、图5-8。",
  ],
  [
    "have a gap",
    "*a|图5-1湖|*b|图5-2河|*c|图5-4海|*d|图5-5山|见图5-5。",
    "*b|图5-1河|*c|图5-3海|*d|图5-4山|见图5-5。",
  ],
])("captions count on where some %s", async (_, text, result) => {
  const change = await desk(text);
  const [lake = ""] = /图5-\S\d?\}?湖/.exec(text) ?? [];
  expect(await change({ [`[Picture]\n${lake.replace(/[{}]/g, "")}`]: "" }, "a.docx b.docx")).toBe(result);
  expect(change.outOfOrder).toEqual({});
  expect(change.toCheck).toEqual([text.split("|").at(-1)]);
});

test("two captions with one number are named, whoever has written them", async () => {
  const change = await desk("*a|图5-1湖|*b|图5-2河|*c|图5-3海|End.");
  await change({ "图5-3海": "图5-2海" }, "a.docx b.docx");
  // No figure goes here; the new wording alone makes the repeat. The key is what stands before the
  // last number, and the value lists the numbers in the order of the text.
  expect(change.outOfOrder).toEqual({ "图5-": "1, 2, 2" });
});

test("the answer tells what went and stands there now, and which neighbour a text means", async () => {
  // *x and *b both stand right above the caption, so one [Picture] in the key takes out both. The
  // note below stays and is reported as the line after the gap.
  const change = await desk(
    "*a|图5-1湖|注:甲。|*x|*b|图5-2河|注:乙。|上图为河。|*c|图5-3海|见下图。|*d|图5-4山",
  );
  await change({ "[Picture]\n图5-2河": "" }, "a.docx b.docx");
  expect(change.takenOut).toEqual([
    { gone: ["[Picture]", "[Picture]", "图5-2河"], after: "注:甲。", before: "注:乙。" },
  ]);
  expect(change.toCheck).toEqual(["上图为河。", "见下图。"]);
});

test.each([
  ["counted by Word", "*a|图1-{1}湖|*b|图1-{2}河|*c|图1-{3}海|*d|图1-{4}山|"],
  ["typed", "*a|图1-1湖|*b|图1-2河|*c|图1-3海|*d|图1-4山|"],
])("lines that name a struck figure and others are shown together: %s", async (_, text) => {
  const change = await desk(`${text}河见图1-2。|海见图1-3。|山见图1-4。`);
  await change({ "[Picture]\n图1-2河": "" }, "a.docx b.docx --track Ann");
  expect(change.toCheck).toEqual(["河见图1-2。", "海见图1-3。", "山见图1-4。"]);
  await change({ "海见图1-3。": "海见图1-2。", "山见图1-4。": "山见图1-3。" }, "b.docx b.docx --track Ann");
  const result = await change({ "[Picture]\n图1-1湖": "" }, "b.docx c.docx --track Bo");
  // A 3 struck for a 2 reads as 32, since `read` keeps both. The lines to check show the new
  // wording alone, 图1-2.
  expect(result).toMatch(/河见图1-2。\|海见图1-32。\|山见图1-43。$/);
  expect(change.toCheck).toEqual(["河见图1-2。", "海见图1-2。", "山见图1-3。"]);
});

const [LAKE_HERE, RIVER_HERE] = ["[Picture]\n图 1 湖", "[Picture]\n图 2 河"];

// The second value is an error or the whole resulting text. Captions may swap their words if they
// keep their numbers and are named without [Picture]; with it, the same swap is refused. So is
// bringing in another figure's caption while that figure keeps its picture, or with further words
// behind it.
test.each<[Record<string, string>, string]>([
  [{ [LAKE_HERE]: RIVER_HERE }, "CAPTION_OF_ANOTHER"],
  [{ [LAKE_HERE]: RIVER_HERE, "图 2 河": "" }, "CAPTION_OF_ANOTHER"],
  [{ [LAKE_HERE]: `${RIVER_HERE}\nMore words.`, [RIVER_HERE]: "" }, "CAPTION_OF_ANOTHER"],
  [{ [LAKE_HERE]: "[Picture]\n图 1 河", [RIVER_HERE]: "[Picture]\n图 2 湖" }, "CAPTION_OF_ANOTHER"],
  [{ "图 1 湖": "图 2 河", "图 2 河": "图 1 湖" }, "CAPTION_OF_ANOTHER"],
  [{ "图 1 湖": "图 1 河", "图 2 河": "图 2 湖" }, TEXT.replace("湖", "河").replace("2 河", "2 湖")],
  [{ [LAKE_HERE]: "[Picture]\n图 1 池" }, TEXT.replace("湖", "池")],
  [
    { "[Picture]\n图 3 海\nFig. 3 Sea": "[Picture]\n图 3 洋\nFig. 3 Ocean" },
    TEXT.replace("海/Fig. 3 Sea", "洋/Fig. 3 Ocean"),
  ],
])("no picture gets the caption of another unless that is meant: %j", async (changes, result) => {
  const change = await desk();
  expect(await change(changes, "a.docx b.docx")).toBe(result);
});

// Each text allows a second reading, so the command must refuse: 250 characters part picture and
// caption, a table is as near as the picture, or captions have pictures above and below.
test.each([
  [
    "a long text parts each from its picture",
    `*a|${"Long ".repeat(50)}|图1湖|*b|${"Long ".repeat(50)}|图2河|End.`,
  ],
  ["a table below the caption is meant", "*a|图{1}湖|#b|End."],
  ["it may be the table above, pasted as a picture", "表1值|*t|*a|图1湖|Text.|*b|图2河|End."],
  ["its own has gone, and the table above has one", "表{1}值|*t|图1湖|Text.|*b|图2河|End."],
  ["each stands between two pictures", "*a|图1湖|*b|图2河|*c|注:丙。|图3海|*d"],
])("no picture goes where another may be meant: %s", async (_, text) => {
  const change = await desk(text);
  const thing = text.includes("#") ? "[Table]" : "[Picture]";
  expect(await change({ [`${thing}\n图1湖`]: "" }, "a.docx b.docx")).toBe("FIGURE_NOT_CERTAIN");
});

test("a refusal shows the pictures in question, and each is taken out by its own number", async () => {
  const change = await desk("Start.|*a|图1-1湖|*b|图1-2河|*c|End.");
  expect(await change({ "[Picture]\n图1-1湖": "" }, "a.docx b.docx")).toBe("FIGURE_NOT_CERTAIN");
  // Pictures are numbered from the top of the text. Only the two beside the caption are offered,
  // not the third.
  expect(change.inQuestion).toEqual([
    { name: "[Picture 1]", size: "5.0 × 2.5 cm", after: "Start.", before: "图1-1湖" },
    { name: "[Picture 2]", size: "5.0 × 2.5 cm", after: "图1-1湖", before: "图1-2河" },
  ]);
  const changes = { "[Picture 2]\n图1-1湖": "" };
  const result = "Start.|*a|图1-1河|*c|End.";
  expect(await change(changes, "a.docx b.docx")).toBe(result);
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(result);
  expect(await change({ "[Picture 4]": "" }, "a.docx b.docx")).toBe("FIGURE_NOT_FOUND");
});

// In the last case the bare [Table] that comes in has to be matched with the one struck as [Table
// 1]. That works with a single table in the paper; a later test with two expects a refusal.
test.each([
  ["named with their captions", ["[Table]", "[Picture]"], ["[Table]", "[Picture]"]],
  ["named by their numbers", ["[Table 1]", "[Picture 1]"], ["[Table 1]", "[Picture 1]"]],
  ["named by their numbers where they go out alone", ["[Table 1]", "[Picture 1]"], ["[Table]", "[Picture]"]],
])("the only table and the only picture of a paper move to its end, %s", async (_, out, into) => {
  const text = "Start.|Table 1. Codes|#a|Text.|*p|Figure 1. Lake|[1] Ann.";
  const change = await desk(text);
  const changes = {
    [`Table 1. Codes\n${out[0]}`]: "",
    [`${out[1]}\nFigure 1. Lake`]: "",
    "[1] Ann.": `[1] Ann.\nTable 1. Codes\n${into[0]}\n${into[1]}\nFigure 1. Lake`,
  };
  const result = "Start.|Text.|[1] Ann.|Table 1. Codes|#a|*p|Figure 1. Lake";
  expect(await change(changes, "a.docx b.docx")).toBe(result);
  expect(change.takenOut).toEqual([]);
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(result);
  expect(await change({}, "b.docx c.docx --reject Ann")).toBe(text);
});

test("a table moves together with the note below it", async () => {
  const text = "Start.|Table 1. Codes|#a|Note: in kg.|Text.|Table 2. Rates|#b|End.";
  const change = await desk(text);
  const lines = "Table 1. Codes\n[Table]\nNote: in kg.";
  const changes = { [lines]: "", "End.": `End.\n${lines}` };
  const result = "Start.|Text.|Table 2. Rates|#b|End.|Table 1. Codes|#a|Note: in kg.";
  expect(await change(changes, "a.docx b.docx")).toBe(result);
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(result);
  expect(await change({}, "b.docx c.docx --reject Ann")).toBe(text);
  // Only the note comes in again, so the table goes. Table 2 keeps its typed number in the
  // expected text.
  const noteAlone = { [lines]: "", "Text.": "Text.\nNote: in kg." };
  expect(await change(noteAlone, "a.docx b.docx")).toBe(
    text.replace("Table 1. Codes|#a|Note: in kg.|Text.", "Text.|Note: in kg."),
  );
});

test("a picture whose caption is not certain moves by its number", async () => {
  const change = await desk("Start.|*a|图1-1湖|*b|图1-2河|*c|End.");
  const changes = { "[Picture 2]\n图1-1湖": "", "End.": "[Picture 2]\n图1-1湖\nEnd." };
  expect(await change(changes, "a.docx b.docx")).toBe("Start.|*a|图1-1河|*c|*b|图1-2湖|End.");
});

// The key names only "End.", so the table stays where it is. Even [Table 1], which exists, is
// therefore not to be found: nothing here takes it out of its old place.
test.each([
  ["[Table 1]", "FIGURE_NOT_FOUND"],
  ["[Table 7]", "FIGURE_NOT_FOUND"],
  ["[Table]", "PICTURE_IN_WORDING"],
  ["See [Picture: a lake] here.", "PICTURE_IN_WORDING"],
  ["[No picture]", "PICTURE_IN_WORDING"],
  ["![](lake.png)", "PICTURE_IN_WORDING"],
])("what stands for a table or a picture never comes into the text as words: %s", async (line, error) => {
  const change = await desk("Start.|#a|End.");
  expect(await change({ "End.": `${line}\nEnd.` }, "a.docx b.docx")).toBe(error);
});

test("a table that its number takes out does not vanish where it is to come in without that", async () => {
  const change = await desk("Table 1. Codes|#a|Text.|Table 2. Rates|#b|End.");
  const changes = { "Table 1. Codes": "", "[Table 1]": "", "End.": "End.\nTable 1. Codes\n[Table]" };
  expect(await change(changes, "a.docx b.docx")).toBe("PICTURE_IN_WORDING");
  expect(await change(changes, "a.docx b.docx --track Ann")).toBe("PICTURE_IN_WORDING");
});

test("a text in brackets that says where a table is to be printed gets new words", async () => {
  const change = await desk("Start.|[Tabelle 1]|#a|End.");
  expect(await change({ "[Tabelle 1]": "[Table 1]" }, "a.docx b.docx")).toBe("Start.|[Table 1]|#a|End.");
});

test("one of two captions on a line goes with its own picture, and the other counts on", async () => {
  const change = await desk("*a*b|图3-1湖    图3-2河|*c|图3-3海|见图3-2。");
  expect(await change({ "[Picture]\n图3-1湖": "" }, "a.docx b.docx")).toBe("FIGURE_NOT_CERTAIN");
  expect(change.inQuestion).toHaveLength(3);
  for (const option of ["", " --track Ann"]) {
    const answer = await change({ "[Picture 1]": "", "图3-1湖    ": "" }, `a.docx b.docx${option}`);
    if (!option) expect(answer).toBe("*b|图3-1河|*c|图3-2海|见图3-2。");
    // Neighbouring numbers that shift together are told as one range.
    expect(change.changed).toEqual({ "图 3-1": "taken out", "图 3-2 – 图 3-3": "图 3-1 – 图 3-2" });
  }
});

test("a picture in a table takes its caption along, whether that is named beside it or not", async () => {
  const cells = (...lines: string[]) =>
    `<w:tr>${lines.map((line) => `<w:tc><w:p><w:r>${line}</w:r></w:p></w:tc>`).join("")}</w:tr>`;
  const picture = '<w:drawing><a:blip r:embed="a"/></w:drawing>';
  // Captions have a row of their own, so picture and caption are tied by column. As `read` shows
  // no pictures in tables, the words alone prove the result: 图3-2 河 has become 图3-1 河.
  const rows = cells(picture, picture) + cells("<w:t>图3-1 湖</w:t>", "<w:t>图3-2 河</w:t>");
  const change = await desk("Start.|#x|End.", rows);
  const named: Record<string, string>[] = [{ "[Picture 1]": "" }, { "[Picture 1]": "", "图3-1 湖": "" }];
  for (const changes of named) {
    expect(await change(changes, "a.docx b.docx")).toBe("Start.|#图3-1 河|End.");
    await change(changes, "a.docx b.docx --track Ann");
    expect(await change({}, "b.docx c.docx --accept Ann")).toBe("Start.|#图3-1 河|End.");
  }
});

const NOTED = "图1湖|#a|注:同。|Text.|图2河|#b|注:同。|图3海|#c|注:同。|End.";

test.each([
  ["[Table 2]\n注:同。", "图2河"],
  ["图2河\n[Table 2]\n注:同。", ""],
  ["图2河\n[Table]\n注:同。", ""],
])("a note that all tables have goes with its own alone: %j", async (phrase, caption) => {
  const change = await desk(NOTED);
  // An empty caption adds no key, since the phrase then holds the caption itself. Naming the note
  // right behind its table is what limits it to one of three equal lines.
  const changes = { [phrase]: "", ...(caption && { [caption]: "" }) };
  const result = NOTED.replace("图2河|#b|注:同。|", "");
  expect(await change(changes, "a.docx b.docx")).toBe(result);
  await change(changes, "a.docx b.docx --track Ann");
  expect(await change({}, "b.docx c.docx --accept Ann")).toBe(result);
  expect(await change({}, "b.docx c.docx --reject Ann")).toBe(NOTED);
});

test("nothing goes where it isn't said whether one note is meant or all", async () => {
  const change = await desk(NOTED);
  // As a key of its own beside one struck table, the note could mean that table's or all three. By
  // itself, or when all three tables go, it means them all.
  for (const table of ["图2河\n[Table]", "[Table 2]"])
    expect(await change({ [table]: "", "注:同。": "" }, "a.docx b.docx")).toBe("LINE_NOT_CERTAIN");
  expect(await change({ "注:同。\n[Table 1]": "" }, "a.docx b.docx")).toBe("LINE_NOT_CERTAIN");
  expect(await change({ "注:同。": "" }, "a.docx b.docx")).toBe(NOTED.replaceAll("注:同。|", ""));
  const all = { "图1湖\n[Table]": "", "图2河\n[Table]": "", "图3海\n[Table]": "", "注:同。": "" };
  expect(await change(all, "a.docx b.docx")).toBe("Text.|End.");
});

test("captions count on that an empty line parts from their pictures", async () => {
  const change = await desk("*a||图3-1湖|见图3-1。|*b||图3-2河|见图3-2。|*c|图3-3海|见图3-3。");
  // The empty line goes along with its figure. "见图3-1。" needs no check, as that figure keeps its
  // number.
  const result = "*a||图3-1湖|见图3-1。|见图3-2。|*c|图3-2海|见图3-3。";
  expect(await change({ "[Picture]\n图3-2河": "" }, "a.docx b.docx")).toBe(result);
  expect(change.toCheck).toEqual(["见图3-2。", "见图3-3。"]);
});

test.each([
  [
    "float beside a text",
    "One.*a|图3-1湖|Two.*b|图3-2河|Three.*c|图3-3海|见图3-2。",
    { "图3-": "1, 3 (no 2)" },
  ],
  ["have three parts", "*a|图3.1.1湖|*b|图3.1.2河|*c|图3.1.3海|见图3.1.2。", { "图3.1.": "1, 3 (no 2)" }],
  // Then Word counts them all, and leaves none.
  ["are typed or counted by Word", "*a|图3-1湖|*b|图3-2河|*c|图3-{3}海|见图3-2。", {}],
])("a gap and the lines that name nothing now are shown where captions %s", async (_, text, gaps) => {
  const change = await desk(text);
  const [caption = ""] = /图[\d.-]+河/.exec(text) ?? [];
  const left = await change({ "[Picture 2]": "", [caption]: "" }, "a.docx b.docx");
  expect(change.outOfOrder).toEqual(gaps);
  if (!Object.keys(gaps).length) expect(left).toContain("图3-2海");
  expect(change.toCheck).toEqual([text.split("|").at(-1)]);
});

test("whoever accepts a struck figure is told of the gap and of what still names it", async () => {
  const change = await desk("*a|图3-1湖|*b|图3-2河|*c|图3-3海|见图3-2。");
  const file = path.join(change.cwd, "a.docx");
  const zip = await JSZip.loadAsync(readFileSync(file));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  // Strikes the second figure as a tracked change and leaves the other numbers alone. The
  // lookaheads keep a match within one run. The mark in the paragraph properties strikes the
  // paragraph end too, without which accepting would leave an empty line. "w:t>" ends both the
  // opening and the closing tag, so one replacement renames both.
  const struck = xml.replace(
    /<w:p>(<w:r>(?:(?!<\/w:r>).)*(?:"b"|河)(?:(?!<\/w:r>).)*<\/w:r>)<\/w:p>/g,
    (_, run: string) =>
      `<w:p><w:pPr><w:rPr><w:del w:author="Lu"/></w:rPr></w:pPr><w:del w:author="Lu">${run.replaceAll("w:t>", "w:delText>")}</w:del></w:p>`,
  );
  writeFileSync(file, await zip.file("word/document.xml", struck).generateAsync({ type: "uint8array" }));
  expect(await change({}, "a.docx b.docx --accept Lu")).toBe("*a|图3-1湖|*c|图3-3海|见图3-2。");
  expect(change.outOfOrder).toEqual({ "图3-": "1, 3 (no 2)" });
  expect(change.toCheck).toEqual(["见图3-2。"]);
});

test("a caption that has its new number is not shown for a formula in its words", async () => {
  const change = await desk("*a|图3-1 湖|*b|图3-2 河|*c|图3-3 SiO2-K2O图解|见图3-3。");
  expect(await change({ "[Picture]\n图3-1 湖": "" }, "a.docx b.docx")).toMatch(/图3-2 SiO2-K2O图解/);
  // SiO2-K2O has digits around a hyphen, much like a figure number, but must not put the caption
  // among the lines to check.
  expect(change.toCheck).toEqual(["见图3-3。"]);
});

test("a table that only the phrase names neither stays nor goes unsaid, and its number takes it out", async () => {
  const change = await desk("Start.|The prices:|#a|End.");
  // New words without [Table] don't say whether the table should go, so the command asks. Striking
  // [Table 1] settles that it goes; repeating [Table] in the new words keeps it.
  expect(await change({ "The prices:\n[Table]": "No prices." }, "a.docx b.docx")).toBe(
    "FIGURE_NOT_IN_WORDING",
  );
  expect(change.inQuestion).toEqual([{ name: "[Table 1]", after: "The prices:", before: "End." }]);
  expect(await change({ "[Table 1]": "", "The prices:": "No prices." }, "a.docx b.docx")).toBe(
    "Start.|No prices.|End.",
  );
  expect(await change({ "The prices:\n[Table]": "Our prices:\n[Table]" }, "a.docx b.docx")).toBe(
    "Start.|Our prices:|#a|End.",
  );
});
