/*
 * Builds small Word files and a PDF form in memory and answers their bytes; nothing is written to
 * disk, and no state is shared between the builders. The template and the letters go through docx
 * and the form through pdf-lib. The contract is put together as raw WordprocessingML and zipped,
 * so its fields, bookmarks and numbering are exactly the strings given here, and the results
 * stored in its fields have to agree with its clauses by hand.
 */
import {
  CommentReference,
  Document,
  Header,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import JSZip from "jszip";
import { PDFDocument } from "pdf-lib";

/** Its places are cut into runs, as Word leaves them after an edit. */
export function sampleTemplate(): Promise<Buffer> {
  // Each argument becomes a run of its own, and only the first is bold, so neighbouring runs
  // differ in look as well.
  const line = (...runs: string[]) =>
    new Paragraph({ children: runs.map((text, at) => new TextRun({ text, bold: at === 0 })) });
  const row = (...cells: string[]) =>
    new TableRow({ children: cells.map((text) => new TableCell({ children: [line(text)] })) });
  const table = new Table({
    columnWidths: [4000, 2000],
    rows: [row("{{items.name}}", "{{items.amount}}"), row("Total", "{{total}}")],
  });
  const headers = { default: new Header({ children: [line("For {{customer.name}}")] }) };
  // {{customer.name}} is spread over three runs here, and its beginning is bold while the rest is
  // not. {{ total }} has blanks inside its braces, unlike the one in the table.
  const children = [line("Dear {{cus", "tomer.", "name}}, you owe {{ total }}."), table];
  return Packer.toBuffer(new Document({ sections: [{ headers, children }] }));
}

/** A letterhead with an old letter in it, and a comment on that. */
export function sampleLetter(): Promise<Buffer> {
  const line = (text: string, heading?: "Heading1") =>
    new Paragraph({ heading, children: [new TextRun(text)] });
  // The id has to be the one that CommentReference names below, and the fixed date keeps the
  // comment the same in each build.
  const comment = { id: 0, author: "Ann", date: new Date(0), children: [line("Secret remark")] };
  const letter = new Paragraph({ children: [new TextRun("Dear Mr Secret"), new CommentReference(0)] });
  const headers = { default: new Header({ children: [line("Brandt & Co")] }) };
  return Packer.toBuffer(
    new Document({
      title: "To Mr Secret",
      comments: { children: [comment] },
      sections: [{ headers, children: [line("Old heading", "Heading1"), letter] }],
    }),
  );
}

/** As people make them who know no styles. */
export function letterByHand(...lines: string[]): Promise<Buffer> {
  // Size counts half points, so 44 is 22 points. The look is set on the paragraph and its run,
  // with no heading style to tell a title by.
  const children = lines.map(
    (text) => new Paragraph({ alignment: "center", children: [new TextRun({ text, size: 44 })] }),
  );
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

/**
 * One page with two text fields, a dropdown and a checkbox, all left without a value; only "phone"
 * is required.
 */
export async function sampleForm(): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage([400, 300]), pdf.getForm()];
  // PDF measures y from the bottom edge, so "name" at 250 is the highest field and "phone" at 100
  // the lowest.
  const place = (y: number, width = 200) => ({ x: 100, y, width, height: 20 });
  form.createTextField("name").addToPage(page, place(250));
  const country = form.createDropdown("country");
  country.addOptions(["China", "Oman"]);
  country.addToPage(page, place(200));
  form.createCheckBox("newsletter").addToPage(page, place(150, 20));
  const phone = form.createTextField("phone");
  phone.enableRequired();
  phone.addToPage(page, place(100));
  return pdf.save();
}

/** Clauses such as 2, (b) and (ii), references to them and to a note, and one that is typed. */
export function sampleContract(): Promise<Uint8Array> {
  // The pieces below use the prefix w: without declaring it, so each part needs this root around
  // them.
  const inWord = (name: string, content: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`;
  const run = (content: string) => `<w:r>${content}</w:r>`;
  // Without xml:space="preserve" the blank at the end of "See " could be lost.
  const words = (text: string) => run(`<w:t xml:space="preserve">${text}</w:t>`);
  const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  // A complex field is a row of runs in this order: begin, instruction, separate, stored result,
  // end. Nothing computes `shown`, so it must be what the numbering gives.
  const field = (instruction: string, shown: string) =>
    `${mark("begin")}${run(`<w:instrText> ${instruction} \\h </w:instrText>`)}${mark("separate")}${words(shown)}${mark("end")}`;
  const simpleField = (instruction: string, shown: string) =>
    `<w:fldSimple w:instr="${instruction}">${words(shown)}</w:fldSimple>`;
  const place = (name: string, content: string) =>
    `<w:bookmarkStart w:id="${name.length}" w:name="${name}"/>${content}<w:bookmarkEnd w:id="${name.length}"/>`;
  const note = (id: number) => run(`<w:footnoteReference w:id="${id}"/>`);
  // Level 0 is the outermost, and numId 1 is the list that `lists` defines below.
  const clause = (level: number, content: string) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr></w:pPr>${content}</w:p>`;
  // Counted from 1, Fees is clause 2, Late is its (b), and "three" is (ii) below that, hence
  // 2(b)(ii) in full. The first "See" is itself in clause 2, so the relative \r leaves out the 2
  // and shows (b)(ii); the second is in clause 3 and asks for the whole number with \w, and for
  // "above" with \p.
  const clauses = [
    clause(0, words("Terms")),
    clause(1, words("Words.") + note(1)),
    // Word also lets one begin before its paragraph and end behind it.
    place("Fees", clause(0, words("Fees"))),
    clause(1, words("Pay all Fees. ")),
    clause(1, place("Late", words("Late")) + place("ofNote", note(2)) + words(":")),
    clause(2, words("two")),
    clause(2, place("deepest", words("three"))),
    clause(
      1,
      `${words("See ")}${field("REF Late \\r", "(b)")}${words(", ")}${simpleField("REF deepest \\r", "(b)(ii)")}${words(".")}`,
    ),
    clause(0, words("End")),
    clause(
      1,
      `${words("See ")}${field("REF Fees \\n \\* MERGEFORMAT", "2")}${words(", ")}${field("REF deepest \\w \\p", "2(b)(ii) above")}${words(", note ")}${field("NOTEREF ofNote", "2")}${words(", clause 2(b).")}`,
    ),
  ];
  // The place in this array is the level, and %1 to %3 stand for the count at each. Clause 2 is
  // printed as "2." while references to it show "2".
  const levels = [
    ["decimal", "%1."],
    ["lowerLetter", "(%2)"],
    ["lowerRoman", "(%3)"],
  ].map(
    ([format, text], level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const lists = `<w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`;
  // Ids run from 1, as note(1) and note(2) in the clauses expect. Each note also holds a field
  // that points to a bookmark in the main text.
  const notes = ["First", "Second"].map(
    (name, index) =>
      `<w:footnote w:id="${index + 1}"><w:p>${words(`${name}: `)}${field("REF Fees \\r", "2")}</w:p></w:footnote>`,
  );
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${clauses.join("")}</w:body>`))
    .file("word/numbering.xml", inWord("numbering", lists))
    .file("word/footnotes.xml", inWord("footnotes", notes.join("")))
    .generateAsync({ type: "uint8array" });
}
