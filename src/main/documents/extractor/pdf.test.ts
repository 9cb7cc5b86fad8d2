/*
 * Checks how PDF files and lists of placed texts become plain text, tables, formulas, links and
 * comments. Tests go one of three ways: `read` writes a small PDF by hand and reads it back,
 * pdf-lib builds a file with fonts, drawings or annotations, or `placedAt` makes pieces that go to
 * `pageText` or `findTables` without a file. Heights grow upwards in the files, but downwards in
 * the pieces. The files share one folder, so a call of `read` must be awaited before the next one.
 * The layout engine and the recognizer are mocked, so that results rest on what the pages
 * themselves hold.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { degrees, PDFDocument, PDFString, StandardFonts } from "pdf-lib";
import { expect, test, vi } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { pageText } from "./page-text.ts";
import { lookBesideText, readPdf } from "./pdf.ts";
import { findTables } from "./pdf-tables.ts";

// The layout engine yields null here, so no text that the tests expect comes from it.
vi.mock("./layout-engine.ts", () => ({ convertWithLayoutEngine: async () => null }));
/**
 * Calls of `vi.mock` are moved above the imports, so the spy that a factory names is made in
 * `vi.hoisted`, which runs as early. The last test counts its calls.
 */
const { endRecognizer } = vi.hoisted(() => ({ endRecognizer: vi.fn() }));
vi.mock("./recognizer.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Both ways to read a picture fail. The last test needs that: its second page holds a rectangle
  // and no text, and has to be named among the unread ones.
  startRecognizer: async () => ({
    read: () => Promise.reject(new Error("No picture")),
    readTwice: () => Promise.reject(new Error("No picture")),
    end: endRecognizer,
  }),
}));

/**
 * `read` writes a.pdf here and replaces the one before. A test that opens a.pdf again, as the
 * first does, gets the page of its latest `read`.
 */
const folder = folderForFile();

/**
 * What each glyph stands for. L, H and T are lam-alef: plain, with a hamza, and as some writers turn it round; X is its
 * shape. R, r and D hold radicals, which look like letters, and j a rare letter that looks like an everyday one.
 */
const GLYPHS = {
  ...{ a: "ا", l: "ل", s: "س", m: "م", e: "ع", d: "د", L: "لا", H: "لأ", T: "ال", X: "\uFEFC" },
  ...{ R: "\u2f7c\u2f08", r: "\u2edb\u2ec5", D: "客\u2f3e", t: "這個", k: "の", j: "㬵水" },
  ...{ z: "绿", g: "地", n: "人", c: "，" },
};

/**
 * Rows from the top, cells from the left. An empty string keeps a column's place, and an empty row
 * leaves the room of one row.
 */
type Rows = readonly (readonly string[])[];

/** Each cell names its glyphs from left to right. A page in two columns is drawn `byColumn`. The font D consists of drawings. */
async function read(
  rows: Rows,
  {
    columnWidth = 120,
    rowHeight = 20,
    rise = 0,
    byColumn = false,
    headFont = "F",
    glyphs = GLYPHS as Readonly<Record<string, string>>,
    nextPage = undefined as Rows | undefined,
  } = {},
): Promise<string> {
  // UTF-16 with the high byte first, as a ToUnicode map wants it: `a` gives 0061. The codes of the
  // font have one byte, so the next line cuts the first two digits off. The pair for `a` is <61>
  // <0627>, and that for L, which stands for two letters, <4c> <06440627>.
  const hex = (text: string) => Buffer.from(text, "utf16le").swap16().toString("hex");
  const pairs = Object.entries(glyphs).map(([code, text]) => `<${hex(code).slice(2)}> <${hex(text)}>`);
  const draw = (drawnRows: Rows) => {
    const cells = drawnRows.flatMap((cellsOfRow, row) =>
      cellsOfRow.map((cell, column) => {
        // In points from the lower left corner. With the defaults, the second cell of the third
        // row stands at 72 + 120 = 192 and 700 - 40 = 660. Only the first column is lifted by
        // `rise`.
        const place = [72 + columnWidth * column, 700 - rowHeight * row + (column ? 0 : rise)];
        // A cell goes into the PDF string as it is. Brackets in it need a backslash, and a cell
        // can close the string, add operators of its own and open another: `A) Tj 75 0 Td (B`
        // draws B 75 points to the right of where A begins, not of where it ends.
        return { column, drawn: `BT /${row ? "F" : headFont} 12 Tf ${place.join(" ")} Td (${cell}) Tj ET` };
      }),
    );
    // The sort is stable: the first two columns come row by row, then the others row by row. A
    // table that is to be drawn in two goes therefore has its second part from the third column
    // on.
    if (byColumn) cells.sort((one, other) => Number(one.column > 1) - Number(other.column > 1));
    return stream(cells.map(({ drawn }) => drawn).join("\n"));
  };
  const page = (content: number) =>
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents ${content} 0 R /Resources << /Font << /F 5 0 R /D 7 0 R >> >> >>`;
  // The font D has the codes 65 to 90 only, so a head in it must be in capitals. They share one
  // drawing, and each is 1024 / 2048 of the font size wide, which makes 6 points at size 12.
  const letters = Array.from({ length: 26 }, (_, index) => `/${String.fromCharCode(65 + index)}`);
  // The length counts characters, which are as many as the bytes only while the content is ASCII.
  // Other letters have to come in through `glyphs`.
  const stream = (text: string) => `<< /Length ${text.length} >> stream\n${text}\nendstream`;
  // An object's number is its place in this list plus one, and the references are written out: 4
  // is the first page's content, 5 the font F, 6 its map, 7 the font D, 8 its drawing, 9 and 10
  // the second page and its content. A new object belongs at the end, or the numbers have to
  // change with it.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Kids [3 0 R ${nextPage ? "9 0 R" : ""}] /Count ${nextPage ? 2 : 1} >>`,
    page(4),
    draw(rows),
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /ToUnicode 6 0 R >>",
    stream(
      `1 begincodespacerange <00> <ff> endcodespacerange ${pairs.length} beginbfchar ${pairs.join(" ")} endbfchar`,
    ),
    `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 2048 2048] /FontMatrix [${1 / 2048} 0 0 ${1 / 2048} 0 0] /CharProcs << ${letters.map((letter) => `${letter} 8 0 R`).join(" ")} >> /Encoding << /Differences [65 ${letters.join(" ")}] >> /FirstChar 65 /LastChar 90 /Widths [${"1024 ".repeat(26)}] >>`,
    stream("1024 0 d0 0 0 900 1400 re f"),
    ...(nextPage ? [page(10), draw(nextPage)] : []),
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join("");
  // The file has no table of where its objects begin. The library finds them by their numbers, and
  // the catalog by the trailer, so `/Root 1 0 R` must stay in step with the list.
  writeFileSync(path.join(folder, "a.pdf"), `%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`);
  return (await readPdf(path.join(folder, "a.pdf"))).text;
}

// Cells name glyphs as they stand from left to right, while the result is in reading order. In
// `mLsla L` the last glyph is read first: L gives لا, then a, l, s, L and m give السلام. T holds ا
// before ل, and still سلام is expected, with ل first.
test("lam-alef keeps its order, and so do the article and a formula that begins with a figure", async () => {
  expect(
    (await read([["mLsla L"], ["lmHa 12 la"], ["mTs"], ["5=N mLsla"], ["5 = N mLsla"]])).split("\n"),
  ).toEqual(["لا السلام", "ال 12 الأمل", "سلام", "السلام 5=N", "السلام 5 = N"]);
  // The file's title is sought there.
  const { beginning } = await lookBesideText(path.join(folder, "a.pdf"));
  expect(beginning).toContain("لا السلام\nال 12 الأمل");
});

test("a vowel sign whose font has no text for it is no figure, which the codes of other fonts may be", async () => {
  const counted = { ...GLYPHS, "\u0001": "١" };
  expect(await read([["smla1 \u0001 1dse"]], { glyphs: counted })).toBe("عسد ١ المس");
  expect(await read([["smla 1 dse"]])).toBe("عسد 1 المس");
});

/**
 * In Helvetica at size 12 a W is 11.3 points wide. This line is thus about 204 wide, and the
 * justified one, whose last word begins at 150, ends at about 207. Both fill most of a column of
 * 240, while the justified words leave gaps of 18 points, which could pass for those between
 * cells.
 */
const FULL_LINE = "W".repeat(18);
const JUSTIFIED_LINE = ["WWWWW", "WWWWW", "WWWWW"].join(") Tj 75 0 Td (");

test.each([
  ["of few characters", FULL_LINE],
  ["whose words are drawn apart", JUSTIFIED_LINE],
])("a text in two columns is no table, though it has lines %s", async (_, line) => {
  const rows = [
    [FULL_LINE, line],
    [line, FULL_LINE],
    [line, line],
    [FULL_LINE, FULL_LINE],
  ];
  // These rows hold no stroke of their own, so one in the result could only come from a table.
  expect(await read(rows, { columnWidth: 240 })).not.toContain("|");
});

test("a line of Arabic that a browser draws from the left, in many texts, reads from the right", async () => {
  // The library joins texts of one size.
  const inTexts = (...texts: string[]) =>
    texts.map((text, position) => (position ? `) Tj /F ${12 - position / 100} Tf (${text}` : text)).join("");
  // From the left, the page shows NO 5 (L) mLsla 12/3. Read from the right, 12/3 comes first and
  // keeps its inner order, then السلام, then the bracketed لا, whose brackets must still open and
  // close the right way, and last NO 5, which is read from the left within itself.
  const line = ["NO", " ", "5", " ", "\\(", "L", "\\)", " ", "m", "Ls", "la", " ", "12", "/", "3"];
  expect(await read([[inTexts(...line)], [inTexts(".3 12", " ", "m", "Xs")]])).toBe(
    "12/3 السلام (لا) NO 5\nسلام 12 3.",
  );
});

