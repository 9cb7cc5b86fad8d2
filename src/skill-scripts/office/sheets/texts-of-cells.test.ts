/*
 * Runs the office commands on real workbooks and checks both their JSON answers and the saved
 * files, mostly for Arabic texts in which the order of numbers, the reading side or an invisible
 * sign matters. Each test calls `desk`, which saves a first workbook and hands back `run` for
 * commands and `read` for opening a result anew with ExcelJS. Several tests feed the file of one
 * command to the next, so the order of their steps matters. Where ExcelJS can't show enough, or a
 * function is tested without a command, the test opens the file as an `OfficePackage`.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWorkbook } from "./make-workbook.ts";
import { setCells } from "./set-cells.ts";
import { readFromFirstLetter } from "./texts-of-cells.ts";

/**
 * `fill` gets sheet S, and the workbook too for tests that need a second sheet. The file is saved
 * before this answers, so a command can use a.xlsx at once.
 */
async function desk(fill: (sheet: ExcelJS.Worksheet, workbook: ExcelJS.Workbook) => void) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const workbook = new ExcelJS.Workbook();
  fill(workbook.addWorksheet("S"), workbook);
  await workbook.xlsx.writeFile(at("a.xlsx"));
  return {
    at,
    // Parses the file from disk at each call, so a test sees what was saved and must call it again
    // after a later command.
    read: async (name: string) => (await new ExcelJS.Workbook().xlsx.readFile(at(name))).worksheets,
    // By default the arguments are source, data and result. With only a source and the data,
    // set_cells writes back into the source, and make_workbook takes the data and the new file.
    // Each run overwrites data.json, so runs have to be awaited one after another. A refusal comes
    // as JSON on stdout too, so it is parsed in the same way.
    async run(command: Command, data: object, args = ["a.xlsx", "data.json", "b.xlsx"]) {
      writeFileSync(at("data.json"), JSON.stringify(data));
      return JSON.parse((await runCommand(command, { cwd, args })).stdout);
    },
  };
}

const INVOICE = "فاتورة 2027-003";
/**
 * Looks the same as INVOICE, but has a left-to-right mark before the number, so the two are not
 * equal as strings.
 */
const AS_WRITTEN_BEFORE = "فاتورة \u200e2027-003";

test("a payment that differs from its invoice only in what nobody sees is named, and one written anew finds its invoice", async () => {
  const { run, read } = await desk((sheet) => {
    // B1 differs from A1 by a left-to-right mark, and B2 from A2 by a hard blank. "Miete " has a
    // blank at its end but no twin in the sheet, so it must not be named. A3 has a hard blank that
    // the entry in B4 lacks.
    sheet.addRows([
      [INVOICE, AS_WRITTEN_BEFORE],
      ["R 17", "R\u00a017"],
      ["فاتورة\u00a02027-004", "Miete "],
    ]);
    sheet.getCell("D1").value = { formula: "COUNTIF(B1:B9,A1)" };
    sheet.getCell("D2").value = { formula: "COUNTIF(A1:A9,A2)" };
  });
  const { textsThatLookAlike } = await run(setCells, { "S!B4": "فاتورة 2027-004" });
  expect(textsThatLookAlike).toEqual({ cells: ["S!B1:B2"], message: expect.stringContaining("set_cells") });
  // A3 was not among the changes. It loses its hard blank because B4 now holds the same text with
  // a plain one.
  expect((await read("b.xlsx"))[0]?.getCell("A3").value).toBe("فاتورة 2027-004");
  const mended = await run(setCells, { "S!B1": INVOICE, "S!B2": "R 17" }, ["b.xlsx", "data.json"]);
  expect(mended).not.toHaveProperty("textsThatLookAlike");
});

