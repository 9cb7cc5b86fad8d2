/*
 * Checks how the setCells command keeps merged group cells in step when rows or columns of an
 * .xlsx sheet are added or removed. Each test hands rows, merged ranges and a set of changes to
 * one helper, which builds a workbook in a scratch folder, rewrites its sheet XML, runs the
 * command and loads the same file again. Tests then compare cell values, merged ranges, the
 * command's JSON answer or the raw order of cells. No workbook is shared between tests, as each
 * call writes its own.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

type Rows = readonly (readonly (string | number | null)[])[];

/** Writes the sheet "S", changes it, and answers what it shows and what is told. */
async function changed(rows: Rows, merges: readonly string[], cells: object) {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("S");
  sheet.addRows(rows.map((row) => [...row]));
  // ExcelJS answers the top left value for a cell that a merge hides, which is why later
  // expectations repeat a name, as in "Office", "Office".
  for (const range of merges) sheet.mergeCells(range);
  // Many programs write no cell for those that a merged one hides.
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  const part = "xl/worksheets/sheet1.xml";
  const asMerged = merges.map((range) => `<mergeCell ref="${range}"/>`).join("");
  // The first pattern drops just self-closing cells, so cells holding a value stay. The second
  // puts the merges back in the order the caller listed them, which the test on groups in groups
  // relies on.
  const xml = ((await zip.file(part)?.async("string")) ?? "")
    .replace(/<c r="\w+"[^>]*\/>/g, "")
    .replace(/(?<=<mergeCells[^>]*>).*(?=<\/mergeCells>)/, asMerged);
  zip.file(part, xml);
  writeFileSync(file, await zip.generateAsync({ type: "uint8array" }));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(cells));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const made = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("S");
  // Read as raw text, since a loaded workbook is addressed by position and no longer shows in
  // which order the file lists its cells.
  const written = await (await JSZip.loadAsync(readFileSync(file))).file(part)?.async("string");
  return {
    told: JSON.parse(stdout),
    /** As they follow each other in the file. */
    cellsIn: (row: number) =>
      [...(written ?? "").matchAll(/<c r="([A-Z]+)(\d+)"/g)].flatMap(([, letter, number]) =>
        Number(number) === row ? letter : [],
      ),
    column: (letter: string) =>
      Array.from({ length: made?.rowCount ?? 0 }, (_, row) => made?.getCell(`${letter}${row + 1}`).value),
    row: (number: number) =>
      Array.from({ length: made?.columnCount ?? 0 }, (_, column) => made?.getCell(number, column + 1).value),
    merged: [...(made?.model.merges ?? [])].sort(),
  };
}

/**
 * Once merged, Office covers rows 2 to 3 and Loans rows 5 to 6, with their nulls as the hidden
 * cells, while Head in row 4 is a group of one without a merge.
 */
const STAFF: Rows = [
  ["Team", "Name", "Room"],
  ["Office", "Ann", "2, with Bo"],
  [null, "Bo"],
  ["Head", "Cy"],
  ["Loans", "Di"],
  [null, "Ed"],
];

// Addresses mean the sheet before the change. In "on both sides", the insert at A5 pushes Loans
// down to rows 6 and 7, so Gil, addressed at A7, lands in row 8 and the group becomes A5:A8. A
// null team joins the group above, unless the row is a total.
test.each([
  {
    what: "below its last one",
    cells: { "S!A4": { insert: [[null, "Flo"]] } },
    merged: ["A2:A4", "A6:A7"],
    grown: { "S!A2:A4": "Office" },
  },
  {
    what: "right below the headings",
    cells: { "S!B2": { insert: [["Flo"]] } },
    merged: ["A2:A4", "A6:A7"],
    grown: { "S!A2:A4": "Office" },
  },
  {
    what: "below a list",
    cells: { "S!A7": [[null, "Flo"]] },
    merged: ["A2:A3", "A5:A7"],
    grown: { "S!A5:A7": "Loans" },
  },
  {
    what: "below the only one",
    cells: { "S!A5": { insert: [[null, "Flo"]] } },
    merged: ["A2:A3", "A4:A5", "A6:A7"],
    grown: { "S!A4:A5": "Head" },
  },
  {
    what: "that names the next group",
    cells: { "S!A5": { insert: [["Loans", "Flo"]] } },
    merged: ["A2:A3", "A5:A7"],
    grown: { "S!A5:A7": "Loans" },
  },
  {
    what: "that names the group in whose middle it stands",
    cells: { "S!A6": { insert: [["Loans", "Flo"]] } },
    merged: ["A2:A3", "A5:A7"],
  },
  {
    what: "on both sides",
    cells: { "S!A5": { insert: [["Loans", "Flo"]] }, "S!A7": [["Loans", "Gil"]] },
    merged: ["A2:A3", "A5:A8"],
    grown: { "S!A5:A8": "Loans" },
  },
  {
    what: "of a new group",
    cells: {
      "S!A7": [
        ["Shop", "Flo"],
        [null, "Gil"],
      ],
    },
    merged: ["A2:A3", "A5:A6", "A7:A8"],
    grown: { "S!A7:A8": "Shop" },
  },
  {
    what: "that is a total",
    cells: { "S!A7": [[null, "All", "=COUNTA(C2:C6)"]] },
    merged: ["A2:A3", "A5:A6"],
  },
])("a new row $what stands beside its group's merged cell", async ({ cells, merged, grown }) => {
  const { told, ...made } = await changed(STAFF, ["A2:A3", "A5:A6", "C2:C3"], cells);
  // Remarks are merged as well, and belong to no new row.
  expect(made.merged.filter((range) => range.startsWith("A"))).toEqual(merged);
  // An insert at row 2 moves this range down, so its count is compared and not its address.
  expect(made.merged.filter((range) => range.startsWith("C"))).toHaveLength(1);
  // Where a case gives no grown, this demands that the answer has none either, even if an insert
  // in the middle stretched the merge.
  expect(told.mergedCellsGrown).toEqual(grown);
});

