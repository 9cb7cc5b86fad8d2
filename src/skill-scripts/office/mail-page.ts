/* A mail on paper, as a mail program prints it. */

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Document, ImageRun, LineRuleType, Packer, Paragraph, Tab, TextRun } from "docx";
import * as z from "zod";
import { asPrintedLine, blockDirections, directionOf } from "../../shared/text-direction/index.ts";
import { type Environment, runProgram, setting } from "../base/index.ts";
import { CJK_FONT, COLOURS, LATIN_FONT } from "./look.ts";
import { refusal } from "./office-call.ts";
import { inPoints, PAPERS, usualPaper } from "./paper.ts";
import { fitInto, loadPicture } from "./picture.ts";
import { lineOf, twips } from "./word/styles.ts";

export const MAILS = [".eml", ".msg"];

const LABELS = {
  en: { From: "From", To: "To", Cc: "Cc", Date: "Date", Subject: "Subject", files: "Attachments" },
  zh: { From: "发件人", To: "收件人", Cc: "抄送", Date: "日期", Subject: "主题", files: "附件" },
  ar: { From: "من", To: "إلى", Cc: "نسخة إلى", Date: "التاريخ", Subject: "الموضوع", files: "المرفقات" },
};

/** In points. */
const [LETTERS, LABEL_WIDTH, MARGIN] = [10.5, 80, 72];
const PIXELS_PER_POINT = 96 / 72;
/** Of the room between the margins: its line is a little higher. */
const MAX_PICTURE_HEIGHT = 0.95;

/** Of a picture. */
const MARK = /([\u{f0000}-\u{ffffd}])/u;

const mailSchema = z.object({
  fields: z.record(z.string(), z.string()),
  body: z.string(),
  attachments: z.array(z.string()),
  /** Each stands in the body where its mark does. The mail may say how many pixels wide. */
  pictures: z.array(z.object({ name: z.string(), file: z.string(), mark: z.string(), width: z.number() })),
});

const PICTURES_LEFT_OUT =
  'These pictures stand in the text of the mail, and the page has only their names, since they could not be read. Where one matters, save it with "$TOVIX_EXTRACT_SCRIPT" --attachments and add it as a page.';

/** A Word file, and what the agent must know of it. */
export async function pageOfMail(
  file: string,
  env: Environment,
): Promise<{ content: Buffer; toCheck: object }> {
  const paper = inPoints(PAPERS[usualPaper()]);
  const { mail, pictures, leftOut } = await readMail(file, paper, env);
  const locale = setting(env, "TOVIX_LOCALE") || "en";
  const labels = Object.entries(LABELS).find(([language]) => locale.startsWith(language))?.[1] ?? LABELS.en;
  const head = Object.entries(labels).flatMap(([name, label]): [string, string][] => {
    const text = name === "files" ? mail.attachments.join(", ") : (mail.fields[name] ?? "");
    return text.trim() ? [[label, name === "Date" ? dateInWords(text, locale) : text]] : [];
  });
  const lines = mail.body.trim().split(/\r?\n/);
  const directions = blockDirections(directionOf(mail.body), lines);
  const children = [
    ...head.map(([label, text], place) => headLine(label, text, place === head.length - 1)),
    ...lines.map(
      (line, place) =>
        new Paragraph({
          children: asPrintedLine([plain(line)], directions[place] ?? "ltr")
            .join("")
            .split(MARK)
            .map((piece) => pictures.get(piece) ?? new TextRun(piece)),
          bidirectional: directions[place] === "rtl",
          ...(hasPicture(line)
            ? // As high as the picture.
              { spacing: { line: 240, lineRule: LineRuleType.AUTO } }
            : // What is said of a picture stands on its page.
              { keepNext: hasPicture(lines.slice(place + 1).find((next) => next.trim())) }),
        }),
    ),
  ];
  const font = { ascii: LATIN_FONT, hAnsi: LATIN_FONT, cs: LATIN_FONT, eastAsia: CJK_FONT };
  const run = { font, size: 2 * LETTERS, color: COLOURS.text };
  const paragraph = { spacing: { after: 0, line: 276 } };
  const size = { width: twips(paper[0]), height: twips(paper[1]) };
  const side = twips(MARGIN);
  const margin = { top: side, bottom: side, left: side, right: side };
  const document = new Document({
    title: mail.fields.Subject ?? "",
    styles: { default: { document: { run, paragraph } } },
    sections: [{ properties: { page: { size, margin } }, children }],
  });
  return {
    content: await Packer.toBuffer(document),
    toCheck: leftOut.length > 0 ? { picturesLeftOut: { files: leftOut, note: PICTURES_LEFT_OUT } } : {},
  };
}

async function readMail(file: string, paper: readonly [width: number, height: number], env: Environment) {
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-mail-"));
  try {
    const read = await runProgram({ env, cwd: "." }, process.execPath, [script, "--mail", folder, file]);
    if (!read.ok) throw refusal("DAMAGED", `${file} cannot be read as a mail. ${read.stdout || read.stderr}`);
    const mail = mailSchema.parse(JSON.parse(read.stdout));
    const room = (side: number) => (side - 2 * MARGIN) * PIXELS_PER_POINT;
    const pictures = new Map<string, ImageRun | TextRun>();
    const leftOut: string[] = [];
    for (const { name, file, mark, width } of mail.pictures) {
      const picture = await loadPicture(file, file, folder).catch(() => null);
      if (!picture) leftOut.push(name);
      const run = picture
        ? new ImageRun({
            ...{ type: picture.type, data: picture.data },
            transformation: fitInto(
              picture,
              Math.min(width || picture.width, room(paper[0])),
              room(paper[1]) * MAX_PICTURE_HEIGHT,
            ),
          })
        : new TextRun(plain(`[${name}]`));
      pictures.set(mark, run);
    }
    return { mail, pictures, leftOut };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

function headLine(label: string, text: string, isLast: boolean): Paragraph {
  const width = twips(LABEL_WIDTH);
  const direction = directionOf(label);
  const own = asPrintedLine([plain(text)], direction).join("");
  return new Paragraph({
    children: [new TextRun({ text: label, bold: true }), new TextRun({ children: [new Tab(), own] })],
    bidirectional: direction === "rtl",
    indent: { start: width, hanging: width },
    spacing: { after: twips(isLast ? 14 : 2) },
    ...(isLast && { border: { bottom: lineOf(COLOURS.quiet, 6, 8) } }),
  });
}

const hasPicture = (line = "") => MARK.test(line);

/** XML takes no other signs that control a printer. */
const plain = (text: string) => text.replace(/(?!\t)\p{Cc}/gu, " ");

function dateInWords(sent: string, locale: string): string {
  const date = new Date(sent);
  if (Number.isNaN(date.getTime())) return sent;
  // The day before the month, and a clock of 24 hours, are read alike everywhere.
  const language = new Intl.Locale(locale === "en" ? "en-GB" : locale, { numberingSystem: "latn" });
  return date.toLocaleString(language, { dateStyle: "full", timeStyle: "short" });
}
