/*
 * These tests run the Office commands end to end on files that mix scripts, such as Arabic or
 * Chinese beside German or English. They check where lines begin, in which order numbers are read,
 * what is told to the caller, and what tracked changes leave behind. A test writes its inputs to a
 * folder, runs commands there by name, and reopens the result to compare its texts, elements or
 * cells. The first file comes from Markdown or JSON through the commands themselves, or from docx,
 * exceljs or pptxgenjs where it has to look like the work of another program. Steps within a test
 * build on each other's files, so their order counts, and some names are written more than once.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import ExcelJS from "exceljs";
import PptxGenJS from "pptxgenjs";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makePresentation } from "../slides/make-presentation.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { fillTemplate } from "./fill-template.ts";
import { numbersInText } from "./numbers-turned.ts";
import { paragraphsIn, textOfParagraph, textPartsOf } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/**
 * The helpers close over one folder. A name given to `write` is therefore the same file that a
 * command line in `run` names and that `texts` reads, and two calls of `desk` share only what
 * `scratchFolder` shares.
 */
function desk() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  return {
    at,
    // A string goes to the file as it stands, so Markdown is passed as text. Whatever else comes
    // is written as JSON, so a table of changes or a deck can be given as a plain object.
    write: (name: string, content: unknown) =>
      writeFileSync(at(name), typeof content === "string" ? content : JSON.stringify(content)),
    // The line is cut at each blank, so file names and authors must have none. A double or
    // trailing blank would give an empty argument, which is why optional switches below bring
    // their own leading blank, as in " --track Anna". The command has to print one JSON value, and
    // a refusal is read in the same way.
    run: async (command: Command, line: string) =>
      JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout),
    async texts(name: string) {
      const parts = await textPartsOf(await OfficePackage.open(readFileSync(at(name)), name));
      // Empty paragraphs are dropped here. Where a test compares the whole list, it therefore
      // counts only paragraphs that have words.
      return parts.flatMap(paragraphsIn).map(textOfParagraph).filter(Boolean);
    },
  };
}

test("a telephone number behind an Arabic word keeps its order in a letter and on slides, and is found as it is read", async () => {
  const { write, run, texts } = desk();
  const line = "Telefon / الهاتف: 0341 555-0177";
  write("a.md", `**Telefon / الهاتف:** 0341 555-0177\n\nWir helfen Ihnen gern.`);
  write("deck.json", { slides: [{ title: "Aushang", bullets: [line] }] });
  // The key is the line as a reader sees it, without the direction sign that the document holds
  // before the number. The change is found only if that sign is left out of the comparison.
  write("c.json", { [line]: line.replace("0177", "0199") });
  await run(makeWordDocument, "a.md a.docx");
  await run(makePresentation, "deck.json a.pptx");
  for (const kind of ["docx", "pptx"]) {
    // U+200E is the left-to-right mark. Behind Arabic letters, digits that blanks or hyphens part
    // are laid out from the right, group by group, so without the mark a reader would see 0341 and
    // 555-0177 in the wrong order.
    expect(await texts(`a.${kind}`)).toContain("Telefon / الهاتف: \u200e0341 555-0177");
    expect(await run(replaceText, `a.${kind} c.json b.${kind}`)).toMatchObject({ ok: true });
    expect(await texts(`b.${kind}`)).toContain("Telefon / الهاتف: \u200e0341 555-0199");
  }
  await run(replaceText, "a.docx c.json tracked.docx --track Anna");
  // The texts are joined, so that this asks only for the new number with its sign, whatever else
  // the file holds.
  expect((await texts("tracked.docx")).join()).toContain("\u200e0341 555-0199");
});

test("an Arabic quotation in an English letter is one piece, and is changed by the words that a reader sees", async () => {
  const { at, write, run, texts } = desk();
  write("a.md", "Please print this on all cartons: «يُحفظ عند < 8 °C دائمًا». 2,500 labels.");
  // Both keys cross an edge of the quotation: the first begins in the English words before it, the
  // second ends behind it. The signs that hold the quotation together have to survive although the
  // changed stretches run over them.
  write("c.json", {
    "cartons: «يُحفظ عند < 8 °C": "boxes: «خزّنوه عند < 9 °C",
    "دائمًا». 2,500": "أبدًا». 3,500",
  });
  await run(makeWordDocument, "a.md a.docx");
  // U+202B opens a stretch that runs from the right and U+202C closes it. The marks U+200E keep
  // "<" and the closing quotation mark on their side, and the narrow blank U+202F keeps 8 and °C
  // on one line. The Markdown source has none of these signs.
  const quoted = "«\u202bيُحفظ عند \u200e<\u202f8 °C دائمًا\u202c\u200e»";
  expect(await texts("a.docx")).toContain(`Please print this on all cartons: ${quoted}. 2,500 labels.`);
  expect(await numbersInText(readFileSync(at("a.docx")), "a.docx")).toBe(false);
  await run(replaceText, "a.docx c.json b.docx");
  // Numbers that are written anew get a mark of their own: 9 and 3,500 have one here, while 8 and
  // 2,500 had none in the file before.
  const changed = "«\u202bخزّنوه عند \u200e<\u202f\u200e9 °C أبدًا\u202c\u200e»";
  expect(await texts("b.docx")).toContain(`Please print this on all boxes: ${changed}. \u200e3,500 labels.`);
});