test("marks are read from the right in an Arabic text, also alone on a line, and a telephone number is not", async () => {
  // Groups of two digits are marks of their own, so the one on the right, 78, is read first. The
  // groups of 050 123 4567 make up one number and keep their order. The lines without a letter can
  // take their direction only from the rest of the page.
  const drawn = [["65 80 78 mLsla"], ["65 80 78"], ["050 123 4567 mLsla"], ["050 123 4567"]];
  const phone = "050 123 4567";
  expect((await read(drawn)).split("\n")).toEqual([
    ...["السلام 78 80 65", "78 80 65"],
    ...[`السلام ${phone}`, phone],
  ]);
});

test("a number that may end in a turned telephone number's beginning stays as the page shows it, and is named", async () => {
  // A note stands above the text with an empty line below it, hence the skipped entry. Turned
  // group by group, 800 124 0455 would be 0455 124 800, which begins with a zero as telephone
  // numbers may. The text keeps what the page shows, and the note gives both.
  const [note, , line] = (await read([["800 124 0455 mLsla"]])).split("\n");
  expect(line).toBe("السلام 800 124 0455");
  expect(note).toContain("is meant here: 800 124 0455 or 0455 124 800.");
});

/** In Helvetica. Not all its letters are as wide as these. */
const WIDTHS: Readonly<Record<string, number>> = { " ": 3.336, "-": 3.996, "/": 3.336, "+": 7.008 };
/**
 * In points at size 12. A digit counts 6.672, and a sign that the table lacks 6, which is right
 * for s, c, k, x, y and z. So `06-` is 2 × 6.672 + 3.996 = 17.34 wide. For other letters it is
 * only near.
 */
const widthOf = (text: string): number =>
  Array.from(text).reduce((sum, sign) => sum + (/\d/.test(sign) ? 6.672 : (WIDTHS[sign] ?? 6)), 0);

/** As programs draw a line that is read from the right: its first text at its end. */
function drawnFromTheRight(...texts: readonly string[]): string {
  // The first text moves right by the width of all that follow, and each further one moves left by
  // its own. For `sss`, a blank and `06`, the steps are 16.68, -3.336 and -13.344, which end at 0,
  // the left edge of the cell. Since the steps build on each other, a wrong width shifts the texts
  // after it.
  const steps = texts.map((text, at) => (at ? -widthOf(text) : widthOf(texts.slice(1).join(""))));
  return texts.map((text, at) => `) Tj ${steps[at]} 0 Td (${text}`).join("");
}

// The same number comes in three ways: shown as 5551234-06 because its parts were laid from the
// right, drawn in one piece, and typed in the wrong order so that it looks right. All three must
// read 06-5551234. With 3-2 nothing tells which part is first, so the text keeps the 2-3 that the
// page shows, and a note names both.
test("a telephone number among Arabic words is read in its order, whether a page shows it so or turned", async () => {
  const turned = drawnFromTheRight("sss", " ", "06", "-", "5551234", " ", "sss");
  const right = drawnFromTheRight("sss", " ", "06-5551234", " ", "No. 3-2");
  const typedToLookRight = drawnFromTheRight("sss", " ", "5551234", "-", "06", " ", "sss");
  const unclear = drawnFromTheRight("sss", " ", "3", "-", "2");
  const rows = [[turned], [right], [typedToLookRight], [unclear]];
  const [note, , ...lines] = (await read(rows, { glyphs: { s: "س" } })).split("\n");
  expect(lines).toEqual([
    ...["سسس 06-5551234 سسس", "سسس 06-5551234 No. 3-2", "سسس 06-5551234 سسس", "سسس 2-3"],
  ]);
  expect(note).toContain("is meant here: 2-3 or 3-2.");
});

/**
 * As office programs draw a line: a text object for each run, in the order in which they were written. What a typeface lacks,
 * here all but digits and Arabic letters, follows the rest of its run. `left` tells where each run stands.
 */
function drawnInRuns(row: number, runs: readonly (readonly [text: string, left: number])[]): string {
  // Signs keep their places and only change their order of drawing. The run `k12` at 0 has k at 0,
  // 1 at 6 and 2 at 12.672, but 1 and 2 are drawn first and k after them. What reads the page must
  // go by places, not by order.
  const objects = runs.map(([text, left]) => {
    const signs = Array.from(text, (sign, at) => ({ sign, left: left + widthOf(text.slice(0, at)) }));
    const own = signs.filter(({ sign }) => /[\dcs]/.test(sign));
    const drawn = [...own, ...signs.filter((sign) => !own.includes(sign))];
    // `Tm` sets a place on the page and ignores where `read` put the cell. That is why the row is
    // passed in, and why it only fits the default row height of 20.
    return drawn.map((one) => `1 0 0 1 ${one.left} ${700 - 20 * row} Tm (${one.sign}) Tj`).join(" ");
  });
  // `read` wraps a cell in brackets and one text object. The first entry closes that string and
  // the last opens an empty one, so that the runs between them become text objects of their own.
  return [") Tj", ...objects, "("].join(" ET BT /F 12 Tf ");
}

/**
 * The first run ends at 500, and each further one ends where the run before it begins. A blank and
 * three s are 21.336 wide and begin at 478.664; `k12` after them begins at 459.32.
 */
const fromTheRight = (...runs: readonly string[]) =>
  runs.map((run, at) => [run, 500 - widthOf(runs.slice(0, at + 1).join(""))] as const);
const fromTheLeft = (...runs: readonly string[]) =>
  runs.map((run, at) => [run, 100 + widthOf(runs.slice(0, at).join(""))] as const);

/**
 * Each entry holds the runs and the text that they must give. A number with blanks inside one run,
 * such as 4411 2233 5566, is one number. In the last entry 78, 80 and 65 are runs of their own,
 * laid from the right, so the page shows 65 80 78 and the text begins with 78.
 */
const NUMBERS_IN_RUNS = [
  [fromTheRight(" sss", "k12", " sss ", "kz44 2000-1", "sss "), "سسس k12 سسس kz44 2000-1 سسس"],
  [fromTheRight(" sss", "+966 11 456", "sss "), "سسس +966 11 456 سسس"],
  [fromTheRight(" sss", "4411 2233 5566", " "), "سسس 4411 2233 5566"],
  [fromTheRight(" sss", "78", " ", "80", " ", "65"), "سسس 78 80 65"],
] as const;
/**
 * Laid from the left, so that the Arabic word at the left edge comes first, and the name to its
 * right after it.
 */
const NAMES_IN_RUNS = [
  [fromTheLeft("sss", " k xyz"), "سسس k xyz"],
  [fromTheLeft("sss", " k4 ", "sss"), "سسس k4 سسس"],
] as const;

test("the stop of an Arabic sentence makes no smaller number of the one before it", async () => {
  // The page shows `.5 vg` and the word to its right. The point at the left end is the last sign
  // of a sentence read from the right. It has to move behind the unit, or 5 would become a half.
  expect(await read([[".5 vg sss"]], { glyphs: { s: "س" } })).toBe("سسس 5 vg.");
});

test("words keep their order where a page gives each blank the text of a sign that turns text round", async () => {
  // `sc` fills 72 to 84, the glyph k 84 to 90, and `cc` begins there, so k stands where a blank
  // would. Its text is U+2066, a sign that changes the direction of what follows. If it got into
  // the text, the words could change places; it has to come out as a plain blank.
  const words = "sc) Tj /Span << >> BDC 1 0 0 1 84 700 Tm (k) Tj EMC 1 0 0 1 90 700 Tm (cc";
  expect(await read([[words]], { glyphs: { s: "س", c: "م", k: "\u2066" } })).toBe("مم مس");
});

test.each([
  ["codes and numbers", NUMBERS_IN_RUNS],
  ["names in a line from the left", [...NUMBERS_IN_RUNS, ...NAMES_IN_RUNS]],
])("%s keep their order among Arabic words, also in two typefaces", async (_, lines) => {
  const rows = lines.map(([runs], row) => [drawnInRuns(row, runs)]);
  const text = await read(rows, { glyphs: { s: "س" } });
  expect(text.split("\n")).toEqual(lines.map(([, written]) => written));
});

test("a date stays in its column where an Arabic text nearly touches it", async () => {
  const rows = ["1/1", "2/1", "3/1", "4/1"].map((date, row) => {
    // The name grows by 6 points with each row, but ends at 398, two points before the date. So
    // small a gap could join both into one cell. The number at 200 makes a third column, and the
    // first row serves as the table's head.
    const name = `sss ${"c".repeat(row + 3)}`;
    return [
      drawnInRuns(row, [
        [date, 400],
        [name, 398 - widthOf(name)],
        [`${row}5`, 200],
      ]),
    ];
  });
  expect((await read(rows, { glyphs: { s: "س", c: "م" } })).split("\n").slice(2)).toEqual([
    "| 2/1 | مممم سسس | 15 |",
    "| 3/1 | ممممم سسس | 25 |",
    "| 4/1 | مممممم سسس | 35 |",
  ]);
});

// A case gives the first line's texts from the right, the size as it is drawn, the text expected
// and, where the order stays open, a part of the note. A unit comes after its numbers: in `cm 74 x
// 85 x 160` it stands on the left, so the size is read from the right, as 160 × 85 × 74 cm. With
// `cm` on the right it is read from the left.
test.each<[string, string[], string, string, string?]>([
  [
    "drawn from the right",
    ["sss", "5 "],
    drawnFromTheRight("160", " x ", "85", " x ", "74"),
    "160 × 85 × 74",
  ],
  ["that goes on below", ["sss", "5 "], drawnFromTheRight("160", " x ", "85", "x "), "160 × 85 ×"],
  ["drawn from the left among others", ["sss", "5 "], "160 x 85 x 74", "160 × 85 × 74"],
  ["with its unit on the left", ["5 sss"], "cm 74 x 85 x 160", "160 × 85 × 74 cm"],
  ["with its unit on the right", ["5 sss"], "160 x 85 x 74 cm", "160 × 85 × 74 cm"],
  ["that is the same from either side", ["5 sss"], "60 x 60", "60 × 60"],
  ["of which nothing tells", ["5 sss"], "74 x 85 x 160", "160 × 85 × 74", "their order is not certain"],
  ["with an Arabic unit on the right", ["5 sss"], "160 x 85 x 74 ss", "سس 74 × 85 × 160", "not certain"],
])("on an Arabic page, a size %s is read as it was written, or with a note", async (...given) => {
  const [, words, drawn, text, beginning = "سسس 5"] = given;
  const rows = [[drawnFromTheRight(...words)], [drawn]];
  const lines = (await read(rows, { glyphs: { s: "س", x: "×" } })).split("\n");
  expect(lines.slice(-2)).toEqual(["سسس 5", text]);
  // Without a note, the page's own first line stands here, so the default also shows that no note
  // was put above it.
  expect(lines[0]).toContain(beginning);
});

