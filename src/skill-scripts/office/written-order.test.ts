/*
 * Turns lines of mixed Arabic, numbers and foreign words into web pages, Word documents, slides
 * and workbooks, converts these to PDF and checks where each sign stands on the page. What is
 * compared is the place of the drawn glyphs, since the text in a file doesn't tell in which order
 * a reader sees it. Each test makes its files in a scratch folder, converts them, and only then
 * has linesIn gather the glyphs into lines from left to right. One list of lines serves both as
 * what is typed and as the source of what must be seen.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { type DrawnGlyph, followGlyphs } from "../../shared/pdf-glyphs/index.ts";
import type { Command } from "../base/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../base/testing/index.ts";
import { convertDocument } from "./convert-document.ts";
import { openPdf } from "./pdf/shown-pages.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { makePresentation } from "./slides/make-presentation.ts";
import { makeWordDocument } from "./word/make-document.ts";

/** A reader finds the parts of each one after the other, from the right. */
const LINES = [
  "هاتف المدرسة: | 06-5551234 | / | WhatsApp 079-5554321 | مساء",
  "الهاتف | 06 555 1234 | (WhatsApp) | أو | 079 555 4321",
  "هاتف | 06-5551234 | WA 079-5554321",
  "للمكتب | Tel.: +962 6 555 1234 | أو | 06-5551234",
  "هاتف المدرسة | 065341200 | / | WhatsApp 0795550011",
  "للاستفسار | WhatsApp 0795550011 | · | 065341200 | / | Fax 065341201",
  "القسط | 1500 | / | Bus 240",
  "ذكور / إناث: | 52 | / | 49",
  "ذكور - إناث - المجموع: | 9 | - | 8 | - | 17",
  "التاريخ: | 2/1/2027 | / | Date: 2 January 2027",
  "رقم | 2027-001 | / | No. 2027-001",
  "رقم العقد: | 2026/4471-09 | Ref. No. 12-B",
  "مستحقات | 2027-001 | USD 500",
  "الصفوف | 3-2 | و | 4-1 | مع | Class 3-2",
  "الصف | 3-2 | 15 | طالبا",
  "خذ | 1-0-2 | بعد الطعام | Concor 5 mg: 1-0-2",
  "الدوام | 08:30-14:00 | Sat-Wed",
  "المبلغ | 1,250.50 JOD | حتى | 15/01/2027",
  "الموقع | https://school.example/a/ | أو | info@school.example",
  "اطبع على ورق | A4 | من برنامج | Python 3.12.1",
  "من | 14/1/2027 | · | إلى | 21/1/2027 | · | Amman",
  "هاتف | ٠٦-٥٣٤٢٢١٠ | / | واتساب | +٩٦٢ ٧٩ ٥٥٥ ٤٣٢١",
  "الصف | ٣-٢ | يوم | ٦/١/٢٠٢٧ | أو | WhatsApp | ٠٧٩٥-١١٢-٣٤٠",
  "الصف | ٤-١",
];
/**
 * The bars only part what is read as one piece, and no file gets them.
 */
const typed = LINES.map((line) => line.replaceAll(" | ", " "));

/** Arabic letters have other shapes on a page, so any number of them is one sign here. */
const asShown = (line: string) =>
  line
    .replace(/[\s()\u200e\u200f\u202a-\u202e•]/g, "")
    .replace(/[\u2010\u2011]/g, "-")
    .replace(/(?:(?!\p{Nd})\p{sc=Arabic})+/gu, "#");
/**
 * The first part stands rightmost, so the parts are joined from the last to the first. A word,
 * "3-2", "15" and another word are thus expected as "#153-2#", spaces being dropped.
 */
const expected = LINES.map((line) => {
  // A part with an Arabic letter is turned sign by sign, so a colon typed behind its word lands on
  // the left, as ":#". Numbers and Latin words run from left to right within an Arabic line too,
  // so parts of these alone keep their order.
  const parts = line
    .split(" | ")
    .map((part) => (/(?!\p{Nd})\p{sc=Arabic}/u.test(part) ? [...part].reverse().join("") : part));
  return asShown(parts.reverse().join(""));
});