// Each case ends with INVOICE in A2, which holds the placeholder at first. fill_template names it
// without its braces, replace_text with them. The second case also brings the invoice inside the
// quotes of a formula.
test.each([
  { how: "set_cells", command: setCells, data: { "S!A2": INVOICE } },
  {
    how: "a new formula",
    command: setCells,
    data: { "S!D1": `=COUNTIF(A1:A9,"${INVOICE}")`, "S!A2": INVOICE },
  },
  { how: "fill_template", command: fillTemplate, data: { place: INVOICE } },
  { how: "replace_text", command: replaceText, data: { "{{place}}": INVOICE } },
])(
  "an invoice that $how enters is found in a list that has it with an invisible sign",
  async ({ command, data }) => {
    // The old spelling stands in a cell, in a formula and in a list of choices. In the list it is
    // only a part: "offen," and the invoice together match nothing that was written, so the
    // choices have to be compared one by one.
    const { run, read } = await desk((sheet) => {
      sheet.addRows([[AS_WRITTEN_BEFORE], ["{{place}}"], ["هاتف \u200e0341 555-0177"]]);
      sheet.getCell("B1").value = { formula: `IF(A2="${AS_WRITTEN_BEFORE}",1,0)` };
      const formulae = [`"offen,${AS_WRITTEN_BEFORE}"`];
      sheet.getCell("C1").dataValidation = { type: "list", formulae };
    });
    expect(await run(command, data)).toMatchObject({ ok: true });
    const [sheet] = await read("b.xlsx");
    expect(["A1", "A2", "A3"].map((cell) => sheet?.getCell(cell).value)).toEqual([
      INVOICE,
      INVOICE,
      // What was not written stays as it was.
      "هاتف \u200e0341 555-0177",
    ]);
    expect(sheet?.getCell("B1").formula).toBe(`IF(A2="${INVOICE}",1,0)`);
    expect(sheet?.getCell("C1").dataValidation.formulae).toEqual([`"offen,${INVOICE}"`]);
  },
);

test("a register that would show another room is first asked for a column of rooms, and is written as it is when that can't be", async () => {
  const { at, run, read } = await desk(() => undefined);
  const make = (cells: Record<string, string>) => {
    const columns = Object.keys(cells).map((header) => ({ header, format: "text" }));
    const sheets = [{ name: "S", columns, rows: [Object.values(cells)] }];
    return run(makeWorkbook, { sheets }, ["data.json", "b.xlsx"]);
  };
  const found = { المكان: "الغرفة 2-1", الهاتف: "0341 555-0177" };
  const advice = /^Nothing was written yet.*column of its own.*tell the user.*same command again/;
  // A refusal is given once for a file and then remembered, so this has to be the first run for
  // b.xlsx in the test.
  expect(await make(found)).toMatchObject({
    ok: false,
    cells: ["S!A2"],
    message: expect.stringMatching(advice),
  });
  expect(existsSync(at("b.xlsx"))).toBe(false);
  // The same data again now goes through, and the answer still names the cell, so that the user
  // can be told.
  const { numbersTurned } = await make(found);
  expect(numbersTurned).toEqual({ cells: ["S!A2"], message: expect.stringContaining("tell the user") });
  const [sheet] = await read("b.xlsx");
  // As formulas and filters name it.
  expect(sheet?.getCell("A2").value).toBe("الغرفة 2-1");
  expect(sheet?.getCell("B2").alignment.readingOrder).toBe("ltr");
  // With the Arabic word in the heading, the number stands alone in its cell and nothing turns it.
  expect(await make({ الغرفة: "2-1" })).not.toHaveProperty("numbersTurned");
});

test("in an Arabic sheet a sentence that takes the place of figures is read from the right, and figures in its place from the left", async () => {
  const { run, read } = await desk(() => undefined);
  const [figures, sentence] = ["12-3 (3)", "12-3 (3)، 2-3 (1، فول سوداني، شديدة)"];
  const sheets = [{ name: "S", columns: [{ header: "غرف الحساسية" }], rows: [[figures], [sentence]] }];
  await run(makeWorkbook, { sheets }, ["data.json", "new.xlsx"]);
  const orders = async () => {
    const [sheet] = await read("new.xlsx");
    return ["A2", "A3"].map((cell) => sheet?.getCell(cell).alignment.readingOrder);
  };
  expect(await orders()).toEqual(["ltr", "rtl"]);
  // Each cell still has the reading order of its former content. set_cells has to replace that in
  // both directions, and not just set it where there is none.
  await run(setCells, { "S!A2": sentence, "S!A3": figures }, ["new.xlsx", "data.json"]);
  expect(await orders()).toEqual(["rtl", "ltr"]);
});