test.each([
  ["behind an Arabic word", "2 - 0 - 1 :sss", "سسس: 2 - 0 - 1", true],
  ["without blanks", "2-0-1 :sss", "سسس: 2-0-1", true],
  ["with strokes", "2 / 0 / 1 :sss", "سسس: 2 / 0 / 1", true],
  ["alone", "2 - 0 - 1", "2 - 0 - 1", false],
  ["behind a Latin name", "1 - 0 - 2 :\\(NO\\) sss", "سسس (NO): 1 - 0 - 2", false],
  ["that is the same from either side", "1 - 0 - 1 :sss", "سسس: 1 - 0 - 1", false],
  ["in Arabic digits, which every program turns", "c-b-a :sss", "سسس: ١-٠-٢", false],
])(
  "on an Arabic page, a dose %s is read from the left, with a note where it may be turned",
  async (...given) => {
    const [, drawn, text, isNoted] = given;
    // The row `sss` makes the page Arabic also where the dose stands alone. The letters a, b and c
    // are the Arabic digits for 1, 0 and 2, in place of what GLYPHS has for a and c. So `c-b-a`
    // shows 2-0-1 from the left and must read 1-0-2, while the same dose in Latin digits keeps its
    // order and gets a note.
    const page = await read([["sss"], [drawn]], { glyphs: { ...GLYPHS, s: "س", a: "١", b: "٠", c: "٢" } });
    expect([page.split("\n").at(-1), page.includes("not certain which number")]).toEqual([text, isNoted]);
  },
);

// In `msLa -1` the 1 stands outermost on the right, so the line begins with `1-` as its number. In
// `-5 N msLa` the dash stays before the 5 of a quantity. The last line must be turned, since only
// 45-15 = 30 adds up.
test("among Arabic words a quantity keeps its order, a sum is read from the right, and a number with a dash at the beginning is that of its line", async () => {
  expect(await read([["-5 N msLa"], ["msLa -1"], ["5 NO = 3 \\* msLa"], ["30 = 15-45 msLa"]])).toBe(
    "الاسم -5 N\n1- الاسم\nالاسم * 3 = 5 NO\nالاسم 45-15 = 30",
  );
});

test.each([
  [
    "between words",
    "5",
    [
      [19, "x"],
      [9.5, "="],
    ],
    "5 = x",
  ],
  [
    "within a number",
    "16",
    [
      [16.7, "5 N"],
      [13.3, ","],
    ],
    "16,5 N",
  ],
  [
    "around Arabic, named by their sense",
    "\\)",
    [
      [26.7, "\\("],
      [4, "mLs"],
      [34, "L"],
    ],
    "لا (سلام)",
  ],
] as const)("signs that a typeface lacks, %s, stand in their place", async (_, first, further, text) => {
  // Places are given from the cell's left edge, but `Td` counts from the text before. In the first
  // case, x at 19 and the sign at 9.5 become steps of 19 and -9.5: the sign is drawn last and
  // belongs in the middle.
  let last = 0;
  const drawn = further.map(([place, glyphs]) => {
    const step = place - last;
    last = place;
    return `) Tj ${step} 0 Td (${glyphs}`;
  });
  expect(await read([[first + drawn.join("")]])).toBe(text);
});

// D ends in the same radical in three of the cases, and the letters around it decide what it
// becomes: 户 beside 风, 戶 beside 這個, and 戸 beside の.
test.each([
  ["RrD", "老人风见客户"],
  ["tD", "這個客戶"],
  ["kD", "の客戸"],
  ["j", "胶水"],
])("%s is found by the letters that people type", async (glyphs, text) => {
  expect(await read([[glyphs]])).toBe(text);
});

test("a line that is spread over its width keeps its words, and blanks that part words stay", async () => {
  const apart = (...texts: string[]) => texts.join(") Tj 12 0 Td (");
  // Letters begin 12 points apart in the first two rows, yet the first must come out as one
  // sentence, with a blank only before its number, and the second as three single words. In the
  // third row a blank is itself part of a drawn text, and stays.
  const rows = [apart("z", "g", "c", "n", "z", "12"), apart("z", "g", "n"), apart("zg", " c", "ng")];
  expect(await read(rows.map((row) => [row]))).toBe("绿地，人绿 12\n绿 地 人\n绿地 ， 人地");
});

// Only the heads differ. The page shows 1 on the left and 2 on the right each time; below Arabic
// heads the right column comes first, which gives | 2 | 1 |.
test.each([
  ["Arabic from the right", ["ddela", "msLa"], "| الاسم | العدد |", "| 2 | 1 |"],
  ["another script from the left", ["NO", "SUM"], "| NO | SUM |", "| 1 | 2 |"],
])("a table reads in %s", async (_, head, ...lines) => {
  const text = await read([head, ["1", "2"], ["3", "4"]]);
  expect(text.split("\n")).toEqual(expect.arrayContaining(lines));
});

test("an Arabic list is no table, and each of its numbers ends with the stop", async () => {
  const items = ["mLs", "sla", "dela", "msLa"];
  // The stop is drawn to the left of its figure, as in `.1`, which is where it stands in a line
  // read from the right. In the text it has to follow the figure.
  const text = await read(items.map((item, index) => [item, `.${index + 1}`]));
  expect(text).toBe("سلام 1.\nالس 2.\nالعد 3.\nالاسم 4.");
});

test("a heading between the rows of a price list has a row of its own, and parts no table", async () => {
  // OAK stays within the first column. PINE AS COMES is about 95 points wide and reaches over the
  // second, which begins at 60. Each must become a row with its text in the first cell, while the
  // rows around it stay in one table.
  const rows = [
    ["NO", "SUM", "PAY"],
    ["OAK"],
    ["1", "2", "3"],
    ["4", "5", "6"],
    ["PINE AS COMES"],
    ["7", "8", "9"],
  ];
  expect((await read(rows, { columnWidth: 60 })).split("\n")).toEqual([
    "| NO | SUM | PAY |",
    "| --- | --- | --- |",
    "| OAK |  |  |",
    "| 1 | 2 | 3 |",
    "| 4 | 5 | 6 |",
    "| PINE AS COMES |  |  |",
    "| 7 | 8 | 9 |",
  ]);
});

test("rows that stand far apart are one table, with the sum below an empty row", async () => {
  const rows = [
    ["NO", "PAID", "SUM"],
    ["1", "20", "30"],
    ["2", "", "50"],
    ["3", "10", "70"],
    [],
    ["", "30", "150"],
  ];
  // With two empty rows after each, rows stand 60 points apart, more than MAX_ROW_DISTANCE allows
  // at size 12, which is 48. They count as near because others stand as far apart. The sum is 120
  // below the last row, still within MAX_ROW_STEPS: 2.2 × 60 = 132.
  const text = await read(rows.flatMap((row) => [row, [], []]));
  expect(text.split("\n").slice(2)).toEqual([
    "| 1 | 20 | 30 |",
    "| 2 |  | 50 |",
    "| 3 | 10 | 70 |",
    "|  | 30 | 150 |",
  ]);
});

test("sums below a price list have rows of their own, and are no part of its last price", async () => {
  // ONCE stands 20 below its row, as far as a next row would, and goes on the cell with the 3.
  // COSY 12 stands 40 below the 5, so it must open a row of its own, and VAS 2 must open another
  // although it is only 20 below COSY 12.
  const rows = [
    ["NO", "PAY", "SUM"],
    ["OAK", "1", "2"],
    ["FIG", "3", "4"],
    ["", "ONCE"],
    ["ASP", "5", "6"],
    [],
    ["", "COSY 12"],
    ["", "VAS 2"],
  ];
  expect((await read(rows)).split("\n").slice(3)).toEqual([
    "| FIG | 3 ONCE | 4 |",
    "| ASP | 5 | 6 |",
    "|  | COSY 12 |  |",
    "|  | VAS 2 |  |",
  ]);
});

/**
 * A piece as the page's reader would get it: 5 points for each character, size 10, and `y` counted
 * from the top. `Paper` at 60 reaches to 85. With `endsLine` false, the end of a line has to be
 * found from the places alone.
 */
const placedAt = (text: string, left: number, y: number) => {
  const placed = { text, left, right: left + 5 * text.length, y, lastY: y, lineCount: 1, fontSize: 10 };
  return { placed, endsLine: false };
};

const PARAGRAPH = [
  "Unterschiede zwischen Städten.",
  "Zuständigkeiten wechseln häufig",
  "Gesundheitsamt, Sozialamt",
  "Katastrophenschutz. Künftige",
  "Untersuchungen erfassen, wer",
  "erreicht wurde.",
];
const REFERENCES = [
  "1. Meyer A, Diaz B. Wer im",
  "Ernstfall tatsächlich aufsucht.",
  "J Hyg 2011;4:17.",
  "2. Nguyen C, Öztürk D.",
  "Hitzewarnungen verstehen und",
  "befolgen. J Hyg 2014;9:81.",
];

/** Each line but the last is spread over the whole width, as far as its letters allow. */
const justified = (lines: readonly string[], left: number) =>
  lines.flatMap((line, row) => {
    const words = line.split(" ");
    // What 170 points leave beside the letters is shared among the gaps. `Gesundheitsamt,
    // Sozialamt` has 24 characters, 120 points, so its one gap is 50 wide, as much as between the
    // columns of a table. The last line is not spread, and has gaps of 3.
    const room = 170 - 5 * words.join("").length;
    const gap = row < lines.length - 1 ? room / (words.length - 1) : 3;
    let place = left;
    return words.map((word) => {
      const piece = placedAt(word, place, 12 * row);
      place = piece.placed.right + gap;
      return piece;
    });
  });