test.each([
  ["by itself", true],
  ["as the file has it", false],
])("a telephone number in an Arabic form looks like the words around it: %s", async (_, isOwn) => {
  const { at, write, run } = desk();
  // Word keeps two looks for a run: `size` and `ascii` for plain letters, `sizeComplexScript` and
  // `cs` for scripts such as Arabic. They differ on purpose, 60 against 28 and Serif against
  // Naskh, so that the check can tell which of them the number took.
  const look = { size: 60, sizeComplexScript: 28, font: { ascii: "Serif", cs: "Naskh" } };
  const text = "هاتف {{phone}} والمبلغ 250";
  // Spreading `false` adds nothing. The look therefore stands either on the run or in the defaults
  // of the document, and in the second case it can be found only by looking beyond the run.
  const words = new TextRun({ text, rightToLeft: true, ...(isOwn && look) });
  const form = new Document({
    ...(!isOwn && { styles: { default: { document: { run: look } } } }),
    sections: [{ children: [new Paragraph({ bidirectional: true, children: [words] })] }],
  });
  writeFileSync(at("a.docx"), await Packer.toBuffer(form));
  write("data.json", { phone: "050 123 4567" });
  await run(fillTemplate, "a.docx data.json b.docx");
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const number = elementsIn(await file.part("word/document.xml"), "r").find(({ textContent }) =>
    textContent?.includes("050"),
  );
  // The number stands in a run with `w:rtl` off, and Word shows such a run in the look for plain
  // letters. Those values must then be the ones of the Arabic words around it: `w:sz` is 28
  // instead of 60, and `w:ascii` is Naskh instead of Serif.
  expect(`${number}`).toMatch(/w:ascii="Naskh".*<w:sz w:val="28"\/><w:szCs w:val="28"\/><w:rtl w:val="0"\/>/);
});

test("a number that was typed the other way round looks as it did where its line changes, and is found as it is read", async () => {
  const { at, write, run, texts } = desk();
  const paragraph = (text: string) =>
    new Paragraph({ bidirectional: true, children: [new TextRun({ text, rightToLeft: true })] });
  // The groups are stored in the reverse of how they are read. In a line from the right, the
  // stored 4471-882-055 shows as 055-882-4471, which is what the person who typed it saw.
  const lines = ["هاتف 4471-882-055 {{name}}", "المنسقة: 9920 331 050", "الإدارة: 4567890-011"].map(
    paragraph,
  );
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children: lines }] })));
  expect(await numbersInText(readFileSync(at("a.docx")), "a.docx")).toBe(false);
  write("data.json", { name: "المديرة" });
  // The second key is the number as it is read, 011-4567890, though the file stores 4567890-011.
  // The first names only a word, and the number beside it still has to come out in order, since
  // its line changes.
  write("b.json", { المنسقة: "المشرفة", "011-4567890": "011-4567891" });
  await run(fillTemplate, "a.docx data.json b.docx");
  await run(replaceText, "b.docx b.json c.docx");
  // What was stored backwards is now stored as it is read, with a mark in front so that it looks
  // as before. Blanks within a number become no-break blanks, as in 050 331 9920, and hyphens
  // stay. The first line was changed by the form alone, the other two by the replacement.
  expect(await texts("c.docx")).toEqual([
    ...[
      "هاتف \u200e055-882-4471 المديرة",
      "المشرفة: \u200e050\u00a0331\u00a09920",
      "الإدارة: \u200e011-4567891",
    ],
  ]);
});

test("the bar beside a quotation stands where its lines begin, also after a translation and back", async () => {
  const { at, write, run } = desk();
  const [english, arabic] = ["Girls need sleep.", "البنات يحتجن إلى النوم."];
  write("a.md", `> ${english}`);
  write("b.json", { [english]: arabic });
  write("c.json", { [arabic]: english });
  await run(makeWordDocument, "a.md a.docx");
  await run(replaceText, "a.docx b.json b.docx");
  await run(replaceText, "b.docx c.json c.docx");
  const bars = ["b.docx", "c.docx"].map(async (name) => {
    const part = await (await OfficePackage.open(readFileSync(at(name)), name)).part("word/document.xml");
    return elementsIn(part, "pBdr").map((borders) =>
      ["left", "right"].map((side) => elementsIn(borders, side)[0]?.getAttribute("w:val")),
    );
  });
  // Each pair is the left and the right border of the one quotation. In Arabic the bar is on the
  // right, and after the way back it is on the left again, with the other side set to none both
  // times.
  expect(await Promise.all(bars)).toEqual([[["none", "single"]], [["single", "none"]]]);
});