test("a remark with several Arabic names has each beside its amount, and begins where its sheet does", async () => {
  const { run, read } = await desk((sheet) => {
    sheet.getColumn(2).width = 20;
    sheet.addRows([["Kunde 1"], ["Kunde 2"], ["Kunde 3"], ["[Rest]"]]);
  });
  const names = "مخبز كريم 168,08 €, بقالة النور 155,85 €";
  const sentence = "مخبز كريم zahlte 200,00 € am 12.12.";
  // This is the expected result, and the input is the same without its sign. 9,60 follows a German
  // word and needs no sign, while 8,00 stands right behind an Arabic name.
  const paid = "مخبز كريم zahlt 9,60 € am 8.1., بقالة النور \u200e8,00 € am 12.1.";
  const remarks = [names, sentence, paid.replace("\u200e", ""), "شاي 500 g"];
  const columns = [{ header: "Kunde" }, { header: "Notiz" }];
  const sheets = [{ name: "S", columns, rows: remarks.map((one) => ["Kunde", one]) }];
  await run(makeWorkbook, { sheets }, ["data.json", "new.xlsx"]);
  const arabic = "يرجى الاتصال بالعميل قبل نهاية الأسبوع لتأكيد الموعد";
  const changes = { "S!B1": names, "S!B2": sentence, "S!B3": arabic };
  // It runs on to the left, where the customer stands.
  expect(await run(setCells, changes)).toMatchObject({ textsCutOff: ["S!B3"] });
  const looksOf = async (name: string, ...cells: string[]) => {
    const [sheet] = await read(name);
    return cells.map((cell) => [sheet?.getCell(cell).value, sheet?.getCell(cell).alignment?.readingOrder]);
  };
  const inOrder = [
    ["مخبز كريم \u200e168,08 €, بقالة النور \u200e155,85 €", "ltr"],
    [sentence, "ltr"],
  ];
  expect(await looksOf("b.xlsx", "B1", "B2", "B3")).toEqual([...inOrder, [arabic, undefined]]);
  await run(replaceText, { "[Rest]": names }, ["b.xlsx", "data.json", "c.xlsx"]);
  // replace_text puts in the same signs as the other commands, but leaves the reading order of the
  // cell unset.
  expect(await looksOf("c.xlsx", "A4")).toEqual([[inOrder[0]?.[0], undefined]]);
  // The heading takes row 1, so the remarks begin at B2. The last one has neither a currency sign
  // nor two decimals, so it gets no sign and can still be looked for.
  expect(await looksOf("new.xlsx", "B2", "B3", "B4", "B5")).toEqual([
    ...inOrder,
    [paid, "ltr"],
    ["شاي 500 g", undefined],
  ]);
});

test("in an Arabic sheet a dose has its amount beside its unit, and the name of a product can be looked for", async () => {
  const { run, read } = await desk(() => undefined);
  const [dose, product] = ["Panadol 120mg/5ml: 6 مل كل 6 ساعات", "Panadol 500mg 20 قرص"];
  const sheets = [{ name: "S", columns: [{ header: "الدواء" }], rows: [[dose], [product]] }];
  const looks = async (name: string) => {
    const [sheet] = await read(name);
    return ["A2", "A3"].map((cell) => [
      sheet?.getCell(cell).value,
      sheet?.getCell(cell).alignment.readingOrder,
    ]);
  };
  // `replace` changes only the first 6, the one behind the colon, and the later one is expected
  // without signs. The product has no colon or comma and stays as typed, since a sign would keep a
  // search from finding it.
  const inOrder = [
    [dose.replace("6", "\u200f\u200e6"), "rtl"],
    [product, "ltr"],
  ];
  const made = await run(makeWorkbook, { sheets }, ["data.json", "new.xlsx"]);
  expect(made).not.toHaveProperty("numbersTurned");
  expect(await looks("new.xlsx")).toEqual(inOrder);
  // The two texts change places, so each cell has to give up the reading order that the other text
  // needed.
  const changes = { "S!A2": product, "S!A3": dose };
  expect(await run(setCells, changes, ["new.xlsx", "data.json"])).not.toHaveProperty("numbersTurned");
  expect(await looks("new.xlsx")).toEqual(inOrder.toReversed());
});