// The last Chinese line has 34 letters, exactly 170 points, so the short lines above it are seen
// to be spread to the same width. Two columns begin 190 apart, which leaves 20 between them, less
// than some gaps within a line.
test.each([
  ["of a paragraph", [PARAGRAPH]],
  ["of references", [REFERENCES]],
  [
    "of Chinese letters",
    [["绿 地 人 和 客 户 老 见", "这 个 客 户 见 老 人 风", `${"绿地人".repeat(11)}和`]],
  ],
  [
    "in two narrow columns",
    [
      [...PARAGRAPH, ...REFERENCES],
      [...REFERENCES, ...PARAGRAPH],
    ],
  ],
])("justified lines %s are no table, and can be quoted as they stand", (_, columns) => {
  const pieces = columns.flatMap((lines, column) => justified(lines, 190 * column));
  expect(pageText(pieces, undefined).text).toBe(columns.flat().join("\n"));
});

test("a table of words without lines stays one below a justified paragraph of its width", () => {
  const rows = [
    ["Stadt", "Plan", "Wer"],
    ["Köln", "fertig", "Amt"],
    ["Hamburg", "offen", "Verein"],
    ["Leipzig", "in Arbeit", "niemand"],
  ];
  // The third column ends at 170, the right edge of the paragraph, whose last line stands at 60.
  // The table begins only 20 below it, and its rows could be taken for further spread lines.
  const cells = rows.flatMap((row, at) =>
    row.map((cell, column) => placedAt(cell, column < 2 ? 70 * column : 170 - 5 * cell.length, 80 + 14 * at)),
  );
  const { text } = pageText([...justified(PARAGRAPH, 0), ...cells], undefined);
  expect(text.split("\n\n")).toEqual([
    PARAGRAPH.join("\n"),
    [
      "| Stadt | Plan | Wer |",
      "| --- | --- | --- |",
      ...rows.slice(1).map((row) => `| ${row.join(" | ")} |`),
    ].join("\n"),
  ]);
});

// The text stands at 42, just as far below the last row as the rows are from each other, so
// distance does not tell. The first one reaches from 30 to 210 and lies below three cells. The
// second reaches from 30 to 65 and lies below Markers alone, but its letters are larger.
test.each([
  ["that reaches over several columns", "Prices include the way to the school", 10],
  ["in larger letters", "Ms Shen", 12],
])("an indented line below a table %s is no part of its last row", (_, line, fontSize) => {
  const rows = [
    ["No", "Goods", "Size", "Count"],
    ["1", "Paper", "A4", "120"],
    ["2", "Markers", "Thin", "150"],
  ];
  const cells = rows.flatMap((row, at) => row.map((cell, column) => placedAt(cell, 60 * column, 14 * at)));
  const { placed, endsLine } = placedAt(line, 30, 14 * rows.length);
  const { text } = pageText([...cells, { placed: { ...placed, fontSize }, endsLine }], undefined);
  expect(text.split("\n").slice(3)).toEqual(["| 2 | Markers | Thin | 150 |", "", line]);
});

test.each([
  ["as near as the lines of a cell is the last cell's", 14, ["| 3 | Glue for wood | B5 | 5.00 |"]],
  [
    "further below, by the line between rows, is no part of it",
    14.5,
    ["| 3 | Glue | B5 | 5.00 |", "", "for wood"],
  ],
])("rows that are centred beside wrapped cells are a table, and a text %s", (_, distance, end) => {
  const rows = [
    [["No"], ["Goods"], ["Size"], ["Price"]],
    [["Office"]],
    [["Cut to", "order"], ["Cards"], ["A5"], ["7.10"]],
    [["1"], ["Folders with", "strong clips"], ["A4"], ["40.10"]],
    [["2"], ["Covers"], ["12 in", "a box"], ["9.30"]],
    [["3"], ["Glue"], ["B5"], ["5.00"]],
  ];
  let bottom = 0;
  const cells = rows.flatMap((row) => {
    const height = 14 * Math.max(...row.map(({ length }) => length));
    const top = bottom;
    bottom += height + 0.5;
    return row.flatMap((lines, column) =>
      lines.map((line, at) => placedAt(line, 80 * column, top + (height - 14 * lines.length) / 2 + 14 * at)),
    );
  });
  // Counted from the last row, since `bottom` is already 14.5 below it. At 14 the text stands as
  // near as a cell's next line, at 14.5 as near as a next row, and this half point has to decide.
  const below = placedAt("for wood", 90, bottom - 14.5 + distance);
  const { text } = pageText([...cells, below], undefined);
  expect(text.split("\n")).toEqual([
    "| No | Goods | Size | Price |",
    "| --- | --- | --- | --- |",
    "| Office |  |  |  |",
    "| Cut to order | Cards | A5 | 7.10 |",
    "| 1 | Folders with strong clips | A4 | 40.10 |",
    "| 2 | Covers | 12 in a box | 9.30 |",
    ...end,
  ]);
});

/** Rows of words or figures, each centred in its column and 18 points below the one before it. */
const centredRows = (rows: Rows, top = 0, fontSize = 10) =>
  rows.flatMap((row, at) =>
    row.map((cell, column) => {
      // The middle of a column is at 50, 150 or 250, and 2.5 for each character is half a text's
      // width. `Paper` thus reaches from 37.5 to 62.5.
      const { placed, endsLine } = placedAt(cell, 100 * column + 50 - 2.5 * cell.length, top + 18 * at);
      return { placed: { ...placed, fontSize }, endsLine };
    }),
  );

const ORDER = [
  ["Goods", "Count", "Sum"],
  ["Paper", "4", "18.00"],
];
const ORDER_SHOWN = "| Goods | Count | Sum |\n| --- | --- | --- |\n| Paper | 4 | 18.00 |";

test.each([
  ["a remark below its last amount", ["", "", "Thanks"], "\n\nThanks"],
  ["a signature below a word", ["", "J. Miller, head"], "\n\nJ. Miller, head"],
  ["a sum", ["", "", "Total 18.00"], "\n|  |  | Total 18.00 |"],
])("%s is no part of a short order's last row, near as it stands", (_, below, shown) => {
  // The text stands at 33, 15 below the last row, nearer than the 18 between rows. It is what the
  // text says that counts here: words end the table, and `Total 18.00` becomes a row. The filter
  // drops the empty cells, which only hold places.
  const texts = centredRows([below], 33).filter(({ placed }) => placed.text);
  expect(pageText([...centredRows(ORDER), ...texts], undefined).text).toBe(ORDER_SHOWN + shown);
});

test("a title right above the first heading is no part of it, and neither is a second table with its own head", () => {
  const title = centredRows([["Order"]], -14, 13);
  // The second table begins at 66, 48 below the last row of the first. At size 10 that is beyond
  // four font sizes, and it repeats the head, so its rows must not be added to the first.
  const again = centredRows(ORDER, 66);
  const { text } = pageText([...title, ...centredRows(ORDER), ...again], undefined);
  expect(text).toBe(`Order\n\n${ORDER_SHOWN}\n\n${ORDER_SHOWN}`);
});

// In the first case, 7 points part each heading from the next, since `No` ends at 10 and `Item`
// begins at 17. In the second, the same holds but for `Item`, whose column is wide. Only the rows
// below show that these words are five headings and not one line of text.
test.each([
  ["as near to each other as words", [0, 17, 44, 71, 93], ["Pen"]],
  [
    "so but for that of a wide column",
    [0, 17, 200, 227, 249],
    ["Paper for both printers, in white", "or in yellow"],
  ],
])("headings that stand %s name their columns", (_, places, item) => {
  const head = ["No", "Item", "Size", "Qty", "Sum"];
  const rows = [
    ["1", item, "A4", "120", "8"],
    ["2", item, "M", "150", "5"],
  ] as const;
  const cells = [head, ...rows].flatMap((row, at) =>
    row.flatMap((cell, column) => {
      const lines = typeof cell === "string" ? [cell] : cell;
      const top = 30 * at - 6 * (lines.length - 1);
      return lines.map((line, below) => placedAt(line, places[column] ?? 0, top + 12 * below));
    }),
  );
  const { text } = pageText(cells, undefined);
  expect(text).toContain(
    `| ${head.join(" | ")} |\n| --- | --- | --- | --- | --- |\n| 1 | ${item.join(" ")} |`,
  );
});

test("drawn lines decide which texts are one row", async () => {
  // Ends the text, fills a bar 400 wide and half a point high, and opens a new text. The bars at
  // 713, 693, 673 and 653 enclose the rows at 700, 680 and 660, so PINE has a row of its own. SUM
  // at 640 stands below the last bar and is no part of the table.
  const line = (y: number) => `) Tj ET 60 ${y} 400 0.5 re f BT /F 12 Tf 72 700 Td (`;
  const rows = [
    [line(713) + line(693) + line(673) + line(653), "", ""],
    ["OAK", "2", "3"],
    ["PINE"],
    ["", "", "SUM"],
  ];
  const text = await read([["NO", "PAY", "SUM"], ...rows.slice(1), rows[0] ?? []]);
  expect(text).toBe("| NO | PAY | SUM |\n| --- | --- | --- |\n| OAK | 2 | 3 |\n| PINE |  |  |\n\nSUM");
});

test("the first line of a cell is no part of the row above, where the amount stands beside its middle", () => {
  const head = ["Day", "Text", "Sum"];
  const rows = [
    ["02.04.", "Bakery", "Rolls", "20.50"],
    ["03.04.", "Garage", "Tyres", "31.00"],
    ["04.04.", "Market", "Fruit", "47.10"],
  ] as const;
  // A name stands 7 above the date and amount of its row, and 29 below the last text of the row
  // before, so it counts to the nearer one. The texts are passed as those of a picture, with the
  // name ahead of the date.
  const texts = rows.flatMap(([day, name, what, sum], row) => [
    placedAt(name, 100, 40 * row - 7),
    placedAt(day, 0, 40 * row),
    placedAt(sum, 300, 40 * row),
    placedAt(what, 100, 40 * row + 4),
  ]);
  const heads = head.map((text, column) => placedAt(text, [0, 100, 300][column] ?? 0, -40));
  const [table] = findTables(
    [...heads, ...texts].map(({ placed }) => placed),
    true,
  );
  expect(table).toEqual([head, ...rows.map(([day, name, what, sum]) => [day, `${name} ${what}`, sum])]);
});

