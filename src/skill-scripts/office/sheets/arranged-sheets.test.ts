/*
 * Runs `setCells` on real workbooks and checks what has to stay in step when sheets, comments or
 * links to other workbooks come and go. `book` makes a file and gives three ways to it: `set`
 * applies changes, `read` loads the result with ExcelJS, and `edit` opens the zip itself. Tests
 * use `edit` to put in what other programs write, and to look at parts that ExcelJS does not show.
 * Steps within a test build on each other, since they all work on the same file.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { DOMParser } from "@xmldom/xmldom";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand } from "../../base/testing/index.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";

const COLUMNS = [{ header: "Item" }, { header: "Cost", format: "decimal" }];

/**
 * Everything returned shares one a.xlsx in a folder of its own, so each call sees what the ones
 * before it have left. c.json is written anew for each `set`.
 */
async function book(...sheets: readonly object[]) {
  const { cwd } = await madeWorkbook(sheets);
  const file = path.join(cwd, "a.xlsx");
  return {
    async set(changes: object) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
    },
    read: () => new ExcelJS.Workbook().xlsx.readFile(file),
    // Saves the zip again even where the callback only looks into it, so expectations can stand
    // inside.
    async edit(change: (zip: JSZip) => Promise<void>) {
      const zip = await JSZip.loadAsync(readFileSync(file));
      await change(zip);
      writeFileSync(file, await zip.generateAsync({ type: "uint8array" }));
    },
  };
}

test("a sheet goes once nothing reads it, and another one gets its place, each with its own header to print", async () => {
  const { set, read } = await book(
    { name: "Data", columns: COLUMNS, rows: [["Rent", 5]] },
    { name: "Draft", columns: COLUMNS, rows: [["Rent", "=Data!B2"]] },
    { name: "Sums", heading: "Sums", columns: COLUMNS, rows: [["Rent", "=Draft!B2"]] },
  );
  // Sums!B3 still reads Draft, so the whole call is refused. The harmless change of A3 must not be
  // written either, which the next line checks.
  expect(await set({ Draft: { remove: "sheet" }, "Sums!A3": "Flat" })).toMatchObject({
    error: "SHEET_IS_READ",
    formulas: { "Sums!B3": "=Draft!B2" },
  });
  expect((await read()).getWorksheet("Sums")?.getCell("A3").value).toBe("Rent");
  // The formula is turned to Data in the same call that removes Draft. So what counts is who reads
  // the sheet after all changes, not before them.
  const changes = { Draft: { remove: "sheet" }, "Sums!B3": "=Data!B2", Sums: { position: 1 } };
  expect(await set(changes)).toMatchObject({ ok: true, sheetsRemoved: ["Draft"] });
  await set({ Cover: { newSheet: [["Costs"]], position: 1 } });
  const { worksheets } = await read();
  // Sums has a heading above its header and prints rows 1 to 2, Data only row 1. A workbook stores
  // these rows by the index of the sheet, so they would land on the wrong one if moving and
  // removing did not renumber them.
  expect(worksheets.map(({ name, pageSetup }) => [name, pageSetup.printTitlesRow])).toEqual([
    ["Cover", undefined],
    ["Sums", "1:2"],
    ["Data", "1:1"],
  ]);
});

test.each([
  ["the former one behind a new cover", "", { Cover: { newSheet: [["Costs"]], position: 1 } }, "Notes"],
  ["one that can be seen once its own is gone", ' activeTab="2"', { Old: { remove: "sheet" } }, "Data"],
])("a workbook opens with a single sheet: %s", async (_, active, changes, opened) => {
  const sheets = ["Notes", "Data", "Old"].map((name) => ({ name, columns: COLUMNS, rows: [["Rent", 5]] }));
  const { set, read, edit } = await book(...sheets);
  await edit(async (zip) => {
    // Replaces the views that are there, or else puts them in at the empty match before the
    // sheets. Without `activeTab`, the first sheet is open. With 2 it is Old, and Notes, the first
    // one, gets hidden, so that once Old is gone only Data can be opened.
    const xml = (await zip.file("xl/workbook.xml")?.async("string")) ?? "";
    const viewed = xml.replace(
      /<bookViews>.*<\/bookViews>|(?=<sheets>)/,
      `<bookViews><workbookView${active}/></bookViews>`,
    );
    zip.file("xl/workbook.xml", active ? viewed.replace('state="visible"', 'state="hidden"') : viewed);
  });
  expect(await set(changes)).toMatchObject({ ok: true });
  const { worksheets, views } = await read();
  expect(worksheets[views[0]?.activeTab ?? 0]?.name).toBe(opened);
});