test("a German address below an Arabic name stands where the letter begins", async () => {
  const { at, write, run } = desk();
  const address = "مخبز كريم\nSonnenallee 112\n12045 Berlin";
  write("a.md", `${address}\n\nGuten Tag, bitte zahlen Sie.`);
  write("b.md", "[Empfänger]\n\nGuten Tag, bitte zahlen Sie noch in dieser Woche.");
  // One placeholder becomes three lines, the first of them Arabic. The same address thus reaches
  // the letter in two ways, written with the document and put in afterwards, and both must end
  // alike.
  write("c.json", { "[Empfänger]": address });
  await run(makeWordDocument, "a.md a.docx");
  await run(makeWordDocument, "b.md b.docx");
  await run(replaceText, "b.docx c.json c.docx");
  for (const name of ["a.docx", "c.docx"]) {
    const part = await (await OfficePackage.open(readFileSync(at(name)), name)).part("word/document.xml");
    // No paragraph may even carry the element, not one that is switched off either. The first line
    // has Arabic letters only, so its own script does not decide the side here.
    expect(elementsIn(part, "bidi")).toEqual([]);
  }
});

test.each([
  {
    letter: "a German letter with many Arabic customers",
    text: "offen sind noch مؤسسة الفرات للتجارة 2.202,20 €, بقالة النور 255,85 €.\n\nمخبز كريم zahlte 200,00 €, مؤسسة الفرات للتجارة 1.500,00 €.",
    greeting: "Mit freundlichen Grüßen",
    turned: [],
  },
  {
    letter: "an Arabic letter to a German address",
    text: "رصيدكم المفتوح لدينا 155,85 € حتى 31.12.2026. نرجو التأكيد حتى 15.01.2027.",
    greeting: "مع أطيب التحيات",
    turned: ["Köln, 30.12.2026", "رصيدكم", "مع أطيب", "Sabine Kremer"],
  },
])("on a German letterhead, $letter begins where it is read", async ({ text, greeting, turned }) => {
  const { at, write, run } = desk();
  const lines = ["[Anschrift]", "Köln, [Datum]", "[Text]", "Mit freundlichen Grüßen", "Sabine Kremer"];
  // An empty paragraph follows each line, as letterheads often have them. They are left out of the
  // comparison below.
  const children = lines.flatMap((line) => [new Paragraph(line), new Paragraph("")]);
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  write("c.json", {
    "[Anschrift]": "بقالة النور\nVenloer Str. 212\n50823 Köln",
    "[Datum]": "30.12.2026",
    "[Text]": text,
    "Mit freundlichen Grüßen": greeting,
  });
  await run(replaceText, "a.docx c.json b.docx");
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  // Only a `w:bidi` with the value 1 counts, so a paragraph where it is written as switched off is
  // taken as one that begins on the left.
  const fromRight = paragraphsIn(await file.part("word/document.xml"))
    .filter((one) => textOfParagraph(one) && /<w:bidi w:val="1"/.test(String(one)))
    .map(textOfParagraph);
  // The list must match in length and order, so it also says what stays on the left. In the Arabic
  // letter the address stays there although its first line is Arabic, while the date line and the
  // name of the sender turn with the letter although they have no Arabic word.
  expect(fromRight).toEqual(turned.map((start) => expect.stringContaining(start)));
});

test("a template's line keeps each amount beside its name, as the line runs", async () => {
  const { at, write, run, texts } = desk();
  const line = "{{a}} {{x}}, {{b}} {{y}}";
  const styles = { paragraphStyles: [{ id: "Arabic", name: "Arabic", paragraph: {} }] };
  const children = [new Paragraph(line), new Paragraph({ text: line, style: "Arabic" })];
  const template = await Packer.toBuffer(new Document({ styles, sections: [{ children }] }));
  const file = await OfficePackage.open(template, "a.docx");
  // The direction goes into the style alone. The two paragraphs have the same text and differ only
  // in that style, so the side on which the second one begins can be learnt only by following its
  // style.
  const inStyle = (await file.text("word/styles.xml")).replace(
    /(w:styleId="Arabic".*?)<\/w:style>/s,
    "$1<w:pPr><w:bidi/></w:pPr></w:style>",
  );
  file.write("word/styles.xml", inStyle);
  writeFileSync(at("a.docx"), await file.save());
  write("c.json", { a: "بقالة النور", x: "95,00 €", b: "مطعم الشام", y: "340,00 €" });
  await run(fillTemplate, "a.docx c.json b.docx");
  // In the line from the left each amount needs a mark, or it would be drawn into the Arabic words
  // and land beside the wrong name. In the line from the right the amounts follow their names
  // anyway, so nothing is added.
  expect(await texts("b.docx")).toEqual([
    "بقالة النور \u200e95,00 €, مطعم الشام \u200e340,00 €",
    "بقالة النور 95,00 €, مطعم الشام 340,00 €",
  ]);
});