test("an Arabic price list whose prices are drawn first keeps each price in its row, and the order of its words", () => {
  const rows = [
    ["أرز", "1", "كجم", "32.5"],
    ["سكر", "2", "كجم", "31"],
    ["زيت", "800", "مل", "71.5"],
  ] as const;
  const prices = rows.map(([, , , price], row) => placedAt(price, 50, 12 * row));
  // Name, count and unit follow each other from the right with gaps of 3. For 800, the count fills
  // 282 to 297 and the unit 269 to 279. They have to become one cell in the order name, count,
  // unit, though their price is drawn long before them.
  const names = rows.flatMap(([name, count, unit], row) => [
    placedAt(name, 300, 12 * row),
    placedAt(count, 297 - 5 * count.length, 12 * row),
    placedAt(unit, 294 - 5 * (count.length + unit.length), 12 * row),
  ]);
  const { text } = pageText([...prices, ...names], undefined);
  for (const [name, count, unit, price] of rows)
    expect(text).toContain(`| ${name} ${count} ${unit} | ${price} |`);
});

test("cells that are drawn after all others stand in their rows, below the title", () => {
  const rows = [
    ["27/12", "راتب", "7.40"],
    ["28/12", "قسط زيد 1-أ", "3.21"],
    ["29/12", "إيداع 0549", "5.85"],
  ];
  const head = ["التاريخ", "البيان", "المبلغ"];
  const cells = [head, ...rows].flatMap((row, index) =>
    row.map((text, column) => placedAt(text, 400 - 150 * column, 15 + 15 * index)),
  );
  // True for cells in which a digit follows a letter, such as the one with 0549. These are drawn
  // last, after a title that stands above the whole table, so the order of drawing fits neither
  // the rows nor the title's place.
  const isLater = ({ placed: { text } }: (typeof cells)[number]) => /\p{L}.*\d/u.test(text);
  const title = placedAt("كشف 2027", 300, 0);
  const drawn = [...cells.filter((cell) => !isLater(cell)), title, ...cells.filter(isLater)];
  expect(pageText(drawn, undefined).text.split("\n")).toEqual([
    ...["كشف 2027", "", "| التاريخ | البيان | المبلغ |", "| --- | --- | --- |"],
    ...rows.map((row) => `| ${row.join(" | ")} |`),
  ]);
});

test.each([
  ["top", 0, 14],
  ["middle", 1 / 2, 14],
  ["bottom", 1, 14],
  ["bottom, as near to each other as their lines", 1, 12],
])("wrapped texts that are drawn after all other cells stand in their rows, set to the %s", (...given) => {
  const [, share, step] = given;
  const rows = [
    ["1", "Mill Lane", "4.20", ["The driver passed the", "stop in the rain."]],
    ["2", "Oak Road", "7.10", []],
    ["3", "Pine Street", "3.50", ["Late by twenty minutes", "on three days of the", "same week."]],
    ["4", "Elm Close", "9.90", ["The heating was off", "for the whole trip."]],
    ["5", "High Street", "1.80", ["Wants the fare back,", "since it was late."]],
    ["6", "Quay", "2.60", []],
    ["7", "Station", "3.30", ["Left a bag on the seat", "behind the driver."]],
    ["8", "Town Hall", "5.10", ["Asks for a bus on", "Sunday mornings."]],
  ] as const;
  const head = ["No.", "Stop", "Fare", "What happened"];
  const cellAt = (text: string, column: number, y: number) =>
    placedAt(text, [0, 30, 110, 150][column] ?? 0, y);
  const plain = head.map((text, column) => cellAt(text, column, 0));
  const wrapped: typeof plain = [];
  let top = step;
  for (const [number, stop, fare, lines] of rows) {
    const height = 12 * Math.max(0, lines.length - 1);
    // `share` says how far down beside the wrapped text the short cells stand. Three lines are 24
    // high, so the cells stand at the first line for 0, 12 lower for 1 / 2 and 24 lower for 1. In
    // the last case rows are 12 apart like the lines of a cell, so a gap alone does not tell where
    // a row ends.
    plain.push(...[number, stop, fare].map((text, column) => cellAt(text, column, top + share * height)));
    wrapped.push(...lines.map((text, at) => cellAt(text, 3, top + 12 * at)));
    top += height + step;
  }
  const [first, , ...body] = pageText([...plain, ...wrapped], undefined).text.split("\n");
  const shown = rows.map(([number, stop, fare, lines]) => [number, stop, fare, lines.join(" ")]);
  expect([first, ...body]).toEqual([head, ...shown].map((cells) => `| ${cells.join(" | ")} |`));
});

// Places and drawing order disagree on purpose. In the first case Page 2 is drawn first but stands
// lowest, and must come last. The chart's numbers are drawn from the bottom up, and have to stay
// in that order, not be sorted from the top.
test.each([
  [
    "a single column is read from the top, though its wrapped texts are drawn last",
    [
      ...[placedAt("Page 2", 300, 200), placedAt("What", 0, 0), placedAt("Walking stick", 0, 45)],
      ...[placedAt("Glasses, found", 0, 15), placedAt("below a seat", 0, 30)],
      ...[placedAt("Umbrella, left on", 0, 60), placedAt("the upper deck", 0, 75)],
    ],
    "What|Glasses, found|below a seat|Walking stick|Umbrella, left on|the upper deck|Page 2",
  ],
  [
    "two columns of text stay as they are drawn, also where their lines are at different heights",
    [0, 100].flatMap((left) =>
      ["One thing", "leads to", "another."].map((line, at) => placedAt(line, left, 15 * at + left / 14)),
    ),
    "One thing|leads to|another.|One thing|leads to|another.",
  ],
  [
    "the numbers beside a chart keep their order",
    ["0", "10", "20", "30"].map((number, at) => placedAt(number, 0, 100 - 20 * at)),
    "0|10|20|30",
  ],
])("%s", (_, pieces, lines) => {
  // Line breaks are turned into strokes to keep the expected text short. A table would bring in
  // further strokes and so fail the comparison.
  expect(pageText(pieces, undefined).text.split("\n").join("|")).toBe(lines);
});

test("two lists beside each other stay apart below a line that reaches over both", () => {
  const list = (shelf: string, left: number) =>
    ["Kites", "Rivers", "Bridges", "Old songs"].flatMap((title, row) => [
      placedAt(title, left, 20 + 15 * row),
      placedAt(`${shelf}${row}`, left + 80, 20 + 15 * row),
      placedAt("Hall", left + 110, 20 + 15 * row),
    ]);
  // The two headings stand over both lists. The left list ends at 130 and the right one begins at
  // 180, on the same heights, so the row of B1 must hold nothing from the left one.
  const heading = [placedAt("December", 0, 0), placedAt("New books", 200, 0)];
  const { text } = pageText([...heading, ...list("A", 0), ...list("B", 180)], undefined);
  expect(text).toContain("\n| Rivers | B1 | Hall |\n");
});

test("a first row with nothing but its last figure is no justified line below the headings", () => {
  const rows = [
    ["Item", "Mon", "Tue", "Wed", "Thu", "Fri"],
    ["Pens", "", "", "", "", "264"],
    ["Paper", "145", "", "158", "", ""],
    ["Glue", "", "106", "174", "", "187"],
  ];
  const cells = rows.flatMap((row, at) =>
    row.flatMap((text, column) => (text ? placedAt(text, column && 60 + 40 * column, 14 * at) : [])),
  );
  const [head, , ...body] = pageText(cells, undefined).text.split("\n");
  expect([head, ...body]).toEqual(rows.map((row) => `| ${row.join(" | ")} |`));
});

test("the second column of a worksheet is no part of the rows in the first", () => {
  const questions = ["Give a proof", "Name the law", "Draw a graph", "Find the sum"];
  // Numbers, questions and, in every second row, a formula 110 to the right, which could look like
  // three columns. The right half repeats the same heights from 300 on. The result must keep both
  // halves apart and have plain lines.
  const column = (from: number, left: number) =>
    questions.flatMap((question, row) => [
      placedAt(`${from + row}.`, left, 15 * row),
      placedAt(question, left + 20, 15 * row),
      ...(row % 2 ? [placedAt("v = 2a", left + 110, 15 * row)] : []),
    ]);
  const { text } = pageText([...column(1, 40), ...column(5, 300)], undefined);
  expect(text.split("\n").slice(0, 2)).toEqual(["1. Give a proof", "2. Name the law v = 2a"]);
});

test("a line below an Arabic table is no part of it", async () => {
  // The last text stands 40 below the row before it, under the right column. In an Arabic table
  // that is the first column, where a text below is no further line of a cell.
  const text = await read([["ddela", "msLa"], ["1", "2"], ["3", "4"], [], ["", "sla"]]);
  expect(text).toMatch(/\n\| 4 \| 3 \|\n\nالس$/);
});

// Two digits are 13.3 points wide, so a column width of 14 leaves 0.7 between figures. A `rise` of
// 5.5 lifts the first column by nearly half a font size, and its figures must still stay in their
// row.
test.each([
  ["that nearly touch", { columnWidth: 14 }],
  ["that nearly touch, where the rows are high", { columnWidth: 14, rowHeight: 60 }],
  ["whose first is in a typeface that stands higher", { rise: 5.5 }],
])("figures keep their rows and columns in a table with columns %s", async (_, look) => {
  const rows = [1, 2, 3].map((row) => [1, 2, 3].map((column) => `${row}${column}`));
  const text = await read(rows, look);
  const [head, ...body] = rows.map((row) => `| ${row.join(" | ")} |`);
  expect(text.split("\n")).toEqual([head, "| --- | --- | --- |", ...body]);
});

test("a head whose letters move together stands above its own column", async () => {
  const rows = [
    ["NO", "SU) Tj 15.9 0 Td (M"],
    ["1", "12"],
    ["2", "13"],
    ["3", "14"],
  ];
  expect(await read(rows, { columnWidth: 18.8 })).toContain("| NO | SUM |\n");
});