test("numbers that an Arabic word turns are named in a letter's lines and in a list", async () => {
  const { run, read } = await desk((sheet) => {
    sheet.addRows([["Rechnung 2027-003"], ["Rabatt 25 %"], ["Datum 29.12.2026"], [INVOICE]]);
  });
  const changes = { Rechnung: "Rechnung / فاتورة", Rabatt: "Rabatt / خصم", Datum: "Datum / التاريخ" };
  const { numbersTurned } = await run(replaceText, changes);
  // A3 is not named, since a date with dots keeps its order behind an Arabic word. A4 is named
  // although no replacement touched it: here all cells are looked at.
  expect(numbersTurned).toEqual({
    cells: ["S!A1:A2", "S!A4"],
    message: expect.stringContaining("\\u200e"),
  });
  // As the agent is told to mend it.
  const signed = { "S!A1": "Rechnung / فاتورة \u200e2027-003", "S!A5": "فاتورة 2027-004" };
  // After set_cells only the cells just written are looked at, so A4 is not named again. A1 has
  // its sign and is in order.
  expect(await run(setCells, signed, ["b.xlsx", "data.json"])).toMatchObject({
    numbersTurned: { cells: ["S!A5"] },
  });
  expect((await read("b.xlsx"))[0]?.getCell("A1").value).toBe(signed["S!A1"]);
  const rows = [["شاي 500 g"], ["يُخزَّن ≤ 25 °C"]];
  const sheet = { name: "S", heading: "الثلاجة (2–8 °C)", columns: [{ header: "الشرط" }], rows };
  const make = () => run(makeWorkbook, { sheets: [sheet] }, ["data.json", "new.xlsx"]);
  // The heading is in A1 and the column's header in A2, so the rows begin at A3 and A4 is the one
  // with 25 °C. This first run is refused, and only the next one writes the file.
  expect(await make()).toMatchObject({ cells: ["S!A4"] });
  await make();
  // A heading gets the sign without being asked for it, unlike the cells of a list.
  expect((await read("new.xlsx"))[0]?.getCell("A1").value).toBe("الثلاجة (\u200e2–8 °C)");
});

test("for a PDF, a label begins at its first letter, and the cells that share its format stay", async () => {
  const { at } = await desk((sheet) => {
    sheet.addRows([["الهاتف:", 12, "Telefon:"]]);
    // Three cells with the same format share one style in the file. Turning that style itself
    // would turn B1 and C1 too, so A1 needs one of its own that is still bold.
    for (const cell of ["A1", "B1", "C1"]) sheet.getCell(cell).font = { bold: true };
    // D1 has no text at all. Its Arabic unit is in the number format, so here the style has to be
    // turned.
    sheet.getCell("D1").numFmt = '0 "غرام"';
  });
  const workbook = await OfficePackage.open(readFileSync(at("a.xlsx")), "a.xlsx");
  expect(await readFromFirstLetter(workbook)).toBe(true);
  writeFileSync(at("b.xlsx"), await workbook.save());
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(at("b.xlsx"))).getWorksheet("S");
  const looks = ["A1", "B1", "C1", "D1"].map((name) => {
    const { font, alignment } = sheet?.getCell(name) ?? {};
    return [font?.bold, alignment?.readingOrder];
  });
  expect(looks).toEqual([
    [true, "rtl"],
    [true, undefined],
    [true, undefined],
    [undefined, "rtl"],
  ]);
});

test("a size, a sum and a list with Arabic commas are read from the right in an Arabic sheet as their heading is, on paper too", async () => {
  const { at, run, read } = await desk((sheet) => sheet.addRow(["A"]));
  const columns = [{ header: "العرض × العمق × الارتفاع" }];
  const sheets = [
    { name: "ar", columns, rows: [["160 × 85 × 74"], ["4125، 3870، 3515"], ["12-15"], ["36 ÷ 4"]] },
    { name: "en", columns: [{ header: "W × D × H" }], rows: [["160 × 85 × 74"]] },
  ];
  await run(makeWorkbook, { sheets }, ["data.json", "new.xlsx"]);
  // set_cells has to decide as make_workbook does: the size that replaces 12-15 must be read from
  // the right like its neighbours.
  await run(setCells, { "ar!A4": "45 × 50 × 90" }, ["new.xlsx", "data.json"]);
  const [arabic, english] = await read("new.xlsx");
  const orders = ["A2", "A3", "A4", "A5"].map((cell) => arabic?.getCell(cell).alignment.readingOrder);
  expect([...orders, english?.getCell("A2").alignment.readingOrder]).toEqual([
    "rtl",
    "rtl",
    "rtl",
    "rtl",
    undefined,
  ]);
  const workbook = await OfficePackage.open(readFileSync(at("new.xlsx")), "new.xlsx");
  await readFromFirstLetter(workbook);
  writeFileSync(at("b.xlsx"), await workbook.save());
  const printed = (await read("b.xlsx")).map((sheet) => sheet.getCell("A2").numFmt ?? "");
  // On paper the order comes from a right-to-left embedding, U+202B, in the number format. Both
  // cells hold the same size, and only the one in the Arabic sheet may get it.
  expect(printed.map((format) => format.includes("\u202b"))).toEqual([true, false]);
});