test("a translated workbook compares with the new words, and names those in formulas that stayed", async () => {
  const { at, write, run } = desk();
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Bestellung");
  sheet.addRows([["Express"], ["ja"], ["nein"]]);
  const formulas = {
    B1: 'TEXT(COUNTIF(A2:A3,"<>JA"),"0")',
    B2: 'IF(A2="ja","eilig","")',
    B3: 'COUNTIF(A1:A3,"Expr*")',
    // The code of a format, and the name of a sheet.
    B4: `TEXT(1,"ja")&'"ja"'!A1`,
  };
  for (const [cell, formula] of Object.entries(formulas)) sheet.getCell(cell).value = { formula };
  // Excel keeps the whole list of choices in one quoted text, parted by commas. Each choice has to
  // be looked up by itself, not the text as one.
  sheet.getCell("A2").dataValidation = { type: "list", formulae: ['"ja,nein,offen"'] };
  const style = { font: { bold: true } };
  const rules = [{ type: "expression" as const, formulae: ['$A2="ja"'], priority: 1, style }];
  sheet.addConditionalFormatting({ ref: "A2:A3", rules });
  await workbook.xlsx.writeFile(at("a.xlsx"));
  write("c.json", { Express: "Urgent", ja: "yes", nein: "no", eilig: "urgent" });
  // Texts that stay are told with their cell. "Expr*" is a pattern and not the word Express
  // itself, and "offen" has no entry among the changes. The format code in B4 is not reported,
  // since it is no word to translate.
  expect(await run(replaceText, "a.xlsx c.json b.xlsx")).toMatchObject({
    ok: true,
    textsLeftInFormulas: { "Expr*": "Bestellung!B3", offen: "Bestellung!A2" },
    sheetsNotRenamed: ["Bestellung"],
  });
  const made = (await new ExcelJS.Workbook().xlsx.readFile(at("b.xlsx"))).getWorksheet("Bestellung");
  // "<>JA" becomes "<>yes": the operator stays and the word is matched without regard to case, as
  // Excel compares it. In B2 both the compared word and the shown one change. If only the cells
  // changed, the formulas would compare with words that are gone.
  expect(Object.keys(formulas).map((cell) => made?.getCell(cell).formula)).toEqual([
    'TEXT(COUNTIF(A2:A3,"<>yes"),"0")',
    'IF(A2="yes","urgent","")',
    formulas.B3,
    formulas.B4,
  ]);
  expect(made?.getCell("A2").dataValidation.formulae).toEqual(['"yes,no,offen"']);
  const { conditionalFormattings } = made as unknown as { conditionalFormattings: unknown };
  // The backslashes come from `JSON.stringify`, which escapes the quotation marks within the
  // formula. The formula itself reads $A2="yes".
  expect(JSON.stringify(conditionalFormattings)).toContain('$A2=\\"yes\\"');
});

test("a sheet that becomes Arabic begins on the right, where its title has room", async () => {
  const { at, write, run } = desk();
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Preise");
  sheet.addRows([["Preisliste"], ["Treppenhaus", 12]]);
  // The side is set on the cell itself, so turning the sheet is not enough. In a sheet from the
  // right, column A stands at the right edge, and a long title that is aligned left would run
  // towards that edge instead of over the empty cells.
  sheet.getCell("A1").alignment = { horizontal: "left" };
  await workbook.xlsx.writeFile(at("de.xlsx"));
  write("ar.json", { Preisliste: "قائمة الأسعار", Treppenhaus: "الدرج" });
  write("de.json", { "قائمة الأسعار": "Preisliste", الدرج: "Treppenhaus" });
  await run(replaceText, "de.xlsx ar.json ar.xlsx --language ar");
  await run(replaceText, "ar.xlsx de.json back.xlsx --language de");
  const looks = ["ar.xlsx", "back.xlsx"].map(async (name) => {
    const made = (await new ExcelJS.Workbook().xlsx.readFile(at(name))).getWorksheet("Preise");
    return [made?.views[0]?.rightToLeft, made?.getCell("A1").alignment];
  });
  expect(await Promise.all(looks)).toMatchObject([
    [true, { horizontal: "right", readingOrder: "rtl" }],
    [false, { horizontal: "left" }],
  ]);
});

test("a number that stands turned in a file of another program is told, and mended by naming it again", async () => {
  const { at, write, run, texts } = desk();
  const line = new Paragraph("Rechnung / فاتورة 2027-003");
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children: [line] }] })));
  // Old and new are the same words. Such an entry must not be skipped as no change, because naming
  // the number is how the caller says that it is one number and should be put in order.
  write("c.json", { "2027-003": "2027-003" });
  const told = (name: string) => numbersInText(readFileSync(at(name)), name);
  expect(await told("a.docx")).toMatchObject({ numbersTurned: { texts: ["Rechnung / فاتورة 2027-003"] } });
  // Both rounds start from a.docx, so the tracked one does not profit from what the plain one
  // mended. The texts must be equal, which also shows that struck words are not read as part of
  // the line.
  for (const tracked of ["", " --track Anna"]) {
    await run(replaceText, `a.docx c.json b.docx${tracked}`);
    expect(await texts("b.docx")).toEqual(["Rechnung / فاتورة \u200e2027-003"]);
    expect(await told("b.docx")).toBe(false);
  }
  // Nothing but its name tells that it is one number.
  const room = new Paragraph({ text: "الغرفة 12 34 في الطابق", bidirectional: true });
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children: [room] }] })));
  write("c.json", { "12 34": "12 34" });
  for (const tracked of ["", " --track Anna"]) {
    await run(replaceText, `a.docx c.json b.docx${tracked}`);
    // The two groups are bound by a no-break blank and get one mark in front, so they are laid out
    // as one number.
    expect(await texts("b.docx")).toEqual(["الغرفة \u200e12\u00a034 في الطابق"]);
  }
});