test("a head that is centred over short cells stands above them", async () => {
  // Moves a heading 50 to the right of where its column's cells begin. SUM stands at 252, while
  // the figures below it begin at 202 and end before it, so the two do not overlap. With the first
  // heading empty, two headings face three columns, and the names of the rows must be the one left
  // without.
  const centred = (word: string) => `) Tj 50 0 Td (${word}) Tj -50 0 Td (`;
  const rows = [
    ["INK", "2", "30"],
    ["PENS", "1", "2"],
  ];
  const below = " | SUM | COIN |\n| --- | --- | --- |\n| INK | 2 | 30 |";
  // The names of the rows often have no head.
  for (const [first, shown] of [
    [centred("NAME"), "| NAME"],
    ["", "| "],
  ] as const) {
    const head = [first, centred("SUM"), centred("COIN")];
    expect(await read([head, ...rows], { columnWidth: 130 })).toContain(shown + below);
  }
});

test("the words of a head that are drawn one by one stand above their columns", async () => {
  // SUM is 26.7 wide and N begins at 29.7, a gap of 3. From the end of N to the next column it is
  // 3.8. So little has to part a blank between words from the edge of a column.
  const head = ["NO) Tj 20 0 Td (M", "SUM) Tj 29.7 0 Td (N", "ON"];
  const figures = [1, 2, 3].map((row) => [`${row}${row}1`, `${row}${row}2`, `${row}3`]);
  expect(await read([head, ...figures], { columnWidth: 42.2 })).toContain("| NO M | SUM N | ON |\n");
});

test("a table within one column of a page has nothing of the text in the other", async () => {
  const line = "how who buy ".repeat(3).trim();
  // The line is about 217 points wide and reaches over the second column, which is therefore left
  // empty. The table begins in the third, at the same heights as the lines of text, and further
  // text follows below it.
  const rows = ["4.5", "5.1", "6.2", "7.3"].map((figure, row) => [line, "", `${row}`, figure, "20"]);
  const text = await read([...rows, ...Array.from({ length: 6 }, () => [line, "", line])], {
    columnWidth: 115,
    byColumn: true,
  });
  expect(text.split("\n").filter((shown) => shown.startsWith("|"))).toEqual([
    "| 0 | 4.5 | 20 |",
    "| --- | --- | --- |",
    "| 1 | 5.1 | 20 |",
    "| 2 | 6.2 | 20 |",
    "| 3 | 7.3 | 20 |",
  ]);
});

// Rope and m stand at 101, the 1 at 108 and the 2 at 93, so neither number is on the line. The bar
// at 105 reaches from 70 to 79, a little wider than the numbers.
test.each([
  ["a line between them makes them a fraction", true, /^Rope \$\\frac\{1\}\{2\}\$ m$/],
  [
    "without one, the page has a note",
    false,
    /^\[On this page, texts stand above each other .*\]\n\nRope 1\n2 m$/,
  ],
])("numbers above each other within a line: %s", async (_, hasLine, text) => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  for (const [words, x, y] of [
    ["Rope", 40, 101],
    ["1", 71, 108],
    ["2", 71, 93],
    ["m", 82, 101],
  ] as const)
    page.drawText(words, { x, y, size: 12 });
  if (hasLine) page.drawLine({ start: { x: 70, y: 105 }, end: { x: 79, y: 105 }, thickness: 0.5 });
  writeFileSync(path.join(folder, "rope.pdf"), await pdf.save());
  expect((await readPdf(path.join(folder, "rope.pdf"))).text).toMatch(text);
});

type Drawn = readonly [text: string, x: number, y: number, size?: number];
/**
 * A stroke from one point to another. `top` and `bottom` are the heights of its two ends, and are
 * equal for a level one.
 */
type Line = readonly [left: number, top: number, right: number, bottom: number];

/** A square root of a fraction, as word processors draw it, with its line in the height `y`. */
const rootOfFraction = (above: string, below: string, y: number) => ({
  texts: [
    ["t =", 40, y + 9],
    ["√", 61, y, 36],
    [above, 84, y + 16],
    [below, 84, y + 1],
    ["m", 96, y + 9],
  ] as const satisfies readonly Drawn[],
  lines: [
    [80.7, y + 29, 94, y + 29],
    [82.5, y + 12.5, 93, y + 12.5],
  ] as const satisfies readonly Line[],
});
/**
 * The lower root stands 44 below the upper. The upper denominator, at 701, is 15 below its own
 * numerator and 16 above the bar of the lower root at 685. Distance hardly tells which root it
 * belongs to.
 */
const [upper, lower] = [rootOfFraction("2", "9", 700), rootOfFraction("h", "g", 656)];

// In the second case the small 3 begins 2 points behind the 5 and ends where the sign begins, so
// it is the root's index. The small 2 begins right at the end of the a, and is its power, although
// a sign follows it too. Where two small signs stand before a root, a marker is expected instead
// of a guess.
test.each<[what: string, texts: readonly Drawn[], lines: readonly Line[], read: string]>([
  [
    "an index is no power of what stands before the root",
    [
      ["5", 40, 700],
      ["3", 47, 706, 7],
      ["√", 47, 698, 15],
      ["8", 56, 699],
      ["m", 66, 700],
    ],
    [[55.2, 710, 63, 710]],
    "5$\\sqrt[3]{8}$ m",
  ],
  [
    "an index may stand before its sign, where it is nearer to it than a power would be",
    [
      ["5", 40, 700],
      ["3", 48.7, 706, 7],
      ["√", 52.6, 700],
      ["8", 60, 700],
      ["a", 80, 700],
      ["2", 86.7, 706, 7],
      ["√", 90.6, 700],
      ["3", 98, 700],
    ],
    [
      [59.2, 710, 67, 710],
      [97.2, 710, 105, 710],
    ],
    "5 $\\sqrt[3]{8}$ a²$\\sqrt{3}$",
  ],
  [
    "roots below each other keep their own fractions",
    [...upper.texts, ...lower.texts],
    [...upper.lines, ...lower.lines],
    "t = $\\sqrt{\\frac{2}{9}}$ m\nt = $\\sqrt{\\frac{h}{g}}$ m",
  ],
  [
    "what cannot be told of a root is marked",
    [
      ["x", 36, 700],
      ["ν", 43, 706, 7],
      ["1", 48, 706, 7],
      ["√", 47, 698, 15],
      ["8", 56, 699],
    ],
    [[55.2, 710, 63, 710]],
    "√[a root whose index and inside cannot be told from this text: look at the page]",
  ],
  [
    "a fraction alone in a cell of a table is one",
    [
      ["Group", 40, 715],
      ["A", 104, 715],
      ["Done", 40, 700],
      ["1", 104, 700],
      ["2", 104, 684],
    ],
    [
      ...[727, 711, 680].map((y) => [36, y, 164, y] as const),
      ...[36, 100, 164].map((x) => [x, 680, x, 727] as const),
      [103, 696.5, 112, 696.5],
    ],
    "Done $\\frac{1}{2}$",
  ],
  [
    "a typed sign, a tick and an underlined amount stay",
    [
      ["√", 40, 715],
      ["12", 47, 715],
      ["300", 40, 700],
      ["600", 40, 684],
    ],
    [[40, 698.5, 60, 698.5]],
    "√12\n300\n600",
  ],
])("roots and fractions: %s", async (_, texts, lines, expected) => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  // The encoding that pdf-lib uses for Helvetica has neither √ nor ν, and drawing them with it
  // would throw. They come from Symbol.
  const [letters, signs] = [StandardFonts.Helvetica, StandardFonts.Symbol].map((name) =>
    pdf.embedStandardFont(name),
  );
  for (const [text, x, y, size = 12] of texts)
    page.drawText(text, { x, y, size, font: /[√ν]/.test(text) ? signs : letters });
  for (const [left, top, right, bottom] of lines)
    page.drawLine({ start: { x: left, y: top }, end: { x: right, y: bottom }, thickness: 0.5 });
  writeFileSync(path.join(folder, "roots.pdf"), await pdf.save());
  expect((await readPdf(path.join(folder, "roots.pdf"))).text).toContain(expected);
});