test.each([
  { name: "Home", first: ["Name", "Home", "Home", "Home", "Work", "Work"], grown: { "S!B2:D2": "Home" } },
  { name: "Work", first: ["Name", "Home", "Home", "Work", "Work", "Work"], grown: { "S!D2:F2": "Work" } },
  { name: null, first: ["Name", "Home", "Home", null, "Work", "Work"], without: { "S!D2": "Home" } },
])(
  "a new column under $name stands below that heading, or is told",
  async ({ name, first, grown, without }) => {
    const contacts = [["Contacts"], ["Name", "Home", null, "Work"], ["", "Phone", "Mail", "Phone", "Room"]];
    // The new column lands between Home (B2:C2) and Work (D2:E2), so the heading it names decides
    // which of them widens. With null neither does, and Home is told as the neighbour.
    const { told, row } = await changed([...contacts, ["Ann", 1, "a", 2, "b"]], ["A1:E1", "B2:C2", "D2:E2"], {
      "S!D2": { insertColumn: [name, "Fax", 3] },
    });
    expect(row(2)).toEqual(first);
    // A partial match, so further entries, such as one for the title in row 1, would not fail it.
    expect(told).toMatchObject({ ...(grown && { mergedCellsGrown: grown }) });
    expect(told.columnsWithoutGroup).toEqual(without);
  },
);

test("a group keeps its name when its first row goes, and a title when its first column does", async () => {
  const { column, merged } = await changed(STAFF, ["A2:A3", "A5:A6"], { "S!A5": { remove: "row" } });
  // Loans loses one of its two rows, and a single cell needs no merge, so just A2:A3 remains.
  expect([column("A"), merged]).toEqual([["Team", "Office", "Office", "Head", "Loans"], ["A2:A3"]]);
  const titled = await changed([["Staff"], ["No", "Name"], [1, "Ann"]], ["A1:C1"], {
    "S!A2": { remove: "column" },
  });
  expect([titled.row(1), titled.merged]).toEqual([["Staff", "Staff"], ["A1:B1"]]);
});

test.each([
  { what: "goes", cells: { "S!A2": { remove: "row" } } },
  { what: "is new", cells: { "S!C2": { insert: [["Flo"]] } } },
])(
  "where the first row of groups in groups $what, their names stand in the order that Excel asks for",
  async (one) => {
    const rows = [
      ["Site", "Team", "Name"],
      ["North", "Office", "Ann"],
      [null, null, "Bo"],
      [null, null, "Cy"],
    ];
    // Somebody merged the teams first.
    const { cellsIn, row } = await changed(rows, ["B2:B4", "A2:A4"], one.cells);
    // Cells of a row must follow each other by column. With B2:B4 listed before A2:A4, names added
    // in merge order would give B before A.
    expect(cellsIn(2)).toEqual(["A", "B", "C"]);
    expect(row(2).slice(0, 2)).toEqual(["North", "Office"]);
  },
);

test("teams of one name at two sites stay apart", async () => {
  const rows = [
    ["Site", "Team", "Name"],
    ["North", "Sales", "Ann"],
    [null, null, "Bo"],
    ["South", "Loans", "Cy"],
    [null, null, "Di"],
  ];
  const { merged } = await changed(rows, ["A2:A3", "B2:B3", "A4:A5", "B4:B5"], {
    "S!A4": { insert: [["South", "Sales", "Flo"]] },
  });
  // The new Sales row touches North's Sales in row 3 but belongs to South, so A4:A5 grows to A4:A6
  // while B2:B3 stays and Loans moves to B5:B6.
  expect(merged).toEqual(["A2:A3", "A4:A6", "B2:B3", "B5:B6"]);
});
