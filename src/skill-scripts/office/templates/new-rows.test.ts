/*
 * Tests how rows of tables in Word files are added, changed, moved and taken out through
 * replaceText. A test takes helpers from `desk`, which share one new folder, maps old phrases to
 * new texts, and reads the result from the raw document XML as short strings. Many tests run one
 * change both plainly and with --track, then decide on the tracked file: accepting has to give the
 * plain result, and rejecting the old rows. Steps pass files on by name and overwrite them, so
 * their order counts.
 */
import { writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow, TextRun, VerticalMergeType } from "docx";
import JSZip from "jszip";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

/**
 * Pepper and Salt are bold and Sum is not, so the look of a new row tells which row it was copied
 * from.
 */
const SPICES = "| Spice | Pack |\n|---|---|\n| **Pepper** | 1 kg |\n| **Salt** | 2 kg |\n| Sum | 3 kg |";

/**
 * Each call has a folder of its own. A test that needs another table overwrites a.md or a.docx
 * there.
 */
async function desk() {
  const cwd = scratchFolder();
  // Splits at each blank, so no file name with a blank can be passed here. A refusal is read from
  // stdout as JSON too, and a test knows it by `error` in the answer.
  const run = async (command: typeof replaceText, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  writeFileSync(path.join(cwd, "a.md"), `They are sold here.\n\n${SPICES}\n\nThe end.`);
  await run(makeWordDocument, "a.md a.docx");
  const textOf = async (file: string) =>
    (await JSZip.loadAsync(await readFile(path.join(cwd, file))))
      .file("word/document.xml")
      ?.async("string") ?? "";
  return {
    run,
    textOf,
    // Only the first blank is replaced, which puts the changes behind the input file: "a.docx
    // b.docx --track Ann" becomes "a.docx c.json b.docx --track Ann". With {} nothing is reworded,
    // and only an option such as --accept has work to do.
    change: (changes: Record<string, string>, line: string) => {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return run(replaceText, line.replace(" ", " c.json "));
    },
    /** "*" stands before bold words, "#" for a picture, and "/" for the end of a line. */
    rows: async (file: string) =>
      ((await textOf(file)).match(/<w:tr[ >].*?<\/w:tr>/gs) ?? []).map((row) =>
        (row.match(/<w:tc>.*?<\/w:tc>/gs) ?? [])
          .map(
            (cell) =>
              (cell.includes("<w:b/>") ? "*" : "") +
              cell
                .replace(PICTURE, "#")
                .replace(/<w:br\/>|<\/w:p>(?=<w:p\b)/g, "/")
                .replace(/<[^>]+>/g, ""),
          )
          .join("|"),
      ),
    write: (file: string, text: string | Uint8Array) => writeFileSync(path.join(cwd, file), text),
  };
}

/**
 * Lazy, so that two pictures in a cell give two signs. It has to be applied before the tags are
 * stripped, or nothing would show where a picture stood.
 */
const PICTURE = /<w:drawing>.*?<\/w:drawing>/gs;

const OLD = ["Spice|Pack", "*Pepper|1 kg", "*Salt|2 kg", "Sum|3 kg"];

// Each new text has one line for each row that is to stand in place of the phrase: the first case
// turns 1 kg into 5 kg and puts Rice and Rye below. Where the header is repeated with its line of
// dashes, that line makes no row.
test.each([
  [
    "below a row that changes as well",
    { "| Pepper | 1 kg |": "| Pepper | 5 kg |\n| Rice | 7 kg |\n| Rye | |" },
    [OLD[0], "*Pepper|5 kg", "*Rice|7 kg", "*Rye|", OLD[2], OLD[3]],
  ],
  [
    "whose cells have several lines",
    { "| Pepper | 1 kg |": "| Pepper | 1 kg<br>net |\n| **Rice**<br>from Spain | 7 kg |" },
    [OLD[0], "*Pepper|1 kg/net", "*Rice/from Spain|7 kg", OLD[2], OLD[3]],
  ],
  [
    "above the sum, like the rows that it adds up",
    { "| Sum | 3 kg |": "| Rice | 1 kg |\n| Sum | 4 kg |" },
    [...OLD.slice(0, 3), "*Rice|1 kg", "Sum|4 kg"],
  ],
  [
    "below the header, like the rows that it has",
    { "| Spice | Pack |": "| Spice | Pack |\n|---|---|\n| Rice | 1 kg |" },
    [OLD[0], "*Rice|1 kg", ...OLD.slice(1)],
  ],
])(
  "a table gets new rows %s, and each is a tracked change where others are to decide",
  async (_, changes, rows) => {
    const { change, rows: rowsOf, textOf } = await desk();
    expect(await change(changes, "a.docx b.docx")).toMatchObject({ ok: true });
    expect(await rowsOf("b.docx")).toEqual(rows);
    await change(changes, "a.docx b.docx --track Ann");
    // Insertions and deletions are counted together, so one of each may not share a number either.
    const ids = [...(await textOf("b.docx")).matchAll(/<w:(?:ins|del) w:id="(\d+)"/g)].map(([, id]) => id);
    expect(new Set(ids).size).toBe(ids.length);
    await change({}, "b.docx c.docx --accept Ann");
    expect(await rowsOf("c.docx")).toEqual(rows);
    // Starts from the tracked b.docx again, since the accepted c.docx has no change left to
    // reject.
    await change({}, "b.docx c.docx --reject Ann");
    expect(await rowsOf("c.docx")).toEqual(OLD);
  },
);

// `fresh` takes the place of Pepper's row alone. Two line ends have to come out as "//" even where
// no words follow them, or where the cell holds nothing else.
test.each([
  ["in an old row", { "| Pepper | 1 kg |": "| Pepper<br><br> | 1 kg |" }, ["*Pepper//|1 kg"]],
  [
    "in a new one, also without words",
    { "| Pepper | 1 kg |": "| Pepper | 1 kg |\n| Rice<br><br> | <br><br> |" },
    ["*Pepper|1 kg", "*Rice//|//"],
  ],
])("line ends at the end of a cell leave room to sign: %s", async (_, changes, fresh) => {
  const { change, rows } = await desk();
  await change(changes, "a.docx b.docx");
  expect(await rows("b.docx")).toEqual([OLD[0], ...fresh, ...OLD.slice(2)]);
  await change(changes, "a.docx b.docx --track Ann");
  await change({}, "b.docx c.docx --reject Ann");
  expect(await rows("c.docx")).toEqual(OLD);
});

test("an empty cell gets several lines, of which some may be bold, and is empty again where that is rejected", async () => {
  const { change, rows, run, textOf, write } = await desk();
  write("a.md", "| Party | Witness |\n|---|---|\n| Ann | |\n| Bo | |");
  await run(makeWordDocument, "a.md a.docx");
  const old = await rows("a.docx");
  const changes = { "| Ann | |": "| Ann | **Name:**<br>Address:<br><br> |" };
  // Both files can be held against the same rows because the cell was empty before: `rows` strips
  // only tags, so deleted words in a tracked file would still be read.
  for (const line of ["a.docx b.docx", "a.docx t.docx --track Al"]) {
    expect(await change(changes, line)).toMatchObject({ ok: true });
    const [, file = ""] = line.split(" ");
    expect(await rows(file)).toEqual(old.with(1, "Ann|*Name:/Address://"));
    // The star above says only that something in the cell is bold. Here no other run may begin
    // between the bold mark and "Name:", and the run of "Address:" may have no bold mark before
    // its words.
    expect(await textOf(file)).toMatch(/<w:b\/>(?:(?!<w:r>).)*>Name:<.*<w:r>(?:(?!<w:b\/>).)*>Address:</);
  }
  await change({}, "t.docx b.docx --reject Al");
  expect(await rows("b.docx")).toEqual(old);
});

test("a new line below a day's number, and an answer beside a label, are bold only where they are to be", async () => {
  const { change, run, textOf, write } = await desk();
  write("a.md", "| | |\n|---|---|\n| **4** | **5** |\n| **Needs** | |\n| **الاسم** | |");
  await run(makeWordDocument, "a.md a.docx");
  const changes = {
    "| 4 | 5 |": "| 4<br>Dentist | **5**<br>**Swim** |",
    "| Needs | |": "| Needs | **Boards** (two)<br>Paint |",
    "| الاسم | |": "| الاسم | هدى |",
  };
  for (const line of ["a.docx b.docx", "a.docx b.docx --track Al"]) {
    await change(changes, line);
    // Deleted words stand in w:delText, which this does not match, so the tracked file gives the
    // same list as the plain one. "Dentist", "(two)", "Paint" and the Arabic answer must be
    // missing from that list, though a bold number or label stands beside them.
    const runs = (await textOf("b.docx")).match(/<w:r>(?:(?!<\/w:r>).)*<w:t[ >].*?<\/w:r>/gs) ?? [];
    const bold = runs.filter((one) => one.includes("<w:b/>")).map((one) => one.replace(/<[^>]+>/g, ""));
    expect(bold.filter(Boolean)).toEqual(["4", "5", "Swim", "Needs", "Boards", "الاسم"]);
  }
});

test("a new row above sums that stand out looks like what they add up", async () => {
  const { change, rows, run, write } = await desk();
  write(
    "a.md",
    "| Work | Fee |\n|---|---|\n| Letter | 90 |\n| **Sum** | **90** |\n| Tax | 9 |\n| **Due** | **99** |",
  );
  await run(makeWordDocument, "a.md a.docx");
  // The phrase names the bold Sum, yet the row above it has to look like Letter, while Sum keeps
  // its bold as 90 becomes 135.
  await change({ "| Sum | 90 |": "| Call | 45 |\n| Sum | 135 |" }, "a.docx b.docx");
  expect((await rows("b.docx")).slice(1, 4)).toEqual(["Letter|90", "Call|45", "*Sum|*135"]);
});

// Here "|" parts whole rows, not cells. An empty text takes a row out, and its name in another
// text brings it in again: the first case moves Quality above Price. In the second, both change
// their numbers too, so a row must be known again by the rest of its words.
test.each([
  [{ "3 Quality": "", "2 Price": "3 Quality|2 Price" }, "1 Goods|3 Quality|2 Price|4 Term"],
  [{ "3 Quality": "", "2 Price": "2 Quality|3 Price" }, "1 Goods|2 Quality|3 Price|4 Term"],
  [{ "1 Goods": "", "2 Price": "", "4 Term": "4 Term|2 Price|1 Goods" }, "3 Quality|4 Term|2 Price|1 Goods"],
])(
  "a row that goes out and comes in again keeps the paragraphs of its cells and their looks: %j",
  async (changes, rows) => {
    const { change, textOf, write } = await desk();
    const old = ["1 Goods", "2 Price", "3 Quality", "4 Term"];
    // Two paragraphs, of which only the first is bold: "1 Goods" and "Goods is due.", as slice(2)
    // cuts off the digit and the blank. A row rebuilt from its phrase alone would lose that
    // division.
    const cell = (name: string) =>
      new TableCell({
        children: [{ text: name, bold: true }, { text: `${name.slice(2)} is due.` }].map(
          (run) => new Paragraph({ children: [new TextRun(run)] }),
        ),
      });
    const children = [
      new Table({ rows: old.map((name) => new TableRow({ children: [cell(name), cell(name)] })) }),
    ];
    write("a.docx", await Packer.toBuffer(new Document({ sections: [{ children }] })));
    // "1 Goods" becomes "| 1 Goods Goods is due. | 1 Goods Goods is due. |", with a blank between
    // the paragraphs of a cell. The filter keeps an empty string empty, since split would give one
    // empty name and so a row.
    const phrasesOf = (names: string) =>
      names
        .split("|")
        .filter(Boolean)
        .map((name) => `| ${name} ${name.slice(2)} is due. `.repeat(2).concat("|"))
        .join("\n");
    const wordings = Object.entries(changes).map((change) => change.map(phrasesOf));
    /** "*" stands before bold words. */
    const paragraphsIn = async (file: string) =>
      ((await textOf(file)).match(/<w:p>.*?<\/w:p>/gs) ?? [])
        .map((one) => (one.includes("<w:b/>") ? "*" : "") + one.replace(/<[^>]+>/g, ""))
        .filter(Boolean);
    const linesOf = (names: readonly string[]) =>
      names.flatMap((name) => [
        `*${name}`,
        `${name.slice(2)} is due.`,
        `*${name}`,
        `${name.slice(2)} is due.`,
      ]);
    expect(await change(Object.fromEntries(wordings), "a.docx b.docx")).toMatchObject({ ok: true });
    expect(await paragraphsIn("b.docx")).toEqual(linesOf(rows.split("|")));
    await change(Object.fromEntries(wordings), "a.docx t.docx --track Ann");
    await change({}, "t.docx b.docx --accept Ann");
    expect(await paragraphsIn("b.docx")).toEqual(linesOf(rows.split("|")));
    await change({}, "t.docx b.docx --reject Ann");
    expect(await paragraphsIn("b.docx")).toEqual(linesOf(old));
  },
);

test("no row lands in a cell with its bars, and a table written anew among tracked changes is named", async () => {
  const { change, run, write } = await desk();
  // The phrase is the text of one cell, but the second line of its new text is a whole row. The
  // next change fails for another reason: its new row has one cell, and the table two.
  expect(await change({ "1 kg": "1 kg\n| Rice | 5 kg |" }, "a.docx b.docx")).toMatchObject({
    error: "ROW_IN_CELL",
    row: "| Rice | 5 kg |",
  });
  expect(await change({ "| Salt | 2 kg |": "| Salt | 2 kg |\n| Rice |" }, "a.docx b.docx")).toMatchObject({
    error: "ROW_NOT_CLEAR",
  });
  write("t.md", `---\nafter: They are sold\nbefore: The end.\n---\n${SPICES}\n| Rice | 5 kg |`);
  expect(await run(makeWordDocument, "t.md b.docx --template a.docx")).not.toHaveProperty("notTracked");
  // Now the template holds a tracked change, so the same insertion has to come with `notTracked`.
  // The passage ends at "The start." from here on, as that is the new wording.
  await change({ "The end.": "The start." }, "a.docx a2.docx --track Ann");
  write("t.md", `---\nafter: They are sold\nbefore: The start.\n---\n${SPICES}\n| Rice | 5 kg |`);
  expect(await run(makeWordDocument, "t.md b.docx --template a2.docx")).toMatchObject({
    notTracked: expect.stringContaining("--track"),
  });
});

test("a row with a photo is named as the text shows it, and a new one has its own photo or an empty place", async () => {
  const { change, rows, run, textOf, write } = await desk();
  const photo = (width: number) =>
    sharp({ create: { width, height: 20, channels: 3, background: "red" } })
      .png()
      .toBuffer();
  write("old.png", await photo(40));
  write("IMG_2 (1).png", await photo(400));
  const image = '<img src="old.png" alt="A [red] crack" width="2cm">';
  write("a.md", `| No | Photo | Place |\n|---|---|---|\n| 1 | ${image} | Hall |\n| 2 | ${image} | Roof |`);
  await run(makeWordDocument, "a.md a.docx");
  const old = ["No|Photo|Place", "1|#|Hall", "2|#|Roof"];
  const changes = {
    "| 1 | [Picture: A [red] crack] | Hall |":
      "| 1 | [Picture] | Hall 2 |\n| 3 | [Picture] | Yard |\n| 4 | ![](IMG_2 (1).png) | Gate |",
    "| 2 | [Picture] | Roof |": "",
  };
  // In an old row "[Picture]" keeps the photo. A new row has none to keep, so its place stays
  // empty, as in "3||Yard".
  const changed = ["No|Photo|Place", "1|#|Hall 2", "3||Yard", "4|#|Gate"];
  expect(await change(changes, "a.docx b.docx")).not.toHaveProperty("rowsNotTakenOut");
  expect(await rows("b.docx")).toEqual(changed);
  // 720000 EMU are 2 cm, at 360000 for each. The new photo is 400 pixels wide and the old one 40,
  // yet both have to be as wide as the column's pictures were.
  const widths = [...(await textOf("b.docx")).matchAll(/<wp:extent cx="(\d+)"/g)].map(([, width]) => width);
  expect(widths).toEqual(["720000", "720000"]);
  await change(changes, "a.docx t.docx --track Ann");
  for (const [decision, left] of [
    ["--accept", changed],
    ["--reject", old],
  ] as const) {
    await change({}, `t.docx c.docx ${decision} Ann`);
    expect(await rows("c.docx")).toEqual(left);
  }
  // The place left empty in b.docx can be filled later, by a phrase in which that cell is empty.
  expect(await change({ "| 3 | | Yard |": "| 3 | ![](old.png) | Yard |" }, "b.docx c.docx")).toMatchObject({
    ok: true,
  });
  expect(await rows("c.docx")).toContain("3|#|Yard");
  // Leaving out the photo of an old row is refused, not taken as a wish to delete it. In the
  // second text "my photo" is enough for a refusal, though old.png in the next row exists.
  for (const [row, error] of [
    ["| 1 | | Hall |", "PICTURE_IN_ROW"],
    ["| 1 | [Picture] | Hall |\n| 3 | ![](my photo) | Yard |\n| 4 | ![](old.png) | Gate |", "WRONG_FORMAT"],
  ] as const)
    expect(await change({ "| 1 | [Picture] | Hall |": row }, "a.docx c.docx")).toMatchObject({ error });
});

test("a row keeps the room for an answer, and a new one beside it gets as much", async () => {
  const { run, rows, write, change } = await desk();
  write("a.md", "| Which? （　　） | 5 |\n|---|---|\n| Why? （　　） | 6 |");
  await run(makeWordDocument, "a.md a.docx");
  const [, old = ""] = await rows("a.docx");
  await change(
    { "| Why? （    ） | 6 |": "| Why not? （    ） | 6 |\n| Who? （    ） | 7 |" },
    "a.docx b.docx",
  );
  // The file has figure spaces between the brackets and the phrase has plain blanks, so the two
  // must match all the same. Both expected rows are made from the old one, which holds the room to
  // its exact length.
  expect(old).toContain("\u2007");
  const expected = [old.replace("Why", "Why not"), old.replace("Why", "Who").replace("6", "7")];
  expect((await rows("b.docx")).slice(1)).toEqual(expected);
});

// In the expected text a blank parts rows and "|" cells; "[" begins a merged cell and "^" goes on
// with it. When Ann's row goes, Bo's has to take over both the beginning and the name:
// "[Office|Bo".
test.each([
  [
    "names it below its last row",
    { "| | Bo |": "| | Bo |\n| Office | Flo |" },
    "[Office|Ann ^|Bo ^|Flo Head|Cy",
  ],
  ["names none", { "| | Bo |": "| | Bo |\n| | Flo |" }, "[Office|Ann ^|Bo ^|Flo Head|Cy"],
  [
    "comes first",
    { "| Office | Ann |": "| Office | Flo |\n| Office | Ann |" },
    "[Office|Flo ^|Ann ^|Bo Head|Cy",
  ],
  ["takes its name", { "| Office | Ann |": "| Office | Flo |\n| | Ann |" }, "[Office|Flo ^|Ann ^|Bo Head|Cy"],
  ["makes it one of two", { "| Head | Cy |": "| Head | Cy |\n| | Flo |" }, "[Office|Ann ^|Bo [Head|Cy ^|Flo"],
  ["is the first that goes", { "| Office | Ann |": "" }, "[Office|Bo Head|Cy"],
  ["goes with all others", { "| Office | Ann |": "", "| | Bo |": "" }, "Head|Cy"],
  [
    "has words where that is empty",
    { "| | Ann |": "| Late | Flo |\n| | Ann |" },
    "Late|Flo [|Ann ^|Bo Head|Cy",
    "",
  ],
])("a group's merged cell goes on beside a row that %s", async (_, changes, rows, group = "Office") => {
  const { change, textOf, write } = await desk();
  const cell = (text: string, verticalMerge?: "restart" | "continue") =>
    new TableCell({ children: [new Paragraph(text)], ...(verticalMerge && { verticalMerge }) });
  // `group` is "Office" only where a case has no fourth value; the empty string of the last case
  // stays empty.
  const children = [
    [cell("Team"), cell("Name")],
    [cell(group, VerticalMergeType.RESTART), cell("Ann")],
    [cell("", VerticalMergeType.CONTINUE), cell("Bo")],
    [cell("Head"), cell("Cy")],
  ].map((cells) => new TableRow({ children: cells }));
  write(
    "a.docx",
    await Packer.toBuffer(new Document({ sections: [{ children: [new Table({ rows: children })] }] })),
  );
  expect(await change(changes, "a.docx b.docx")).toMatchObject({ ok: true });
  const cellsOf = (row: string) =>
    (row.match(/<w:tc>.*?<\/w:tc>/gs) ?? []).map((one) => {
      // The beginning is looked for first, because the looser second test would match it as well.
      const mark = /vMerge w:val="restart"/.test(one) ? "[" : one.includes("<w:vMerge") ? "^" : "";
      return mark + one.replace(/<[^>]+>/g, "");
    });
  const made = (await textOf("b.docx")).match(/<w:tr[ >].*?<\/w:tr>/gs) ?? [];
  expect(made.slice(1).map((row) => cellsOf(row).join("|"))).toEqual(rows.split(" "));
});