/** From left to right, as the eye sees them. */
async function linesIn(file: string, shown = asShown): Promise<string[]> {
  const { document, library } = await openPdf(readFileSync(file));
  const lines = new Map<string, DrawnGlyph[]>();
  for (let number = 1; number <= document.numPages; number += 1) {
    const page = await document.getPage(number);
    followGlyphs(await page.getOperatorList(), page, library, (glyph) => {
      // Glyphs of one line may differ a little in height, so heights are gathered in steps of 4:
      // from 98 to just under 102 all give 25. The page's number keeps lines at the same height on
      // two pages apart.
      const place = `${number} ${Math.round(glyph.y / 4)}`;
      lines.set(place, [...(lines.get(place) ?? []), glyph]);
    });
  }
  await document.destroy();
  // Lines come in the order in which their first glyph was drawn, which need not be from top to
  // bottom. Callers may ask which lines there are, but not which one follows another.
  return [...lines.values()].map((glyphs) => {
    const sorted = glyphs.toSorted((one, other) => one.left - other.left);
    // NFKC turns the joined shapes and ligatures of Arabic letters back into plain letters before
    // the line is compared.
    return shown(sorted.map(({ text }) => text.normalize("NFKC")).join(""));
  });
}

test.skipIf(lacksPrograms("soffice", "chromium"))(
  "numbers, foreign words and their marks stand among Arabic words as they were written, on each kind of page (needs LibreOffice and Chromium)",
  async () => {
    const cwd = scratchFolder();
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    const write = (name: string, content: string | object) =>
      writeFileSync(path.join(cwd, name), typeof content === "string" ? content : JSON.stringify(content));
    // A command that doesn't answer with ok stops the test here, and not later as a line that
    // can't be found.
    const run = async (command: Command, ...args: string[]) =>
      expect(JSON.parse((await runCommand(command, { cwd, args, env })).stdout)).toMatchObject({ ok: true });

    const page = (attributes: string, lines: string[]) =>
      `<!doctype html><meta charset="utf-8"><style>p { margin: 0; height: 24px }</style><body ${attributes}>${lines.map((line) => `<p>${line}</p>`).join("\n")}`;
    // Every second word becomes bold and follows a line end with spaces, so the order must also
    // hold across the borders of elements.
    const inPieces = typed.map((line) => line.replace(/(\S+) (\S+)/g, "$1\n  <b>$2</b>"));
    write("right.html", page('dir="rtl"', inPieces));
    // Nothing here names a direction, and HTML then runs from left to right, yet the same lines
    // are expected as from the page above.
    write("unset.html", page("", typed));
    write("letter.md", typed.join("\n\n"));
    await run(makeWordDocument, "letter.md", "letter.docx");
    const slides = [typed.slice(0, 7), typed.slice(7, 14), typed.slice(14)].map((bullets) => ({
      title: "المدرسة",
      bullets,
    }));
    // The label has Arabic digits, so the second check below covers it as well.
    const chart = { type: "column", labels: [typed.at(-1)], series: [{ name: "عدد", values: [25] }] };
    write("talk.json", { title: "المدرسة", slides: [...slides, { title: "الصفوف", chart }] });
    await run(makePresentation, "talk.json", "talk.pptx");
    // The title is the heading of the sheet before, and the first sheet takes the last one, as
    // at(-1) gives it. Each line is so tried in both places.
    const sheets = typed.map((heading, index) => ({
      ...{ name: `جدول ${index + 1}-1`, title: typed.at(index - 1), heading },
      ...{ columns: [{ header: "الاسم", width: 90 }], rows: [["سامر"]] },
    }));
    write("lists.json", { sheets });
    await run(makeWorkbook, "lists.json", "lists.xlsx");
    const files = ["right.html", "unset.html", "letter.docx", "talk.pptx", "lists.xlsx"];
    for (const file of files) await run(convertDocument, file, `${file}.pdf`);

    for (const file of files) {
      const lines = await linesIn(path.join(cwd, `${file}.pdf`));
      // This lets further lines pass, such as titles of slides, and so would miss a wrong copy
      // beside a right one. The check after it goes the other way: whatever is shown with Arabic
      // digits must be among the expected lines.
      expect(lines, file).toEqual(expect.arrayContaining(expected));
      // Also above each sheet, and below the chart.
      expect(expected, file).toEqual(expect.arrayContaining(lines.filter((line) => /[٠-٩]/.test(line))));
    }
    // An office program fills in the name of a sheet below it, and would turn its number.
    expect(await linesIn(path.join(cwd, "lists.xlsx.pdf"))).not.toContainEqual(
      expect.stringMatching(/^1-\d+#/),
    );
  },
  120_000,
);

test.skipIf(lacksPrograms("soffice"))(
  "a number with dashes stays in one piece on Arabic notices and slides, wherever their lines end (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const numbers = ["02-724-5130", "٠٢-٧٢٤-٥١٣٠", "WhatsApp 079-555-4321", "٢-١"];
    // The first word grows from 1 to 30 letters, which moves the number along bit by bit until
    // some line ends within or beside it.
    const lines = numbers.flatMap((number) =>
      Array.from({ length: 30 }, (_, length) => `${"ا".repeat(length + 1)} كلمة في هذا السطر مع ${number}`),
    );
    const slides = lines.map((line) => ({ title: "هاتف", bullets: [line] }));
    writeFileSync(path.join(cwd, "a.md"), `---\nsize: 30\n---\n${lines.join("\n\n")}`);
    writeFileSync(path.join(cwd, "a.json"), JSON.stringify({ title: "المدرسة", slides }));
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    await runCommand(makePresentation, { cwd, args: ["a.json", "a.pptx"] });
    for (const file of ["a.docx", "a.pptx"]) {
      await runCommand(convertDocument, { cwd, args: [file, `${file}.pdf`], env: process.env });
      const shown = await linesIn(path.join(cwd, `${file}.pdf`));
      // "WhatsApp" may stay on the line before, so only the digits and dashes are sought. A number
      // cut at a dash is found in neither of its lines, and its count falls below 30.
      const whole = numbers.map(
        (number) => shown.filter((line) => line.includes(number.replace("WhatsApp ", ""))).length,
      );
      expect(whole, file).toEqual(numbers.map(() => 30));
    }
  },
  120_000,
);