test("of an old letter's fees and telephone number the agent is asked which is one number, and only that one is mended", async () => {
  const { at, write, run, texts } = desk();
  const line = "رسوم 1447 للأحياء على التوالي 2150 2875 3640 والهاتف 966 53 904 1175";
  const children = [
    new Paragraph({ bidirectional: true, children: [new TextRun({ text: line, rightToLeft: true })] }),
  ];
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  const told = (name: string) => numbersInText(readFileSync(at(name)), name);
  // This builds the part of the message that names the unclear rows. Each is given in both
  // readings, as one number with blanks and as several with Arabic commas: "2150 2875 3640 or
  // 2150، 2875، 3640".
  const isAsked = (...rows: string[]) => ({
    numbersUnclear: expect.stringContaining(
      `: ${rows.map((row) => `${row} or ${row.replaceAll(" ", "، ")}`).join("; ")}. Several are right`,
    ),
  });
  expect(await told("a.docx")).toEqual(isAsked("2150 2875 3640", "966 53 904 1175"));
  write("c.json", { "966 53 904 1175": "966 53 904 1175", 1447: "1448" });
  const changed = await run(replaceText, "a.docx c.json b.docx");
  // The fees are still unclear but were not touched by this change, so the answer does not ask
  // about them. Asking for the whole file is left to `numbersInText`, which does so below.
  expect(changed).not.toHaveProperty("numbersUnclear");
  // The telephone number was named and is now bound as one. The fees keep their plain blanks,
  // since nobody has said what they are, and 1447 simply becomes 1448.
  expect(await texts("b.docx")).toEqual([
    "رسوم 1448 للأحياء على التوالي 2150 2875 3640 والهاتف \u200e966\u00a053\u00a0904\u00a01175",
  ]);
  expect(await told("b.docx")).toEqual(isAsked("2150 2875 3640"));
  // What is written anew is one number until the agent says otherwise.
  write("c.json", { "2150 2875 3640": "2265 2990 3785" });
  for (const tracked of ["", " --track Anna"]) {
    expect(await run(replaceText, `a.docx c.json b.docx${tracked}`)).toMatchObject({
      numbersUnclear: expect.stringContaining(": 2265 2990 3785 or 2265، 2990، 3785. Where they are several"),
    });
    // The source is a.docx again and not the mended b.docx, so the telephone number at the end
    // still has its plain blanks and no mark.
    expect((await texts("b.docx")).join()).toMatch(/\u200e2265\u00a02990\u00a03785 والهاتف 966 53 904 1175$/);
  }
});

