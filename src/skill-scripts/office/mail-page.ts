/* A mail on paper, as a mail program prints it. */

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Document, ImageRun, LineRuleType, Packer, Paragraph, Tab, TextRun } from "docx";
import * as z from "zod";
import { asPrintedLine, blockDirections, directionOf } from "../../shared/text-direction/index.ts";
import { decodePercents } from "../../shared/values/index.ts";
import { escapeXml } from "../../shared/xml-text/index.ts";
import { type Environment, runProgram, setting } from "../base/index.ts";
import { fitPictures, showMail } from "../web/in-page/mail-on-page.ts";
import { lettersShownAsBoxes } from "../web/in-page/missing-letters.ts";
import { keepNumbersWhole, NUMBER_IN_GROUPS } from "../web/in-page/whole-numbers.ts";
import { sayLanguages } from "./language-of-text.ts";
import { CJK_FONT, COLOURS, LATIN_FONT } from "./look.ts";
import { refusal } from "./office-call.ts";
import { inPoints, PAPERS, usualPaper } from "./paper.ts";
import { lettersMissing } from "./pdf/missing-letters.ts";
import { fitInto, loadPicture, type Picture } from "./picture.ts";
import { fillPages, keepOrder, withPage } from "./web-page.ts";
import { lineOf, twips } from "./word/styles.ts";

/**
 * Compared with the dot and in small letters, as `extensionOf` gives an extension.
 */
export const MAILS = [".eml", ".msg"];

/**
 * The keys from From to Subject are also the names under which `readMail` looks into
 * `mail.fields`, and their order is that of the lines in the head. `files` is no field: it takes
 * the names of the attachments.
 */
const LABELS = {
  en: { From: "From", To: "To", Cc: "Cc", Date: "Date", Subject: "Subject", files: "Attachments" },
  zh: { From: "发件人", To: "收件人", Cc: "抄送", Date: "日期", Subject: "主题", files: "附件" },
  ar: { From: "من", To: "إلى", Cc: "نسخة إلى", Date: "التاريخ", Subject: "الموضوع", files: "المرفقات" },
};

/** In points. */
const [LETTERS, LABEL_WIDTH, MARGIN] = [10.5, 80, 72];
/** Many mails are 600 pixels wide, and those with a second layout for phones take it on a narrower page. */
const PRINTED_MARGIN = 42;
/**
 * CSS counts 96 pixels to the inch and paper 72 points, so a margin of 72 points takes 96 pixels.
 */
const PIXELS_PER_POINT = 96 / 72;
/** Of the room between the margins: its line is a little higher. */
const MAX_PICTURE_HEIGHT = 0.95;
/** Two photos stand on a page. */
const USUAL_PICTURE_HEIGHT = 0.47;
/** Of a page that is made smaller, so that a wide table fits on it. */
const LEAST_SCALE = 0.4;