test.skipIf(lacksPrograms("soffice"))(
  "a bracket stays with the number or the foreign word behind it, wherever an Arabic line ends (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // The last one is bold inside its brackets, so bracket and number differ in look.
    const texts = ["(2026/2027)", "(6:45 صباحا)", "«Excel»", "(**٢٠٢٦**)"];
    const lines = texts.flatMap((text) =>
      Array.from({ length: 30 }, (_, length) => `${"ا".repeat(length + 1)} كلمة في هذا السطر مع ${text}`),
    );
    writeFileSync(path.join(cwd, "a.md"), `---\nsize: 30\n---\n${lines.join("\n\n")}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    // Only spaces go here, since asShown would also drop the brackets that this test is about.
    const shown = await linesIn(path.join(cwd, "a.pdf"), (line) => line.replace(/\s/g, ""));
    // An Arabic line begins on the right. The page's own number stands below.
    const apart = shown.filter((line) => /[\p{Nd}\p{sc=Latin}]$/u.test(line) && !/^\d+\/\d+$/.test(line));
    // A line with a digit or Latin letter at its right edge begins with it, so its bracket was
    // left on the line before. The count guards against a file that shows too little, for which an
    // empty list would prove nothing.
    expect([shown.length > lines.length, apart]).toEqual([true, []]);
  },
  120_000,
);