test.each([
  ["figures", ["12^3^", "CO_2_", "10^-3^", "13 N"], "12³ CO₂ 10⁻³ 13 N"],
  ["letters", ["A_k_=2^k^+1", "2^x+1^", "E^B^", "N_B_"], "Aₖ=2ᵏ+1 2ˣ⁺¹ E<sup>B</sup> N<sub>B</sub>"],
  [
    "signs of Chinese papers",
    ["10^f2^", "SO_4_^2f^", "OH^f^"],
    "10<sup>－2</sup> SO₄<sup>2－</sup> OH<sup>－</sup>",
  ],
  ["what stands before its letter", ["^14^C"], "¹⁴C"],
  ["words, which say the same in line", ["1^st^", "OAK^TM^", "O~AK~", "OAK^*^"], "1st OAKTM OAK OAK*"],
  ["the words beside a large first letter", ["#W#^hen it^"], "When it"],
])("small texts that stand higher or lower than their line: %s", async (_, row, expected) => {
  // Font size and rise of the text between two equal marks. `CO_2_` draws a 2 at size 7, two
  // points below the line. A size of 9 with no rise is a text that is merely smaller, which must
  // not become an index.
  const looks = { "^": [7, 5], _: [7, -2], "~": [9, 0], "#": [30, 0] } as const;
  const drawn = row.map((cell) =>
    cell.replace(/([_^~#])(.+?)\1/g, (_, mark: keyof typeof looks, text: string) => {
      const [size, rise] = looks[mark];
      // The rise lasts until it is set again, even into the next cell, so it is put back to 0
      // along with the size.
      return `) Tj /F ${size} Tf ${rise} Ts (${text}) Tj /F 12 Tf 0 Ts (`;
    }),
  );
  expect(await read([drawn], { columnWidth: 60, glyphs: { f: "－" } })).toBe(expected);
});

// Two cells to a row may be a list, whose lines read well without a table. A clause number with
// words behind it is one; a year or a name with a figure behind it is not. In the last case each
// row has one empty cell, and the filled ones just reach MIN_FILLED_CELLS, which is 6.
test.each([
  [
    "clauses",
    false,
    [
      ["1.", "OAK"],
      ["1.1", "WHO BUYS OAK PAYS IT"],
      ["\\(B\\)", "PINE"],
      ["12.", "BOOK"],
    ],
  ],
  [
    "years and figures",
    true,
    [
      ["2021", "450"],
      ["2022", "512"],
      ["2023", "498"],
    ],
  ],
  [
    "goods and their prices",
    true,
    [
      ["OAK 2", "4.50"],
      ["PINE", "3.20"],
      ["BOOK", "1.10"],
    ],
  ],
  [
    "what stands in one of two columns",
    true,
    [
      ["ART 1", "OK", ""],
      ["ART 2", "", "OK"],
      ["ART 3", "OK", ""],
    ],
  ],
] as const)("a table of %s: %s", async (_, isTable, rows) => {
  expect((await read(rows, { columnWidth: 60 })).includes("|")).toBe(isTable);
});

test("a list that is drawn column by column is a table, since its text parts the hours from what happens", async () => {
  // The empty second column pushes OAK into the third, from which `byColumn` draws later. All
  // hours thus come before the words. Drawn row by row, the same page would read as a list.
  const rows = ["10:00", "10:30", "11:15"].map((hour) => [hour, "", "OAK"]);
  expect(await read(rows, { columnWidth: 60, byColumn: true })).toContain("| 10:30 | OAK |");
});

test("words are no cells where a justified line is drawn in one go", async () => {
  // In a `TJ` list, -900 moves 0.9 of the font size to the right, 10.8 points. With the blank
  // between two such steps, words stand about 25 points apart, which must not make them cells.
  const rows = ["OAK", "SUM", "PEN", "INK"].map((word) => [
    `) Tj [(${word}) -900 ( ) -900 (${word}) -900 ( ) -900 (${word})] TJ (`,
  ]);
  expect(await read(rows)).toBe("OAK OAK OAK\nSUM SUM SUM\nPEN PEN PEN\nINK INK INK");
});

test("figures keep their columns where each row is drawn in one go", async () => {
  // A jump of 4000 is 48 points and one of 9000 is 108, so 4.50 begins about 77 or 136 behind the
  // row's start. These are two columns, and the row of PEN has to show that the first of them is
  // empty.
  const rowOf = (name: string, jump: number) => [`) Tj [(${name} ) ${-jump} (4.50)] TJ (`];
  const rows = [rowOf("OAK", 4000), rowOf("PEN", 9000), rowOf("BOX", 4000), rowOf("INK", 9000)];
  expect(await read(rows)).toContain("| PEN |  | 4.50 |");
});

test("a table's head keeps its words in a font whose letters are drawings, and stand one by one", async () => {
  // The steps of 6 are the width of the letters in D, so these touch. The words have to be put
  // together from single letters, while the rows below are in the other font.
  const head = ["NO", "NAME", "SUM"].map((word) => [...word].join(") Tj 6 0 Td ("));
  const rows = [head, ...Array(4).fill(["1", "OAK", "250"])];
  expect(await read(rows, { headFont: "D" })).toContain("| NO | NAME | SUM |");
});

test("each line of a page stands once, in its place, as a row or as justified text", async () => {
  // The gaps between these words are all about 12 points: YOU is 26 wide and the next word begins
  // at 38. Both lines hold the same words in another order, so they end at the same place, as
  // justified lines do.
  const justified = [
    ["YOU) Tj 38 0 Td (BUY) Tj 36.7 0 Td (A) Tj 20 0 Td (SPOON"],
    ["BUY) Tj 36.7 0 Td (A) Tj 20 0 Td (SPOON) Tj 55.3 0 Td (YOU"],
  ];
  const rows = [["OAK"], ["NO", "SUM", "PAY"], ["1", "", "3"], ["4", "5", "6"], ...justified];
  expect(await read(rows)).toBe(
    [
      "OAK\n",
      "| NO | SUM | PAY |\n| --- | --- | --- |\n| 1 |  | 3 |\n| 4 | 5 | 6 |\n",
      "YOU BUY A SPOON\nBUY A SPOON YOU",
    ].join("\n"),
  );
});

// Pieces with a lower number are drawn first, and equal ones stay as they are. The second rule
// gives 0 to the head and to the first column, so these come before all figures. Under the third,
// STAMP is drawn in the middle of the table, though it stands far below it.
test.each([
  ["the columns after the head", (row: number, column: number) => (row ? 10 * column + row : 0)],
  ["the names of the rows before their figures", (row: number, column: number) => (row && column ? row : 0)],
  ["another text among the rows", (row: number, _column: number) => row],
])("a table tells which cells are empty where a page draws %s", (_, orderOf) => {
  const rows = [
    ["NO", "PAID", "GOT", "SUM"],
    ["1", "20", "", "30"],
    ["2", "", "50", "80", "STAMP"],
    ["3", "10", "", "70"],
  ];
  const pieces = rows.flatMap((cells, row) =>
    cells.map((text, column) => {
      const [left, y] = [80 * column, text === "STAMP" ? 400 : 20 * row];
      const placed = { text, left, right: left + 6 * text.length, y, lastY: y, lineCount: 1, fontSize: 10 };
      return { placed, endsLine: false, order: orderOf(row, column) };
    }),
  );
  const { text } = pageText(
    pieces.sort((one, other) => one.order - other.order),
    undefined,
  );
  expect(text).toContain("| 1 | 20 |  | 30 |\n| 2 |  | 50 | 80 |\n| 3 | 10 |  | 70 |");
});

test("rows of a table whose columns are as wide as their figures are no justified text", async () => {
  const rows = [
    ["100", "1", "10", "100", "20", "", "1000"],
    ["200", "2", "20", "200", "", "50", "1050"],
    ["300", "3", "30", "300", "10", "", "1040"],
  ];
  // From the start of one column to the next. Each step is the width of the figure plus 12: 100 is
  // 20 wide, which gives 32, and a single 1 gives 18.7. With equal gaps, the rows look like spread
  // words, and only the empty places tell that they are not.
  const steps = [32, 18.7, 25.3, 32, 25.3, 25.3];
  const drawn = rows.map((row) => [
    row.reduce((before, figure, column) => `${before}) Tj ${steps[column - 1]} 0 Td (${figure}`),
  ]);
  expect((await read(drawn)).split("\n").at(-1)).toBe("| 300 | 3 | 30 | 300 | 10 |  | 1040 |");
});

test.each([
  ["alone", "", StandardFonts.Helvetica],
  ["with units in another font", " kg", StandardFonts.TimesRoman],
])("numbers at the right edge of their column stand apart from the remarks, %s", async (_, unit, other) => {
  const rows = [
    ["Item", "Qty", "Note"],
    ["Chalk", `20${unit}`, ""],
    ["HB pencils", `6${unit}`, "with eraser"],
    ["Eraser", `8${unit}`, ""],
    ["Card", `4${unit}`, "white"],
    ["Glue", `10${unit}`, "small bottle"],
  ] as const;
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  const fonts = [await pdf.embedFont(StandardFonts.Helvetica), await pdf.embedFont(other)] as const;
  for (const [row, [item, count, remark]] of rows.entries()) {
    const draw = (text: string, edge: number, isRight = false) => {
      // The split keeps a blank with the word behind it, so `20 kg` becomes `20` and ` kg`, with
      // the unit in the second font. Widths are summed first, so that a count ends at 195. The
      // remark begins at 197, and these 2 points have to part two columns.
      const words = text.split(/(?= )/).map((word, index) => {
        const font = fonts[index ? 1 : 0];
        return { word, font, width: font.widthOfTextAtSize(word, 11) };
      });
      let x = isRight ? edge - words.reduce((sum, { width }) => sum + width, 0) : edge;
      for (const { word, font, width } of words) {
        page.drawText(word, { x, y: 700 - 14 * row, size: 11, font });
        x += width;
      }
    };
    draw(item, 50);
    draw(count, 195, true);
    if (remark) draw(remark, 197);
  }
  writeFileSync(path.join(folder, "remarks.pdf"), await pdf.save());
  const { text } = await readPdf(path.join(folder, "remarks.pdf"));
  const shown = text.split("\n").filter((line) => !line.includes("---"));
  expect(shown).toEqual(rows.map((cells) => `| ${cells.join(" | ")} |`));
});

test("a table that goes on over the page keeps its columns, however few rows are left", async () => {
  const head = ["NO", "PAY", "INCOME", "SUM"];
  const rows = [head, ["1", "20", "", "30"], ["2", "", "50", "80"]];
  const last = ["3", "", "10", "90"];
  const row = "| 3 |  | 10 | 90 |";
  // What follows the heading of the second page. Where that page does not repeat the head, the
  // table there has an empty one, so that a row of figures is not taken for it.
  const pageOf = async (nextPage: string[][]) =>
    (await read(rows, { columnWidth: 60, nextPage })).split("## Page 2\n\n")[1];
  expect(await pageOf([last])).toBe(`|  |  |  |  |\n| --- | --- | --- | --- |\n${row}`);
  // Some programs leave more room behind a head that they repeat.
  expect(await pageOf([head, [], [], [], last])).toBe(
    `| NO | PAY | INCOME | SUM |\n| --- | --- | --- | --- |\n${row}`,
  );
  const arabic = [
    ["ddela", "msLa", "sla"],
    ["1", "2", "3"],
    ["4", "5", "6"],
  ];
  // The next page has figures alone, which do not tell a direction. It has to be taken over from
  // the table before, and 7, 8, 9 become 9, 8, 7.
  expect(await read(arabic, { columnWidth: 60, nextPage: [["7", "8", "9"]] })).toMatch(
    /\n\| 9 \| 8 \| 7 \|$/,
  );
});

// The slash is drawn last, 3.4 back from the 10, and fills the gap from 13.3 to 16.6 between 24
// and 10. The 10 ends at 30, and the next column begins 3.6 further on, so the date must close up
// without taking in the figure beside it.
test.each([
  ["Chinese with a figure, which stands a little apart", "zg) Tj 15 0 Td (12", 120, "绿地12"],
  [
    "a date whose strokes are drawn last, near the next column",
    "24) Tj 16.7 0 Td (10) Tj -3.4 0 Td (/",
    33.6,
    "24/10",
  ],
])("a cell that is drawn in parts stays one: %s", async (_, cell, columnWidth, shown) => {
  const rows = ["30", "41", "52", "63"].map((figure) => [cell, figure]);
  expect((await read(rows, { columnWidth })).split("\n")[2]).toBe(`| ${shown} | 41 |`);
});

test.each([
  ["below", { x: 60, y: 80 }, 0, "EUR 2.848,86\n14"],
  ["beside", { x: 300, y: 100 }, 0, "EUR 2.848,86 14"],
  ["above turned text", { x: 60, y: 300 }, 90, "EUR 2.848,86\n14"],
])("a number that is stamped %s is no part of the last amount", async (_, place, angle, shown) => {
  const pdf = await PDFDocument.create();
  const [stamp, page] = [pdf.addPage([40, 20]), pdf.addPage()];
  stamp.drawText("14", { size: 10 });
  // The second text begins 29 points further along the line, whichever way that is turned. At 90
  // degrees it therefore stands above the first, at 129, and not to its right.
  const turn = (angle * Math.PI) / 180;
  // In two typefaces, which the library parts.
  for (const [text, along, font] of [
    ["EUR ", 0, StandardFonts.HelveticaBold],
    ["2.848,86", 29, StandardFonts.Helvetica],
  ] as const)
    page.drawText(text, {
      x: 50 + along * Math.cos(turn),
      y: 100 + along * Math.sin(turn),
      size: 12,
      rotate: degrees(angle),
      font: await pdf.embedFont(font),
    });
  page.drawPage(await pdf.embedPage(stamp), place);
  // The stamp's page only served to be embedded. It has to go after that, or it would be read as a
  // page of its own.
  pdf.removePage(0);
  writeFileSync(path.join(folder, "stamped.pdf"), await pdf.save());
  expect((await readPdf(path.join(folder, "stamped.pdf"))).text).toBe(shown);
});

test("links whose address the page does not show stand at the end, one that goes on in the next line once", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([400, 300]);
  const link = (text: string, y: number, address: string) => {
    page.drawText(text, { x: 50, y, size: 12 });
    const annotation = pdf.context.obj({
      ...{ Type: "Annot", Subtype: "Link", Rect: [50, y - 3, 390, y + 12] },
      A: { S: "URI", URI: PDFString.of(address) },
    });
    page.node.addAnnot(pdf.context.register(annotation));
  };
  // Two notes of the same address, one below the other, make up one link whose words run over two
  // lines. The third link shows its address in its own text, and must not be listed.
  link("The form for", 250, "https://a.example/form?id=5");
  link("cooking", 230, "https://a.example/form?id=5");
  link("www.b.example", 200, "https://www.b.example/");
  writeFileSync(path.join(folder, "links.pdf"), await pdf.save());
  const { text } = await readPdf(path.join(folder, "links.pdf"));
  expect(text.split("## Links\n")[1]).toBe('- "The form for cooking": https://a.example/form?id=5');
});