/** Of a picture. */
const MARK = /([\u{f0000}-\u{ffffd}])/u;
/** To a picture that the mail brings along, in a tag or a style. The words of a mail may name one too. */
const REFERENCE =
  /(?<=(?:src|background)\s*=\s*["']?|url\(\s*(?:["']|&quot;)?)cid:([^\s"'<>)]+?)(?=&quot;|[\s"'<>)])/gi;

/**
 * What the extract script prints for `--mail`. A member that is missing or of another type makes
 * `parse` throw, so a change of that output has to be made here too.
 */
const mailSchema = z.object({
  fields: z.record(z.string(), z.string()),
  body: z.string(),
  html: z.string(),
  attachments: z.array(z.string()),
  /** Each stands where its mark does, or where the HTML names its id. The mail may say how many pixels wide. */
  pictures: z.array(
    z.object({ name: z.string(), file: z.string(), id: z.string(), mark: z.string(), width: z.number() }),
  ),
});

/**
 * A picture without its `file`: the folder that held it is gone when `readMail` returns, so the
 * bytes are kept in here.
 */
interface PictureOfMail {
  readonly name: string;
  readonly id: string;
  /**
   * One sign of the range in `MARK`. It is compared with a whole piece of the split text, so a
   * longer mark would never be found.
   */
  readonly mark: string;
  /**
   * In pixels, and 0 leaves it to the picture's own width. Only the Word file goes by it.
   */
  readonly width: number;
  /** Null for one that can't be read. */
  readonly picture: Picture | null;
}

const PICTURES_LEFT_OUT =
  'These pictures stand in the text of the mail, and the page has only their names, since they could not be read. Where one matters, save it with "$TOVIX_EXTRACT_SCRIPT" --attachments and add it as a page.';

const PAGES_LEFT_OUT =
  'These scans or faxes stand in the text of the mail, and of each only its first page is shown. Save them with "$TOVIX_EXTRACT_SCRIPT" --attachments, and add them whole with `merge` of edit_pdf.cjs.';

const CUT_OFF =
  "The mail is much wider than the paper, and the page lacks what stands on its right. Tell the user, or add that from the mail's text.";

const remotePictures = (count: number) =>
  `The page lacks ${count} of the mail's pictures, such as logos or advertisements: they lie in the internet, and loading them would tell the sender that the mail was opened. Tell the user where they matter.`;

/** Nothing is loaded, and no script runs. */
const EMPTY_PAGE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">`;

/** Of mail programs, for what the mail leaves open. Outlook gives each mail a kind of page of its own, which would begin below the head. */
const LOOK = `
@page { margin: ${PRINTED_MARGIN}pt !important }
* { page: auto !important }
html { background: white !important }
html, body { height: auto !important; min-height: 0 !important }
body { margin: 0; font: ${LETTERS}pt / 1.4 sans-serif }
img { break-inside: avoid }
blockquote[type=cite] { margin: 0; border-inline-start: 2px solid #${COLOURS.line}; padding-inline-start: 1em }
`;

/**
 * `:host` counts only within a shadow tree. An important rule in there wins over those of the page
 * around it, so the mail's own styles can't hide or restyle the head.
 */
const LOOK_OF_HEAD = `
:host { all: initial !important; display: block !important }
dl { display: grid; grid-template-columns: ${LABEL_WIDTH}pt 1fr; row-gap: 2pt; margin: 0 0 14pt; padding-bottom: 8pt;
  border-bottom: 0.75pt solid #${COLOURS.quiet}; font: ${LETTERS}pt / 1.3 sans-serif; color: #${COLOURS.text} }
dt { font-weight: bold }
dd { margin: 0; overflow-wrap: anywhere }
`;

/** A PDF with the mail as its recipients see it, and what the agent must know of it. */
export async function printMail(
  file: string,
  env: Environment,
): Promise<{ content: Buffer; toCheck: object }> {
  const { mail, head, pictures, toCheck } = await readMail(file, env);
  const format = usualPaper();
  // Of a paper of 595 by 842 points, (595 - 84) * 96 / 72 leaves about 681 pixels in width, and
  // 1010 in height.
  const [width, height] = roomOn(format, PRINTED_MARGIN);
  // The labels are ours, but the values come from whoever wrote the mail, so they are escaped
  // before they become HTML. That comes last, since the order of the signs is settled on the plain
  // text.
  const rows = head.map(
    ([label, text]) => `<dt>${label}</dt><dd>${escapeXml(printedValue(label, text))}</dd>`,
  );
  // All labels are of one language, so the first speaks for the whole list. The mail's text has a
  // direction of its own.
  const direction = directionOf(head[0]?.[0] ?? "");
  const viewport = { width: Math.floor(width), height: Math.floor(height) };
  // This keeps the mail's scripts from running, while `evaluate` still works for ours.
  return await withPage(env, { javaScriptEnabled: false, viewport }, async (page) => {
    // Must come before `showMail`: the policy in this page has to be in force when the mail's HTML
    // gets in, or its remote pictures would be loaded.
    await page.setContent(EMPTY_PAGE);
    const remote = await page.evaluate(showMail, {
      html: withPictures(mail.html, pictures),
      head: `<style>${LOOK_OF_HEAD}</style><dl dir="${direction}">${rows.join("")}</dl>`,
      look: LOOK,
      direction: directionOf(mail.body),
    });
    // The subject may hold quotes or line breaks, and as JSON it stays one string of the script.
    await page.evaluate(`document.title = ${JSON.stringify(mail.fields.Subject ?? "")}`);
    await sayLanguages(page);
    const letters = lettersMissing(await page.evaluate(lettersShownAsBoxes));
    await keepOrder(page, true);
    // Before anything is measured, since the mail may have other styles for print, and the widths
    // below must be those of the paper.
    await page.emulateMedia({ media: "print" });
    await page.evaluate(fitPictures, { width, height, usualHeight: height * USUAL_PICTURE_HEIGHT });
    await page.evaluate(keepNumbersWhole, NUMBER_IN_GROUPS);
    // Measured only after the pictures are fitted and the numbers kept whole, as both can change
    // how wide the page gets.
    const wholeWidth = await page.evaluate<number>("document.documentElement.scrollWidth");
    // With room for 681 pixels, a page of 1362 is printed at 0.5. One of 2000 would need 0.34, so
    // it is printed at 0.4 and `cutOff` tells of the rest. A narrow page is not made larger.
    const scale = Math.min(1, viewport.width / wholeWidth);
    const content = await page.pdf({ format, printBackground: true, scale: Math.max(LEAST_SCALE, scale) });
    // If `fillPages` fails, the PDF is still good as the browser printed it.
    return {
      content: await fillPages(content).catch(() => content),
      toCheck: {
        ...{ ...toCheck, ...letters },
        ...(remote > 0 && { picturesNotLoaded: remotePictures(remote) }),
        ...(scale < LEAST_SCALE && { cutOff: CUT_OFF }),
      },
    };
  });
}

/** Those whose place is not known stand below the text. */
function withPictures(html: string, pictures: readonly PictureOfMail[]): string {
  const shown = new Set<PictureOfMail>();
  // A reference may write the id with percent signs, so that `a%40b` names the picture `a@b`. One
  // that names no picture of the mail stays as it is, and one picture may be named several times.
  const placed = html.replace(REFERENCE, (reference, id: string) => {
    const named = pictures.find((one) => one.id && one.id === decodePercents(id));
    if (!named) return reference;
    shown.add(named);
    return addressOf(named);
  });
  const others = pictures.filter((one) => !shown.has(one));
  const imageOf = (one: PictureOfMail) => `<div><img src="${addressOf(one)}"></div>`;
  // The group in `MARK` makes `split` keep the marks as pieces of their own, so each can be
  // replaced where it stands.
  const written = placed.split(MARK).map((piece) => {
    if (!MARK.test(piece)) return piece;
    const marked = others.find(({ mark }) => mark === piece);
    // Taken out, so that it isn't added below the text again. A mark whose picture is already
    // shown, here or by its id, becomes nothing.
    if (marked) others.splice(others.indexOf(marked), 1);
    return marked ? imageOf(marked) : "";
  });
  return [...written, ...others.map(imageOf)].join("");
}

/**
 * Always a `data:` address, the only kind that the policy of `EMPTY_PAGE` lets an image have.
 */
function addressOf({ name, picture }: PictureOfMail): string {
  if (picture) {
    const type = picture.type === "jpg" ? "jpeg" : "png";
    return `data:image/${type};base64,${picture.data.toString("base64")}`;
  }
  // The name in brackets stands for a picture that can't be read. The width allows one em for each
  // sign and each bracket: 10em for `logo.png`. An SVG is XML, so a control sign left in the name
  // would spoil the whole image.
  const label = `<svg xmlns="http://www.w3.org/2000/svg" width="${name.length + 2}em" height="1.4em"><text y="1em" font-family="sans-serif">${escapeXml(plain(`[${name}]`))}</text></svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(label).toString("base64")}`;
}

/** A Word file with the plain words of the mail, and what the agent must know of it. */
export async function wordFileOfMail(
  file: string,
  env: Environment,
): Promise<{ content: Buffer; toCheck: object }> {
  const { mail, head, pictures, toCheck } = await readMail(file, env);
  const [width, height] = roomOn(usualPaper(), MARGIN);
  // By their marks, so that the pieces of a line can be looked up below. What finds nothing here
  // is written as text.
  const runs = new Map(
    pictures.map(({ name, mark, picture, width: wanted }): [string, ImageRun | TextRun] => {
      if (!picture) return [mark, new TextRun(plain(`[${name}]`))];
      // The mail's wish counts before the picture's own width, but neither goes beyond the
      // margins: with room for 601 pixels, one of 1200 gets 601.
      const widest = Math.min(wanted || picture.width, width);
      const transformation = fitInto(picture, widest, height * MAX_PICTURE_HEIGHT);
      return [mark, new ImageRun({ type: picture.type, data: picture.data, transformation })];
    }),
  );
  const lines = mail.body.trim().split(/\r?\n/);
  // One direction for each line, by the same index, so `lines` must not be filtered or joined
  // after this.
  const directions = blockDirections(directionOf(mail.body), lines);
  const children = [
    ...head.map(([label, text], place) => headLine(label, text, place === head.length - 1)),
    ...lines.map(
      (line, place) =>
        new Paragraph({
          children: asPrintedLine([plain(line)], directions[place] ?? "ltr")
            .join("")
            .split(MARK)
            .map((piece) => runs.get(piece) ?? new TextRun(piece)),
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
  // Word counts the size of letters in halves of a point, so 10.5 becomes 21.
  const run = { font, size: 2 * LETTERS, color: COLOURS.text };
  // In 240ths of a line: 276 is 1.15 lines.
  const paragraph = { spacing: { after: 0, line: 276 } };
  const paper = inPoints(PAPERS[usualPaper()]);
  const size = { width: twips(paper[0]), height: twips(paper[1]) };
  const side = twips(MARGIN);
  const margin = { top: side, bottom: side, left: side, right: side };
  const document = new Document({
    title: mail.fields.Subject ?? "",
    styles: { default: { document: { run, paragraph } } },
    sections: [{ properties: { page: { size, margin } }, children }],
  });
  return { content: await Packer.toBuffer(document), toCheck };
}

/**
 * Both forms of the mail start here. The extract script runs as a process of its own, puts the
 * pictures into a temporary folder and prints the rest as JSON. Whatever is needed from that
 * folder must be loaded before this returns.
 */
async function readMail(file: string, env: Environment) {
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-mail-"));
  try {
    const read = await runProgram({ env, cwd: "." }, process.execPath, [script, "--mail", folder, file]);
    // The script's own words are passed on, and what it printed as an error only where its answer
    // is empty.
    if (!read.ok) throw refusal("DAMAGED", `${file} cannot be read as a mail. ${read.stdout || read.stderr}`);
    const mail = mailSchema.parse(JSON.parse(read.stdout));
    // Awaited within the `try`, or the folder would be removed while pictures are still being
    // read. One that fails becomes null and is reported, and the mail is printed all the same.
    const pictures: PictureOfMail[] = await Promise.all(
      mail.pictures.map(async ({ file, ...one }) => ({
        ...one,
        picture: await loadPicture(file, file, folder).catch(() => null),
      })),
    );
    const locale = setting(env, "TOVIX_LOCALE") || "en";
    // By the start of the locale, so `zh-CN` takes the labels of `zh`. Any without labels gets the
    // English ones.
    const labels = Object.entries(LABELS).find(([language]) => locale.startsWith(language))?.[1] ?? LABELS.en;
    const head = Object.entries(labels).flatMap(([name, label]): [string, string][] => {
      const text = name === "files" ? mail.attachments.join(", ") : (mail.fields[name] ?? "");
      // A field that is missing or blank gets no line, so the head may even be empty.
      return text.trim() ? [[label, name === "Date" ? dateInWords(text, locale) : text]] : [];
    });
    const files = pictures.filter(({ picture }) => !picture).map(({ name }) => name);
    const scans = pictures.filter(({ picture }) => picture?.isFirstOf).map(({ name }) => name);
    const toCheck = {
      ...(files.length > 0 && { picturesLeftOut: { files, note: PICTURES_LEFT_OUT } }),
      ...(scans.length > 0 && { pagesLeftOut: { files: scans, note: PAGES_LEFT_OUT } }),
    };
    return { mail, head, pictures, toCheck };
  } finally {
    // Also after a refusal, since the folder holds pictures from the user's mail.
    await rm(folder, { recursive: true, force: true });
  }
}

/** In pixels. */
const roomOn = (paper: keyof typeof PAPERS, margin: number) =>
  inPoints(PAPERS[paper]).map((side) => (side - 2 * margin) * PIXELS_PER_POINT) as [number, number];

/**
 * A value is ordered by its label's direction and not by its own, as both stand on one line.
 */
const printedValue = (label: string, text: string) =>
  asPrintedLine([plain(text)], directionOf(label)).join("");

/**
 * The hanging indent puts the label at the margin and the tab 80 points further in, where a long
 * value also goes on in its next lines.
 */
function headLine(label: string, text: string, isLast: boolean): Paragraph {
  const width = twips(LABEL_WIDTH);
  return new Paragraph({
    children: [
      new TextRun({ text: label, bold: true }),
      new TextRun({ children: [new Tab(), printedValue(label, text)] }),
    ],
    bidirectional: directionOf(label) === "rtl",
    indent: { start: width, hanging: width },
    spacing: { after: twips(isLast ? 14 : 2) },
    ...(isLast && { border: { bottom: lineOf(COLOURS.quiet, 6, 8) } }),
  });
}

/**
 * Without a line, as after the last one, there is no picture. `MARK` has no `g` flag, so `test`
 * keeps no place between calls.
 */
const hasPicture = (line = "") => MARK.test(line);

/** XML takes no other signs that control a printer. */
const plain = (text: string) => text.replace(/(?!\t)\p{Cc}/gu, " ");

/**
 * A date that can't be parsed is shown as the mail has it.
 */
function dateInWords(sent: string, locale: string): string {
  const date = new Date(sent);
  if (Number.isNaN(date.getTime())) return sent;
  // The day before the month, and a clock of 24 hours, are read alike everywhere.
  const language = new Intl.Locale(locale === "en" ? "en-GB" : locale, { numberingSystem: "latn" });
  // In the time zone of this computer, not the sender's: 23:30 UTC is 00:30 of the next day one
  // hour further east.
  return date.toLocaleString(language, { dateStyle: "full", timeStyle: "short" });
}