test("a comment is put on a cell, goes along with its row, and tells what it takes the place of", async () => {
  const { set, read, edit } = await book({ name: "S", columns: COLUMNS, rows: [["Rent", 5]] });
  expect(await set({ B2: { comment: "Petra: is it 6 & more?" } })).not.toHaveProperty("commentsReplaced");
  const papers = "xl/drawings/vmlDrawing1.vml";
  // Another program has named its prefixes otherwise.
  await edit(async (zip) => {
    // The declaration needs a replacement of its own, because "xmlns:v=" has no "v:" in it.
    // Afterwards the shapes can be found by their namespace, but no longer by their prefix.
    const xml = (await zip.file(papers)?.async("string")) ?? "";
    zip.file(papers, xml.replace(/\bv:/g, "ns0:").replaceAll("xmlns:v=", "xmlns:ns0="));
  });
  // Places mean the sheet as it was before the call: the row put in at A2 moves Rent from row 2 to
  // row 3, so the comment for B2 lands on B3 and replaces Petra's there.
  const answer = await set({
    A2: { insert: [["Tea", 1]] },
    B2: { comment: "It is 6." },
    A1: { comment: "All" },
  });
  expect(answer.commentsReplaced).toEqual({ "S!B3": "Petra: is it 6 & more?" });
  const sheet = (await read()).getWorksheet("S");
  const notes = ["A1", "B2", "B3"].map((place) => sheet?.getCell(place).note);
  expect(notes).toEqual(["All", undefined, "It is 6."]);
  await edit(async (zip) => {
    const drawn = new DOMParser().parseFromString(
      (await zip.file(papers)?.async("string")) ?? "",
      "text/xml",
    );
    // One shape for A1 and one for B3. A third would be the box of the replaced comment.
    expect(drawn.getElementsByTagNameNS("urn:schemas-microsoft-com:vml", "shape")).toHaveLength(2);
  });
});

test("comments go whole, discussions too, and those are named that stay where their content has gone", async () => {
  const rows = [
    ["Rent", 5],
    ["Tea", 6],
    ["Gas", null],
  ];
  const { set, read, edit } = await book(
    { name: "June", columns: COLUMNS, rows },
    { name: "Notes", columns: COLUMNS, rows },
  );
  await set({
    "June!A1": { comment: "By Ray" },
    "June!B2": { comment: "GPS failed,\nestimate!" },
    "June!B3": { comment: "Written for older programs" },
    "June!B4": { comment: "Net, please" },
    "Notes!A2": { comment: "Ask Petra" },
  });
  await edit(async (zip) => {
    const change = async (name: string, from: string, to: string) =>
      zip.file(name, ((await zip.file(name)?.async("string")) ?? "").replace(from, to));
    const link = (kind: string, target: string) =>
      `<Relationship Id="${kind}" Type="http://schemas.microsoft.com/office/2017/10/relationships/${kind}" Target="${target}"/></Relationships>`;
    await change("xl/comments1.xml", "</authors>", "<author>tc={1}</author></authors>");
    await change("xl/comments1.xml", 'ref="B3" authorId="0"', 'ref="B3" authorId="1"');
    const said = ["Why 6?", "Two boxes"].map(
      (text) => `<threadedComment ref="B3"><text>${text}</text></threadedComment>`,
    );
    const discussion = "threadedComments/threadedComment1.xml";
    zip.file(`xl/${discussion}`, `<ThreadedComments>${said.join("")}</ThreadedComments>`);
    zip.file("xl/persons/person.xml", '<personList><person displayName="Petra"/></personList>');
    const links = "xl/worksheets/_rels/sheet1.xml.rels";
    await change(links, "</Relationships>", link("threadedComment", `../${discussion}`));
    await change("xl/_rels/workbook.xml.rels", "</Relationships>", link("person", "persons/person.xml"));
  });

  // What is asked for in an empty cell still is once that is filled in.
  expect((await set({ "June!B2:B3": null, "June!B4": 7 })).commentsLeft).toEqual({
    "June!B2": "GPS failed, estimate!",
    "June!B3": "Why 6? Two boxes",
  });
  // The copy brings its comments along, and those can be removed at once. Removed texts keep their
  // line breaks, while `commentsLeft` above shows them on one line.
  expect(await set({ July: { copyOf: "June" }, "July!B2:B3": { comment: null } })).toMatchObject({
    commentsRemoved: { "July!B2": "GPS failed,\nestimate!", "July!B3": "Why 6?\nTwo boxes" },
    commentsLeft: { "July!A1": "By Ray", "July!B4": "Net, please" },
  });
  const july = (await read()).getWorksheet("July");
  expect(["B2", "B3", "B4"].map((place) => july?.getCell(place).note)).toEqual([
    undefined,
    undefined,
    "Net, please",
  ]);
  expect(await set({ "July!B3": { comment: null } })).toMatchObject({
    error: "NO_SUCH_COMMENT",
    comments: { A1: "By Ray", B4: "Net, please" },
  });
  // A sheet's name in place of a cell takes away all its comments. Notes is not named, so its own
  // comment stays and is told.
  const cleared = await set({ June: { comment: null }, July: { comment: null } });
  expect(cleared.commentsLeft).toEqual({ "Notes!A2": "Ask Petra" });
  expect(await set({ Notes: { comment: null } })).not.toHaveProperty("commentsLeft");
  await edit(async (zip) => {
    // With the last comment gone, its parts, the persons and the sheets' relationship files must
    // go too, and no sheet may still point to a drawing.
    expect(zip.file(/comment|person|vml|sheet\d\.xml\.rels/i)).toEqual([]);
    for (const sheet of zip.file(/worksheets\/sheet/))
      expect(await sheet.async("string")).not.toContain("legacyDrawing");
  });
});