test("all that co-authors mark is told, also without a note, with the words that it is about", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([400, 300]);
  const font = await pdf.embedFont(StandardFonts.Courier);
  page.drawText("Yields rose mainly in the", { x: 50, y: 250, size: 10, font });
  page.drawText("dry years of the trial.", { x: 50, y: 230, size: 10, font });
  const add = (subtype: string, more: Record<string, unknown> = {}) => {
    // The author is the same for all of them, and is cut out of the result below to keep it short.
    // A value in `more` wins over these, such as the rectangle of a caret.
    const own = { Type: "Annot", Subtype: subtype, T: PDFString.of("Priya"), Rect: [0, 0, 9, 9], ...more };
    const annotation = pdf.context.register(pdf.context.obj(own as Parameters<typeof pdf.context.obj>[0]));
    page.node.addAnnot(annotation);
    return annotation;
  };
  /** From one letter of a line to another, each 6 points wide. */
  const over = (...parts: [from: number, to: number, y: number][]) => ({
    QuadPoints: parts.flatMap(([from, to, y]) => {
      const [left, right] = [50 + 6 * from, 50 + 6 * to];
      return [left, y + 8, right, y + 8, left, y - 2, right, y - 2];
    }),
  });
  const says = (text: string) => ({ Contents: PDFString.of(text) });
  // Letters are counted from 0. The word `mainly` fills 12 to 18, which is 122 to 158 on the page.
  // The highlight has two parts, since its words end one line and begin the next.
  add("StrikeOut", over([12, 18, 250]));
  add("Highlight", over([22, 25, 250], [0, 3, 230]));
  const question = add("Underline", { ...over([4, 9, 230]), ...says("Which?") });
  // Hidden, printed, and neither turned nor enlarged with the page.
  add("Text", { ...says("All four."), IRT: question, F: 30 });
  const fresh = add("Caret", { ...says("grew"), Rect: [115, 248, 121, 258] });
  // Grouped with the caret before it, which stands right behind `rose`. Both together say that one
  // word replaces the other, and have to make one comment, the fifth.
  add("StrikeOut", { ...over([7, 11, 250]), IRT: fresh, RT: "Group" });
  add("Caret", { ...says("field"), Rect: [150, 228, 156, 238] });
  // Three strokes of a pen are three annotations, but the result has one entry for them.
  for (let stroke = 0; stroke < 3; stroke += 1) add("Ink");
  writeFileSync(path.join(folder, "marked.pdf"), await pdf.save());
  const { text } = await readPdf(path.join(folder, "marked.pdf"));
  expect(text.split("## Comments\n")[1]?.replaceAll("; author: Priya; page: 1", "")).toBe(
    [
      "- Comment 1; struck out\n  - Anchor: mainly",
      "- Comment 2; highlighted\n  - Anchor: the dry",
      "- Comment 3; underlined\n  - Anchor: years\n  - Text: Which?",
      "- Comment 4; answers comment 3\n  - Text: All four.",
      "- Comment 5; to be replaced by this text\n  - Anchor: rose\n  - Text: grew",
      "- Comment 6; text to insert at this place\n  - Anchor: of the trial.\n  - Text: field",
      "- Comment 7; a drawing, handwriting or a stamp: look at the page",
    ].join("\n"),
  );
});

// The note's middle is at 320 and 225 on a page of 400 by 300: 80% from the left, and 75 of 300
// from the top. Turned clockwise by 90 degrees, the height becomes the way from the left, 225 /
// 300 = 75%, and the way from the left that from the top.
test.each([
  [0, "80% from the left, 25% from the top"],
  [90, "75% from the left, 80% from the top"],
])("a note on a drawing tells its place on the page as it is shown, turned by %d°", async (angle, place) => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([400, 300]);
  page.setRotation(degrees(angle));
  const note = { Type: "Annot", Subtype: "Text", Rect: [310, 215, 330, 235] };
  page.node.addAnnot(pdf.context.register(pdf.context.obj({ ...note, Contents: PDFString.of("Logo here") })));
  writeFileSync(path.join(folder, "sketch.pdf"), await pdf.save());
  const { text } = await readPdf(path.join(folder, "sketch.pdf"));
  expect(text).toContain(`- Comment 1; page: 1; place: ${place}\n  - Text: Logo here`);
});

test("text typed onto a drawing tells who typed it and where, and beside printed words it stands among them", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([400, 300]);
  page.drawText("Title:", { x: 50, y: 250, size: 12 });
  const type = (text: string, left: number, bottom: number) => {
    const box = { Type: "Annot", Subtype: "FreeText", Rect: [left, bottom, left + 60, bottom + 20] };
    const said = { Contents: PDFString.of(text), T: PDFString.of("Priya") };
    page.node.addAnnot(pdf.context.register(pdf.context.obj({ ...box, ...said })));
  };
  // This box reaches from 245 to 265, beside the printed word at 250, and joins its line. The
  // other two have no print beside them. Their middles at 80 and 320 of 400 give 20% and 80%, and
  // the height of 150 gives 50%.
  type("The Cat", 100, 245);
  type("A bird", 50, 140);
  type("A tree", 290, 140);
  writeFileSync(path.join(folder, "typed.pdf"), await pdf.save());
  const { text } = await readPdf(path.join(folder, "typed.pdf"));
  // Both notes without print beside them may share a line, so the text is also parted at a blank
  // behind a closing bracket.
  expect(text.split(/\s*\n\s*|(?<=\)) /)).toEqual([
    "Title: [The Cat]",
    "[A bird] (typed by Priya, 20% from the left, 50% from the top)",
    "[A tree] (typed by Priya, 80% from the left, 50% from the top)",
  ]);
});

test("reading a PDF leaves the process the language's own functions, which are ten times as fast", async () => {
  // Whatever the library replaces, it has replaced once a file has been read.
  await read([["a"]]);
  // One that is written in JavaScript could be called with `new`.
  const replaced = [JSON.parse, JSON.stringify, Array.prototype.push].filter((own) => "prototype" in own);
  expect(replaced).toEqual([]);
});

test("pages that fail cost none of the others, and are named with what can be done", async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const pages = ["One", "Two", "Three", "Four"].map((text) => {
    const page = pdf.addPage();
    if (text === "Two") page.drawRectangle({ x: 100, y: 100, width: 300, height: 200 });
    else for (let line = 0; line < 20; line++) page.drawText(text, { x: 72, y: 700 - 20 * line, font });
    return page;
  });
  await pdf.flush();
  // The last page is none.
  if (pages[3]) pdf.context.assign(pages[3].ref, pdf.context.obj(0));
  const file = path.join(folder, "damaged.pdf");
  writeFileSync(file, await pdf.save({ useObjectStreams: false }));
  vi.spyOn(console, "error").mockReturnValue();
  const { text, unread } = await readPdf(file);
  vi.restoreAllMocks();
  expect(unread).toBe("pages 2, 4");
  // The part before the first heading is dropped, which leaves one text for each page. The failed
  // ones must keep their place among them.
  const [, ...read] = text.split(/## Page \d\n\n/);
  const left = expect.stringMatching(
    /^\[This page could not be read.*ask for its text or a clearer copy\.\]/,
  );
  expect(read).toEqual([expect.stringContaining("One"), left, expect.stringContaining("Three"), left]);
  // Two pages fail, so an end for each of them would count two.
  expect(endRecognizer).toHaveBeenCalledOnce();
});