test("a dose in an Arabic sheet is read from the left, and falling hours are asked about", async () => {
  const { run, read } = await desk((sheet) => sheet.addRow(["A"]));
  const columns = [{ header: "الدواء" }, { header: "الجرعة" }];
  const sheetOf = (...row: string[]) => ({ sheets: [{ name: "ar", columns, rows: [row, ["سمير", "9-3"]] }] });
  const files = ["data.json", "new.xlsx"];
  // The dose stands in one cell with an Arabic name, so it would be shown turned and the file is
  // refused.
  expect(await run(makeWorkbook, sheetOf("ميتفورمين: 1 - 0 - 2", ""), files)).toMatchObject({
    error: "NUMBERS_TURNED",
  });
  // In a column of its own the dose is accepted and not asked about. 9-3 falls from 9 to 3, so as
  // hours it could be read from either side.
  expect(await run(makeWorkbook, sheetOf("ميتفورمين", "1 - 0 - 2"), files)).toMatchObject({
    hoursUnclear: { texts: ["9-3"] },
  });
  await run(setCells, { "ar!A3": "2 - 0 - 1" }, ["new.xlsx", "data.json"]);
  const [sheet] = await read("new.xlsx");
  const orders = ["B2", "A3"].map((cell) => sheet?.getCell(cell).alignment.readingOrder);
  expect(orders).toEqual(["ltr", "ltr"]);
});

test("a new entry below those that another sheet offers can be chosen there", async () => {
  const { run, read } = await desk((sheet, workbook) => {
    // The first list ends at row 3, right above the new A4, so it grows. The second ends at row 2
    // and leaves out Nelke, so a new entry further down must not change it.
    sheet.addRows([["Artikel"], ["Anis"], ["Nelke"]]);
    const order = workbook.addWorksheet("Bestellung");
    const listOf = (...formulae: string[]) => ({ type: "list" as const, formulae });
    order.getCell("A1").dataValidation = listOf("S!$A$2:$A$3");
    order.getCell("A2").dataValidation = listOf("S!$A$2:$A$2");
  });
  expect(await run(setCells, { "S!A4": "Zimt" })).toMatchObject({
    choicesGrown: { "Bestellung!A1": "S!$A$2:$A$4" },
  });
  const [, order] = await read("b.xlsx");
  const offered = ["A1", "A2"].map((cell) => order?.getCell(cell).dataValidation.formulae[0]);
  expect(offered).toEqual(["S!$A$2:$A$4", "S!$A$2:$A$2"]);
});

test("what a cell or a removed row held is nowhere in the file any more, and the other texts are", async () => {
  const { at, run, read } = await desk((sheet) => {
    // "Rent" is there twice, and one of the two stands below the row that is removed. Both have to
    // survive when the unused texts go.
    sheet.addRows([["Salary Ana: 4100"], ["Rent"], ["Loan Ben"], ["Rent"]]);
  });
  await run(setCells, { "S!A1": "Salary" });
  await run(setCells, { "S!A3": { remove: "row" } }, ["b.xlsx", "data.json"]);
  const workbook = await OfficePackage.open(readFileSync(at("b.xlsx")), "b.xlsx");
  // Looks into the part itself, since a text that no cell uses any more would not show up in what
  // ExcelJS reads.
  expect(await workbook.text("xl/sharedStrings.xml")).not.toMatch(/Ana|Ben/);
  // ExcelJS counts rows from 1, so the first place of `values` is empty.
  expect((await read("b.xlsx"))[0]?.getColumn(1).values).toEqual([undefined, "Salary", "Rent", "Rent"]);
});

test("a formula that gives nothing needs no room beside a new entry", async () => {
  const { run, read } = await desk((sheet) => {
    sheet.addRow(["No.", "Name"]);
    // The stored result is "", so nothing is shown that needs room. If the formula's own text were
    // measured, the column would grow beyond 6.
    for (const row of [2, 3])
      sheet.getCell(row, 1).value = { formula: `IF(B${row}="","",ROW()-1)`, result: "" };
    sheet.getColumn(1).width = 6;
  });
  await run(setCells, { "S!B2": "Ann" });
  expect((await read("b.xlsx"))[0]?.getColumn(1).width).toBe(6);
});