test("a comment leaves the picture in the page's header alone, and gets a paper of its own", async () => {
  const { set, edit } = await book({ name: "S", columns: COLUMNS, rows: [["Rent", 5]] });
  const link = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  const sheet = "xl/worksheets/sheet1.xml";
  const logo = "<xml>logo</xml>";
  await edit(async (zip) => {
    const xml = (await zip.file(sheet)?.async("string")) ?? "";
    // A header's picture also lies in a VML part, but hangs on an element of its own. Comments
    // written into that part would spoil the logo.
    const shown = `<legacyDrawingHF xmlns:r="${link}" r:id="rId1"/></worksheet>`;
    zip.file(sheet, xml.replace("</worksheet>", shown));
    zip.file("xl/drawings/vmlDrawing1.vml", logo);
    zip.file(
      "xl/worksheets/_rels/sheet1.xml.rels",
      `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${link}/vmlDrawing" Target="../drawings/vmlDrawing1.vml"/></Relationships>`,
    );
  });
  await set({ B2: { comment: "Is it 6?" }, A2: { comment: "Flat" } });
  await edit(async (zip) => {
    const textOf = async (name: string) => (await zip.file(name)?.async("string")) ?? "";
    expect(await textOf("xl/drawings/vmlDrawing1.vml")).toBe(logo);
    expect((await textOf("xl/drawings/vmlDrawing2.vml")).match(/<v:shape /g)).toHaveLength(2);
    // The schema of a worksheet fixes the order of its elements, with `legacyDrawing` before
    // `legacyDrawingHF`.
    expect(await textOf(sheet)).toMatch(/<legacyDrawing [^>]*><legacyDrawingHF /);
  });
});

test("another workbook is asked about no more once no formula reads it", async () => {
  const { set, edit } = await book({
    name: "S",
    columns: COLUMNS,
    rows: [
      ["Rent", 5],
      ["Tea", 6],
    ],
  });
  const link = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  const [book1, links, outside] = [
    "xl/workbook.xml",
    "xl/_rels/workbook.xml.rels",
    "xl/externalLinks/externalLink1.xml",
  ];
  await edit(async (zip) => {
    const change = async (name: string, from: string | RegExp, to: string) =>
      zip.file(name, ((await zip.file(name)?.async("string")) ?? "").replace(from, to));
    await change(
      book1,
      "</sheets>",
      '</sheets><externalReferences><externalReference r:id="rId99"/></externalReferences>',
    );
    await change(
      links,
      "</Relationships>",
      `<Relationship Id="rId99" Type="${link}/externalLink" Target="externalLinks/externalLink1.xml"/></Relationships>`,
    );
    // Turns the figures in B2 and B3 into formulas; [1] is the first entry of the external
    // references added above.
    await change(
      "xl/worksheets/sheet1.xml",
      /(<c r="B[23]"[^>]*>)<v>\d<\/v>/g,
      "$1<f>[1]Rates!B2</f><v>5</v>",
    );
    zip.file(outside, "<externalLink/>");
    zip.file(
      "xl/externalLinks/_rels/externalLink1.xml.rels",
      `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${link}/externalLinkPath" Target="file:///C:/Old%20rates.xlsx" TargetMode="External"/></Relationships>`,
    );
  });
  // B3 still reads the other workbook, so the link stays. Only the next call replaces the last
  // such formula, and the answer gives the file's name with "%20" read as a space.
  expect(await set({ B2: 5 })).not.toHaveProperty("linksRemoved");
  expect(await set({ B3: 6 })).toMatchObject({ linksRemoved: ["Old rates.xlsx"] });
  await edit(async (zip) => {
    // The part and its reference in the workbook must go together, since a reference without its
    // part would leave a broken file.
    expect([zip.file(outside), await zip.file(book1)?.async("string")]).toEqual([
      null,
      expect.not.stringContaining("external"),
    ]);
  });
});