test("several numbers with Arabic commas run from the right also alone in a cell, whoever fills it", async () => {
  const { at, write, run } = desk();
  const listed = "4125، 3870، 3515";
  write("a.md", `| البند | القيم |\n|---|---|\n| الأقساط | ${listed} |`);
  await run(makeWordDocument, "a.md a.docx");
  // The form has one paragraph to be filled and one to be replaced, each with nothing but numbers.
  // There are no Arabic letters in the paragraph from which a direction could be taken.
  const children = ["{{fees}}", "أو", "345، 1280"].map(
    (text) => new Paragraph({ bidirectional: true, children: [new TextRun(text)] }),
  );
  writeFileSync(at("form.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  write("data.json", { fees: listed });
  await run(fillTemplate, "form.docx data.json filled.docx");
  write("c.json", { "345، 1280": listed });
  await run(replaceText, "form.docx c.json changed.docx");
  for (const name of ["a.docx", "filled.docx", "changed.docx"]) {
    const file = await OfficePackage.open(readFileSync(at(name)), name);
    const paragraphs = paragraphsIn(await file.part("word/document.xml"));
    const own = paragraphs.find((one) => textOfParagraph(one) === listed);
    // In Word's files such an element switches its property on when it has no value, and 0 or
    // false switches it off. A missing value becomes the empty text, which counts as on.
    const isOn = (kind: string) =>
      own && elementsIn(own, kind).map((one) => !/^(?:0|false)$/.test(one.getAttribute("w:val") ?? ""));
    // The name stands in the comparison so that a failure tells which file it was. Each list must
    // have exactly one entry, and a paragraph that was not found gives undefined and fails too.
    expect([name, isOn("bidi"), isOn("rtl")]).toEqual([name, [true], [true]]);
  }
  // Without the commas the same figures are only 4125 3870 3515, which could be one number or
  // three, so the command has to ask.
  write("data.json", { fees: listed.replaceAll("،", "") });
  expect(await run(fillTemplate, "form.docx data.json filled.docx")).toMatchObject({
    numbersUnclear: expect.stringContaining(`4125 3870 3515 or ${listed}`),
  });
});

test("in tracked changes a corrected number is written again as a whole, and so is one that is named again", async () => {
  const { at, write, run, texts } = desk();
  const lines = ["رقم المختبر 7201234 وكتلته 9.11×10^-31 kg تقريبًا.", "فاتورة 2027-003 والشحنة -5 C هنا."];
  const children = lines.map(
    (text) => new Paragraph({ bidirectional: true, children: [new TextRun({ text, rightToLeft: true })] }),
  );
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  // Three kinds of change: one adds digits in front of a number, one alters only a part of a
  // measure, and one names a number without altering it. The -5 C is not named and must stay out
  // of the marks.
  write("c.json", { "7201234": "02-7201234", "10^-31": "10⁻³¹", "2027-003": "2027-003" });
  write("none.json", {});
  await run(replaceText, "a.docx c.json tracked.docx --track Anna");
  const file = await OfficePackage.open(readFileSync(at("tracked.docx")), "tracked.docx");
  const text = await file.part("word/document.xml");
  const marked = (kind: string) => elementsIn(text, kind).map((one) => one.textContent);
  // The marks are joined without a gap: 7201234, then 9.11×10^-31 kg, then 2027-003. Although only
  // 10^-31 was named, the whole measure with its unit is struck and written again, so that no
  // number is split between an old run and a new one.
  expect(marked("del").join("")).toBe("72012349.11×10^-31 kg2027-003");
  expect(marked("ins").join("").replaceAll("\u200e", "")).toBe("02-72012349.11×10⁻³¹ kg2027-003");
  await run(replaceText, "tracked.docx none.json final.docx --final");
  expect((await texts("final.docx"))[0]).toMatch(/ \u200e02-\S*7201234 .* \u200e9.11×/);
  await run(replaceText, "tracked.docx none.json back.docx --reject Anna");
  // Rejecting must give the former lines letter by letter, so no direction sign or no-break blank
  // may remain outside the marks.
  expect(await texts("back.docx")).toEqual(lines);
});

test("the headings of a table that becomes Arabic stay above its figures", async () => {
  const { at, write, run } = desk();
  write("a.md", "| Ware | Preis |\n|---|---:|\n| Tee | 12,50 |");
  write("c.json", { Ware: "الصنف", Preis: "السعر", Tee: "شاي" });
  await run(makeWordDocument, "a.md a.docx");
  await run(replaceText, "a.docx c.json b.docx");
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const sides = paragraphsIn(await file.part("word/document.xml"))
    .filter(textOfParagraph)
    .map((one) => ["bidi", "jc"].map((name) => elementsIn(one, name)[0]?.getAttribute("w:val")));
  // A line that begins on the right, and a figure that stands there.
  const [begins, stands] = [
    ["1", undefined],
    [undefined, "right"],
  ];
  // The cells come row by row: two headings, the name, the figure. In a paragraph from the right,
  // Word takes the alignment "right" as its far side, which is the left. The heading over the
  // prices therefore has to lose its alignment to stand above a figure that keeps its own.
  expect(sides).toEqual([begins, begins, begins, stands]);
});

test("words of a workbook outside its cells are translated too, or named as left", async () => {
  const { at, write, run } = desk();
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("S");
  sheet.addRow(["Menge", 20]);
  sheet.getCell("B1").numFmt = '0" Stück";"€" 0';
  // In a header, &L and &R open the left and the right part, a quoted name sets the font, a number
  // sets the size, && is one ampersand and &P the page. Only what remains between these codes is
  // text for a reader.
  sheet.headerFooter = { oddHeader: '&L&"Arial,Bold"&12Obst && Gemüse&RSeite &P' };
  const help = { promptTitle: "Menge", prompt: 'Bitte "ganz"', showInputMessage: true };
  sheet.getCell("B1").dataValidation = { type: "whole", formulae: [1, 9], ...help };
  await workbook.xlsx.writeFile(at("a.xlsx"));
  write("c.json", { Menge: "Amount" });
  // The words are told as a reader sees them, without codes, so "Obst && Gemüse" is named with one
  // ampersand. The same form is then the key in the next table of changes, and the ampersand in
  // the new words has to be doubled again on writing.
  expect(await run(replaceText, "a.xlsx c.json b.xlsx --language en")).toMatchObject({
    notTranslated: ["Stück", "Obst & Gemüse", "Seite", 'Bitte "ganz"'],
  });
  write("d.json", { Stück: "pcs", "Obst & Gemüse": "5 fruits & more", Seite: "Page", Bitte: "Please" });
  await run(replaceText, "b.xlsx d.json c.xlsx --language en");
  const made = (await new ExcelJS.Workbook().xlsx.readFile(at("c.xlsx"))).getWorksheet("S");
  expect(made?.getCell("B1").numFmt).toBe('0" pcs";"€" 0');
  // A figure right behind a size would be part of it.
  expect(made?.headerFooter.oddHeader).toBe('&L&"Arial,Bold"&12 5 fruits && more&RPage &P');
  const expected = { promptTitle: "Amount", prompt: 'Please "ganz"' };
  expect(made?.getCell("B1").dataValidation).toMatchObject(expected);
  write("e.json", { Amount: "The amount that you would like to have" });
  // "Amount" stands in a cell and also as the title of the input message. Excel takes at most 32
  // characters in such a title, and the new words have 38, so the command refuses instead of
  // writing the file.
  expect(await run(replaceText, "c.xlsx e.json d.xlsx")).toMatchObject({ ok: false, error: "TOO_LONG" });
});

test("in a text of two languages each line begins on its side, also a short one and one that ends with a link", async () => {
  const { write, run, at } = desk();
  write("a.md", "Dauer: zwei Stunden\n\nAnmeldung: [Formular](https://a.example)\n\nKosten: keine");
  // The keys are the plain text of each line. In the new words, <1> and </1> show which of them
  // carry the link, and since both languages name it, the one link has to become two.
  write("c.json", {
    "Dauer: zwei Stunden": "Dauer: zwei Stunden\nالمدة: ساعتان ونصف الساعة تقريبًا",
    "Anmeldung: Formular": "Anmeldung: <1>Formular</1>\nالتسجيل: <1>الاستمارة</1>",
    "Kosten: keine": "Kosten: keine\nالتكلفة: مجانًا للجميع",
  });
  await run(makeWordDocument, "a.md a.docx");
  expect(await run(replaceText, "a.docx c.json b.docx")).toMatchObject({ ok: true });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const lines = paragraphsIn(await file.part("word/document.xml")).filter(textOfParagraph);
  const isTurned = (one: (typeof lines)[number]) => /<w:bidi w:val="1"/.test(String(one));
  // Each of the three values has a line break and becomes two paragraphs, which gives six. The
  // German one begins on the left and the Arabic one on the right, whatever the line before it
  // does.
  expect(lines.map(isTurned)).toEqual([false, true, false, true, false, true]);
  const links = elementsIn(await file.part("word/document.xml"), "hyperlink").map((one) => one.textContent);
  expect(links).toEqual(["Formular", "الاستمارة"]);
});

test("tracked changes into Arabic run from the right too, with each number in order, and back when they are rejected", async () => {
  const { at, write, run } = desk();
  write("a.md", "Call 079 555 0142 before you open the valve.\n\n| Pump | Power |\n|---|---|\n| Old | 5 |");
  write("c.json", {
    "Call 079 555 0142 before you open the valve.": "اتصل على 079 555 0142 قبل أن تفتح الصمام.",
    ...{ Pump: "مضخة", Power: "القدرة", Old: "قديمة" },
  });
  write("none.json", {});
  await run(makeWordDocument, "a.md a.docx");
  await run(replaceText, "a.docx c.json plain.docx");
  await run(replaceText, "a.docx c.json tracked.docx --track Anna");
  await run(replaceText, "tracked.docx none.json final.docx --final");
  await run(replaceText, "tracked.docx none.json back.docx --reject Anna");
  // This reduces a file to what a reader would notice: whether the table runs from the right, then
  // the direction and the words of each paragraph. No-break blanks are made plain, so they play no
  // part in the comparison.
  const linesOf = async (name: string) => {
    const part = await (await OfficePackage.open(readFileSync(at(name)), name)).part("word/document.xml");
    const [table] = elementsIn(part, "bidiVisual");
    return [
      table?.getAttribute("w:val"),
      ...paragraphsIn(part).map((one) => [
        elementsIn(one, "bidi")[0]?.getAttribute("w:val"),
        textOfParagraph(one).replaceAll("\u00a0", " "),
      ]),
    ];
  };
  const [table, line] = await linesOf("final.docx");
  expect([table, line]).toEqual(["1", ["1", "اتصل على \u200e079 555 0142 قبل أن تفتح الصمام."]]);
  // Accepting the tracked changes must lead to the same result as making them untracked,
  // directions included. Rejecting them, below, must lead back to the first file, so the direction
  // of lines and table has to be undone along with the words.
  expect(await linesOf("final.docx")).toEqual(await linesOf("plain.docx"));
  expect(await linesOf("back.docx")).toEqual(await linesOf("a.docx"));
});

test("sentences translated one by one stand apart as their script has it, in Word, tracked and on slides", async () => {
  const { at, write, run, texts } = desk();
  const changes = {
    "货物已发出。": "Die Ware ist versandt.",
    "请检查包装。": "Bitte prüfen Sie die Verpackung.",
    "（见附件）": "(siehe Anlage)",
    "他说：“可以。”": "Er sagte: „Gut.“",
    "电话：": "Telefon:",
  };
  const chinese = Object.keys(changes).join("");
  // Chinese sentences follow each other without a blank, German ones need one. The changes hold no
  // blanks at their edges, so these have to be added on the way out and taken away on the way
  // back.
  const german = Object.values(changes).join(" ");
  write("zh.json", changes);
  write("de.json", Object.fromEntries(Object.entries(changes).map(([old, fresh]) => [fresh, old])));
  write("a.md", `${chinese}030 123\n\n第一句。[^1]第二句。\n\n[^1]: 王，第5页`);
  write("deck.json", { slides: [{ title: "T", bullets: [`${chinese}030 123`] }] });
  await run(makeWordDocument, "a.md a.docx");
  await run(makePresentation, "deck.json a.pptx");
  for (const [name, options] of [
    ["a.docx", ""],
    ["a.docx", " --track Anna"],
    ["a.pptx", ""],
  ]) {
    await run(replaceText, `${name} zh.json de-${name}${options}`);
    expect(await texts(`de-${name}`)).toContain(`${german} 030 123`);
    // The way back starts from the translated file. In the tracked round that file still holds the
    // marks which the same author left on the way out, and the result must read like the first
    // text all the same.
    await run(replaceText, `de-${name} de.json zh-${name}${options}`);
    expect(await texts(`zh-${name}`)).toContain(`${chinese}030 123`);
  }
  write("signs.json", { "１２": "12", 二: "2", 〇: "0", "：": ":" });
  write("signs.md", "１２：30，二〇二二年");
  await run(makeWordDocument, "signs.md signs.docx");
  await run(replaceText, "signs.docx signs.json plain.docx");
  // Here a blank would be wrong although the script changes: the signs 二〇二二 are replaced one by
  // one and must close up to 2022, and 12 and 30 must stay tight around the colon.
  expect(await texts("plain.docx")).toContain("12:30，2022年");
  write("note.json", { "第一句。": "Satz eins.", "第二句。": "Satz zwei." });
  await run(replaceText, "a.docx note.json b.docx");
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  // Between the two sentences stands the sign of the footnote. The added blank belongs behind it,
  // before "Satz zwei.", so that the sign stays close to the sentence it ends.
  expect(await file.text("word/document.xml")).toMatch(
    />Satz eins\.<.*<w:footnoteReference.*> Satz zwei\.</s,
  );
});

test("a translation tells which words outgrow their boxes on slides, and which boxes stand in the order of the other side", async () => {
  const { at, write, run } = desk();
  const deck = new PptxGenJS();
  const slide = deck.addSlide();
  // The three boxes stand at 1, 3 and 5 on the same height and so form one row. The sentence and
  // the table are lower down and are no part of it.
  for (const [index, text] of ["Enquiry", "Quote", "Start-up"].entries())
    slide.addText(text, { x: 1 + 2 * index, y: 2, w: 1.5, h: 0.5, fontSize: 18 });
  slide.addText("We answer soon.", { x: 1, y: 4, w: 2, h: 0.5, fontSize: 18 });
  slide.addTable([[{ text: "Seal" }, { text: "Pump" }]], { x: 5, y: 4, w: 2, fontSize: 18 });
  writeFileSync(at("a.pptx"), (await deck.write({ outputType: "nodebuffer" })) as Buffer);
  write("de.json", {
    ...{ Enquiry: "Anfrage", Quote: "Angebotserstellung", "Start-up": "Start", Pump: "Kreiselpumpe" },
    ...{ "We answer soon.": "Wir antworten Ihnen so schnell, wie es uns möglich ist.", Seal: "Ring" },
  });
  const german = await run(replaceText, "a.pptx de.json de.pptx --language de-DE");
  expect(german.rowsFromOtherSide).toBeUndefined();
  // One warning for each of the three ways to outgrow: a single word wider than its box, a
  // sentence that may need more lines, and a word too wide for a table cell. "Anfrage", "Start"
  // and "Ring" fit and are not named.
  expect(german.warnings).toEqual([
    expect.stringMatching(/^Slide 1: "Angebotserstellung" is wider than its box/),
    expect.stringMatching(/^Slide 1: "Wir antworten .*" may have more lines/),
    expect.stringMatching(/^Slide 1: "Kreiselpumpe" is wider/),
  ]);
  write("ar.json", { Enquiry: "طلب", Quote: "عرض", "Start-up": "تشغيل", "We answer soon.": "نرد قريبًا." });
  const arabic = await run(replaceText, "a.pptx ar.json ar.pptx --language ar");
  expect(arabic.warnings).toBeUndefined();
  // The row is told from left to right, as the boxes still stand. An Arabic reader would begin at
  // the other end, with the last of them. For the German translation no such row is told, since
  // its reading side is the same.
  expect(arabic.rowsFromOtherSide.rows).toEqual(["Slide 1: طلب | عرض | تشغيل"]);
});

test("where a translation goes on, a forgotten sentence comes before those that were translated earlier", async () => {
  const { write, run } = desk();
  const earlier = ["Open the valve slowly.", "Check the pressure of the pump.", "The seal must be clean."];
  const forgotten = "Prüfen Sie den Druck der Anlage.";
  const changes = {
    "Öffnen Sie den Deckel der Pumpe.": "Open the cover of the pump.",
    "Reinigen Sie die Dichtung und den Filter.": "Clean the seal and the filter.",
    "Schließen Sie das Ventil.": "Close the valve.",
    "Die Anlage muss stehen.": "The system must be at rest.",
  };
  write("a.md", [...earlier, ...Object.keys(changes), forgotten].join("\n\n"));
  write("c.json", changes);
  await run(makeWordDocument, "a.md a.docx");
  const { notTranslated } = await run(replaceText, "a.docx c.json b.docx --language en-GB");
  // The forgotten sentence is the last of eight paragraphs, yet it has to come first. It is in the
  // language of the keys, while the three earlier ones are already in that of the new words; they
  // follow in the order of the document.
  expect(notTranslated).toEqual([forgotten, ...earlier]);
});
