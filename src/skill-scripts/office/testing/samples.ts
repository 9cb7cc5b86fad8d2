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
import { PDFDocument } from "pdf-lib";

/** Its places are cut into runs, as Word leaves them after an edit. */
export function sampleTemplate(): Promise<Buffer> {
  const line = (...runs: string[]) =>
    new Paragraph({ children: runs.map((text, at) => new TextRun({ text, bold: at === 0 })) });
  const row = (...cells: string[]) =>
    new TableRow({ children: cells.map((text) => new TableCell({ children: [line(text)] })) });
  const table = new Table({
    columnWidths: [4000, 2000],
    rows: [row("{{items.name}}", "{{items.amount}}"), row("Total", "{{total}}")],
  });
  const headers = { default: new Header({ children: [line("For {{customer.name}}")] }) };
  const children = [line("Dear {{cus", "tomer.", "name}}, you owe {{ total }}."), table];
  return Packer.toBuffer(new Document({ sections: [{ headers, children }] }));
}

/** A letterhead with an old letter in it, and a comment on that. */
export function sampleLetter(): Promise<Buffer> {
  const line = (text: string, heading?: "Heading1") =>
    new Paragraph({ heading, children: [new TextRun(text)] });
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
  const children = lines.map(
    (text) => new Paragraph({ alignment: "center", children: [new TextRun({ text, size: 44 })] }),
  );
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

export async function sampleForm(): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage([400, 300]), pdf.getForm()];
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
