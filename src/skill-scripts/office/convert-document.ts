/*
 * Turns documents into files of one chosen format, mostly through LibreOffice, and gathers hints
 * on what the results may lack. Each pair of source and output becomes a Conversion whose content
 * is first prepared for its target: for a PDF, photos, mails and web pages are printed at once,
 * and forPrint mends Word files. printWholeRows then adapts workbooks that are to be printed, one
 * batch converts what still needs it, and withLastRows may print a workbook a second time. The
 * steps share the Conversion objects and keep adding to their toCheck, which write finally merges
 * into the answer for each file.
 */
import { scanSheet } from "../../shared/sheet-cells/index.ts";
import type { Environment } from "../base/index.ts";
import { withoutCropped } from "./cropped-pictures.ts";
import { convertTogether, DRAFT_LIMIT_MS, timeLimitMs } from "./libre-office.ts";
import { noteSources } from "./made-files.ts";
import { MAILS, printMail, wordFileOfMail } from "./mail-page.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "./office-call.ts";
import { elementsIn, OfficePackage } from "./office-package.ts";
import { pdfStays } from "./pdf/bold-words.ts";
import { brokenFormulas, wouldShowBroken } from "./pdf/broken-formulas.ts";
import { cutOffInText } from "./pdf/cut-off.ts";
import { lettersToCheck } from "./pdf/missing-letters.ts";
import { chosenTypeface, typefaceToCheck } from "./pdf/other-typeface.ts";
import { withoutPageNumbers } from "./pdf/own-page-numbers.ts";
import { withoutProperties } from "./pdf/own-properties.ts";
import { pageEndsToCheck, pagesOf } from "./pdf/page-ends.ts";
import { pdfOfPhoto } from "./pdf/photo-pages.ts";
import { textLeftOut, textsToPrint } from "./pdf/text-left-out.ts";
import { readDocument } from "./read-document.ts";
import { isDelimitedTable, workbookOfTable } from "./sheets/delimited-table.ts";
import { earlyDatesAsText } from "./sheets/early-dates.ts";
import { joinPieces } from "./sheets/join-pieces.ts";
import { figuresLacking, mayLackFigures } from "./sheets/last-figures.ts";
import { endPagesHigher, lastRowsOf, rowsLeftOut, textsOfPages } from "./sheets/last-rows.ts";
import { listedCells } from "./sheets/listed-cells.ts";
import { makeRoomOnPaper } from "./sheets/room-on-paper.ts";
import { sheetsShown, showOnly } from "./sheets/shown-sheets.ts";
import { datesTooEarly } from "./sheets/times.ts";
import { shortList } from "./short-list.ts";
import { COMMENTS, textOfComment } from "./templates/final-text.ts";
import { numbersInText } from "./templates/numbers-turned.ts";
import { textPartsOf } from "./templates/paragraphs.ts";
import { printWebPage, WEB_PAGES } from "./web-page.ts";
import { keepRowsWhole } from "./whole-rows.ts";
import { leftAsText, setFormulaFields } from "./word/formula-fields.ts";
import { fillContents, NO_HEADINGS } from "./word/new-contents.ts";
import { blocksOffPaper } from "./word/off-the-paper.ts";
import { deadReferences } from "./word/places.ts";
import { renewContents } from "./word/references.ts";

const MAIN = "word/document.xml";
const OUTPUTS = [".pdf", ".docx", ".xlsx", ".pptx", ".odt", ".ods", ".odp", ".rtf", ".doc", ".xls", ".ppt"];
/** Of an .xls file. */
const [MOST_ROWS, MOST_COLUMNS] = [65_536, 256];

/** Enough to know each tracked change by. */
const [SHORT_CHANGE, MOST_CHANGES] = [60, 10];

/**
 * Passed from step to step and changed on the way. When printWholeRows swaps the content of an
 * older workbook for its .xlsx copy, it must set from as well, since the two are handed to
 * convertTogether as a pair. Hints are added by spreading the old toCheck into a new object, so a
 * step that forgets the old one loses what earlier steps found.
 */
interface Conversion {
  readonly source: string;
  from: string;
  content: Uint8Array;
  readonly output: string;
  /** By us, as the workbook that it is to be, or by a browser as the PDF. */
  readonly isMade?: boolean;
  /** What the agent must know of it. */
  toCheck: object;
  /** Of a text that becomes a PDF. */
  readonly texts?: readonly (readonly string[])[];
  readonly typeface?: string;
  readonly showsBrokenFormulas?: boolean;
  /**
   * Set by printWholeRows before the conversion and read after it, when the finished PDF can be
   * searched for the figures.
   */
  mayLackFigures?: boolean;
  /** Of a workbook that becomes a PDF. An older one is a copy here. */
  workbook?: { readonly content: Uint8Array; readonly rows: Awaited<ReturnType<typeof lastRowsOf>> };
}

const CONTENTS_RENEWED =
  "The table of contents in the file, or a list of figures or tables, was old or empty, and is renewed in the PDF only: look at it there. Word renews its own when the user updates it.";

/**
 * Starts in lower case because it ends two longer sentences, LISTED_IN_PDF and NOT_LISTED. A new
 * wording has to fit both.
 */
const LIST_BY_STYLE =
  'give all captions of the list a style of their own, and the list the field TOC \\h \\t "Name of the style,1".';

const LISTED_IN_PDF = `The PDF lists these captions. In the file itself Word leaves them out of its list, since their numbers are typed. Where the file is handed over too, ${LIST_BY_STYLE}`;

const NOT_LISTED = `The list of figures or tables lacks these captions, since their numbers are typed and Word lists only those that it counts. Tell the user, or ${LIST_BY_STYLE}`;

const COMMENTS_LEFT_OUT =
  "The PDF shows none of them. Tell the user. For paper, make a list of them, each with its author and the words that it is on, and add it as last pages.";

const CHANGES_PRINTED =
  "The PDF shows what was struck out, and who reads it sees the earlier wording. If it is to be the final text, as for another party, make a clean copy first, with {} as the changes for replace_text.cjs and --final, and convert that copy: it takes all changes as agreed, so ask where that isn't certain. Else tell the user that the changes are shown.";

const LINES_LEFT_OUT =
  "In the PDF, these parts of formulas have no box around them, and no slanting stroke through them. Where that matters, make the file anew with \\underline or \\sout, which a PDF shows.";

/**
 * Given only where withoutProperties fails, as the PDF is then written just as it was converted.
 */
const PROPERTIES_LEFT =
  "The PDF still has the file's author, subject and keywords, and what cameras have noted in its photos, such as where they were taken, since that could not be taken out of it.";

const CROPPED_PARTS_LEFT =
  "These pictures were cropped, and the PDF still holds what was cropped away, though its pages don't show it. Look at them, and where that matters, put cropped ones in their places.";

const ROWS_PARTED =
  "Their rows are too wide to be read on one page, so each goes on over several pages. Tell the user, or convert a copy with fewer columns or on a larger paper.";

const COLUMNS_WIDENED =
  "In the workbook these are too narrow for what they hold, which shows there as ### or is cut off. They are wider in the PDF only. Tell the user where the workbook itself is to be printed or handed over too.";

const TEXTS_CUT_OFF =
  "These texts are longer than a row can be high, so the PDF lacks their ends. Tell the user, or make a Word file of them.";

const SHEETS_PRINTED =
  'The PDF shows all of these, so whoever gets it also sees costs or notes that are for the user alone. Where only some are meant, run it again with --sheet "Name" for each of them.';

/**
 * The second form takes any number of pairs, which the loop below reads until no words are left.
 */
const FORMS = ["FILE OUTPUT [--sheet NAME]", "FILE OUTPUT FILE OUTPUT ... [--unnumbered]"];

export const convertDocument = officeCommand(FORMS, async (call) => {
  const all: Conversion[] = [];
  // Runs at least once, so a call without words fails in reading its input and not later with an
  // empty list. The source has to be read before the output, as the words are taken in that order.
  do {
    const source = call.input();
    const output = call.formOf(source, ...OUTPUTS);
    const from = extensionOf(source);
    if (from === ".pdf" && extensionOf(output) !== ".pdf") throw await pdfStays(source, call.env);
    // Pictures are cleared of their cropped parts only on the way to a PDF. Other targets get the
    // document as it was read, with an empty stillWhole, so that the hint further down stays away.
    const { content: whole, stillWhole } =
      extensionOf(output) === ".pdf"
        ? await withoutCropped(await readDocument(source), source)
        : { content: await readDocument(source), stillWhole: [] };
    const content = call.options.unnumbered ? await withoutPageNumbers(whole) : whole;
    // LibreOffice would print the source of a mail, and a web page without most of its layout.
    const photo = extensionOf(output) === ".pdf" && (await pdfOfPhoto(source, call.cwd));
    // The first case that fits wins. Where from is replaced here, it names the form of the new
    // content and not that of the source: a mail bound for a PDF gets ".pdf" and isMade, and skips
    // LibreOffice, while one bound for .odt becomes a ".docx" without isMade and is still
    // converted.
    const print = photo
      ? { content: photo, toCheck: {}, from: ".pdf", isMade: true }
      : MAILS.includes(from)
        ? extensionOf(output) === ".pdf"
          ? { ...(await printMail(source, call.env)), from: ".pdf", isMade: true }
          : { ...(await wordFileOfMail(source, call.env)), from: ".docx" }
        : WEB_PAGES.includes(from) && extensionOf(output) === ".pdf"
          ? { ...(await printWebPage(source, output, call.env)), from: ".pdf", isMade: true }
          : isDelimitedTable(from, content)
            ? { ...(await workbookOfTable(source, content)), from: ".xlsx", isMade: true }
            : await forPrint(content, { from, to: extensionOf(output) });
    // Has to look at print.content and not at the source, since a delimited table only has sheets
    // once workbookOfTable has made it a workbook.
    if (extensionOf(output) === ".xls") await mustFitOldWorkbook(print.content, source);
    const isShown = extensionOf(output) === ".pdf" && [".docx", ".pptx"].includes(from);
    const toCheck = {
      ...print.toCheck,
      ...(isShown && (await numbersInText(content, source))),
      ...(stillWhole.length > 0 && { croppedPartsLeft: { note: CROPPED_PARTS_LEFT, pictures: stillWhole } }),
    };
    // The order of the spreads matters: print overrides the from of the source with that of the
    // prepared content, and the merged toCheck comes last, or the plain one within print would
    // replace it.
    all.push({ source, from, output, ...print, toCheck });
  } while (call.wordsLeft > 0);
  const outputs = all.map(({ output }) => output);
  // One batch has one target, so a.docx to a.pdf beside b.docx to b.odt is a misuse, and so are
  // two sources with the same output, where the second would overwrite the first. This is checked
  // before any output is written.
  const [to = "", ...others] = new Set(outputs.map(extensionOf));
  if (others.length > 0 || new Set(outputs).size < outputs.length) throw call.misuse();
  // Taken before the workbooks are prepared, so the time that their drafts need counts towards the
  // same limit, as does a second printing in withLastRows.
  const endsAt = Date.now() + timeLimitMs(call.env);
  const { sheet: wanted = [] } = call.options;
  if (wanted.length && to !== ".pdf") throw refusal("USAGE", "Only a PDF can show some of the sheets.");
  if (to === ".pdf") await printWholeRows(all, wanted, call.env);
  // Leaves out what already has the target form. A .csv file bound for .xlsx is made and has from
  // ".xlsx", so it is not converted; bound for .pdf it is. A .docx bound for .docx isn't marked as
  // made and still goes through LibreOffice. This comes after printWholeRows, which may change
  // from and content.
  const toConvert = all.filter(({ isMade, from }) => !isMade || from !== to);
  const {
    made,
    toCheck: heads,
    why,
  } = toConvert.length
    ? await convertTogether(toConvert, { to, endsAt }, call.env)
    : { made: [], toCheck: [], why: "" };
  // The made files stand in the order of toConvert, so an index belongs to the same document in
  // both. A PDF that was printed again takes the place of the first, and the loop that writes
  // picks it up from there.
  for (const [index, one] of toConvert.entries()) {
    const pdf = to === ".pdf" && made[index];
    if (!pdf) continue;
    const whole = await withLastRows(pdf, one, { to, endsAt }, call.env);
    made[index] = whole;
    // Only a hint, and the file is there.
    const lacking = one.mayLackFigures && (await figuresLacking(whole).catch(() => ({})));
    // Has to come after withLastRows, which may itself have put a new toCheck on this object.
    // Where nothing was looked for, lacking is false or undefined, and spreading that adds
    // nothing.
    one.toCheck = { ...one.toCheck, ...lacking };
  }
  const written: Awaited<ReturnType<typeof write>>[] = [];
  const failed: string[] = [];
  for (const one of all) {
    // An index of -1 means that the document needed no conversion. Its content is then the
    // finished file, and heads[-1] is undefined, so it gets no pagesToCheck.
    const index = toConvert.indexOf(one);
    const isMade = index < 0;
    const converted = isMade ? Buffer.from(one.content) : made[index];
    const head = heads[index] && { pagesToCheck: heads[index] };
    if (!converted) {
      failed.push(one.source);
      continue;
    }
    // isMade has a narrower sense from here on: no conversion took place. A .csv file printed as a
    // PDF was made as a workbook, yet is passed on with false.
    written.push(await write(converted, { ...one, isMade, toCheck: { ...one.toCheck, ...head } }));
    noteSources(one.output, [one.source]);
  }
  // One failure doesn't hold back the others: they are written by now, and the refusal names them,
  // so that a caller can tell which outputs exist.
  if (failed.length > 0) {
    const message = `LibreOffice made no ${to} file of ${failed.join(", ")}. ${why}`;
    throw refusal("CONVERSION_FAILED", message, written.length > 0 ? { written } : {});
  }
  // A single file is answered with its own result. For several, the outputs are listed, and an
  // answer is added only if it has more than one key, that is, something beyond the bare minimum
  // to tell.
  if (written[0] && all.length === 1) return written[0];
  const toCheck = written.filter((answer) => Object.keys(answer).length > 1);
  return { outputs, ...(toCheck.length > 0 && { toCheck }) };
});

/**
 * Writes one file and builds its answer. Outputs other than .xlsx are written first and then, for
 * a PDF of a Word file, compared with the texts that forPrint collected. A converted .xlsx is
 * opened once more and mended before it is written.
 */
async function write(
  converted: Buffer,
  { source, from, output, isMade, toCheck, texts = [], typeface = "", showsBrokenFormulas }: Conversion,
) {
  if (extensionOf(output) !== ".xlsx") {
    const isPdf = extensionOf(output) === ".pdf";
    // A failure gives null, which does two things below: the PDF is written uncleaned, and
    // propertiesLeft says so. Other formats get an empty title, which is falsy and so left out of
    // the answer.
    const cleaned = isPdf
      ? await withoutProperties(converted).catch(() => null)
      : { content: converted, title: "" };
    // These are only hints, and the file is there.
    const letters = isPdf && (await lettersToCheck(converted).catch(() => ({})));
    const otherTypeface = isPdf && (await typefaceToCheck(converted, typeface).catch(() => ({})));
    const answer = {
      ...(await writeOutput(output, cleaned?.content ?? converted)),
      ...(cleaned?.title && { title: cleaned.title }),
      ...toCheck,
      ...letters,
      ...otherTypeface,
      ...(!cleaned && { propertiesLeft: PROPERTIES_LEFT }),
    };
    // Nobody can change where the pages of a mail end.
    const isText = isPrinted(from, extensionOf(output)) && !MAILS.includes(extensionOf(source));
    // If the pages can't be read, the answer goes out without the hints that rest on them. The
    // file itself has been written by then.
    const pages = isText && (await pagesOf(converted).catch(() => null));
    if (!pages) return answer;
    const printed = pages.map(({ text }) => text);
    return {
      ...answer,
      ...textLeftOut(printed, texts),
      ...(await cutOffInText(converted).catch(() => ({}))),
      ...(showsBrokenFormulas && brokenFormulas(printed)),
      ...pageEndsToCheck(pages),
    };
  }
  // A workbook that was made here, as from a .csv file, is written as it is, without the steps for
  // converted ones.
  if (isMade) return { ...(await writeOutput(output, converted)), ...toCheck };
  // Both steps change the opened workbook in place, so they have to come before save. A source
  // such as .ods gets its early dates turned into text, while .xls and .xlsx skip that step, as
  // both start with ".xl".
  const workbook = await OfficePackage.open(converted, output);
  await joinPieces(workbook);
  // Excel's own files have none.
  const early = from.startsWith(".xl") ? [] : await earlyDatesAsText(workbook);
  return { ...(await writeOutput(output, await workbook.save())), ...toCheck, ...datesTooEarly(early) };
}

/** LibreOffice would leave out the rest without a word. */
async function mustFitOldWorkbook(content: Uint8Array, source: string): Promise<void> {
  // Content that can't be opened as a package, such as a real .xls file, gives null, so no sheet
  // is scanned and the conversion goes on.
  const file = await OfficePackage.open(content, source).catch(() => null);
  for (const sheet of file?.names(/^xl\/worksheets\/[^/]+\.xml$/) ?? [])
    scanSheet((await file?.text(sheet)) ?? "", {
      cell: ({ row, column, isBlank }) => {
        // Blank cells may lie anywhere, as with mere formatting far below the data. A filled cell
        // in row 65,536 and column 256 still passes; one in row 65,537 or column 257 throws, which
        // also ends the scan.
        if (isBlank || (row <= MOST_ROWS && column <= MOST_COLUMNS)) return;
        throw refusal(
          "TOO_LARGE",
          `An .xls file has at most ${MOST_ROWS} rows and ${MOST_COLUMNS} columns a sheet, and ${source} has more. Nothing was written. Make it an .xlsx or .csv file, or several .xls files, and tell the user.`,
        );
      },
    });
}

/**
 * These have to be drafted as .xlsx first, since the steps in printWholeRows work on the parts of
 * such a package.
 */
const OTHER_TABLES = [".xls", ".et", ".ods"];

/**
 * Holds for .doc and .docx alike, by their common start, but not for .odt or .rtf, which go to
 * LibreOffice unprepared.
 */
const isPrinted = (from: string, to: string) => from.startsWith(".do") && to === ".pdf";

/** LibreOffice may leave out the last rows of a sheet without a word, and mostly has them on pages that end a little higher. */
async function withLastRows(
  pdf: Buffer,
  one: Conversion,
  target: { readonly to: string; readonly endsAt: number },
  env: Environment,
): Promise<Buffer> {
  const { workbook } = one;
  // Only printWholeRows sets a workbook, so text documents and presentations leave here, as do
  // workbooks whose last rows could not be read.
  if (!workbook?.rows.length) return pdf;
  const leftOutOf = (made: Buffer) => rowsLeftOut(textsOfPages(made), workbook.rows);
  // A check that fails counts as nothing left out, so the first PDF stays and no hint is given.
  const leftOut = await leftOutOf(pdf).catch(() => ({}));
  if (!Object.keys(leftOut).length) return pdf;
  const printAgain = async () => {
    // Starts from the copy that printWholeRows kept, which already has the chosen sheets and the
    // wider columns. From the source, the second PDF would lose them.
    const file = await OfficePackage.open(workbook.content, one.source);
    await endPagesHigher(file);
    const content = await file.save({ isPacked: false });
    const { made } = await convertTogether([{ content, from: ".xlsx" }], target, env);
    // The second PDF replaces the first only if it lacks none of the rows. One that is merely
    // better is dropped, and the hint about the first is given instead.
    return made[0] && !Object.keys(await leftOutOf(made[0])).length ? made[0] : null;
  };
  // The first PDF is there, whatever becomes of another.
  const whole = await printAgain().catch(() => null);
  if (!whole) one.toCheck = { ...one.toCheck, ...leftOut };
  return whole ?? pdf;
}

/** Older workbooks become .xlsx files on the way, where that is needed. */
async function printWholeRows(
  all: readonly Conversion[],
  wanted: readonly string[],
  env: Environment,
): Promise<void> {
  const others = all.filter(({ from }) => OTHER_TABLES.includes(from));
  const target = { to: ".xlsx", endsAt: Date.now() + DRAFT_LIMIT_MS };
  // All drafts are made in one batch with a time limit of their own. One that fails leaves a gap
  // in made: its document is then skipped below and converted from its original form, unless
  // certain sheets were asked for, which is refused.
  const { made } = others.length ? await convertTogether(others, target, env) : { made: [] };
  for (const one of all) {
    const content = others.includes(one) ? made[others.indexOf(one)] : one.content;
    const file = content && (await OfficePackage.open(content, one.source).catch(() => null));
    if (!file?.has("xl/workbook.xml")) {
      if (wanted.length)
        throw refusal("NO_SUCH_SHEET", `${one.source} has no sheets that can be told apart.`);
      continue;
    }
    // Comes before everything that looks at the sheets, so the list of sheets and the later steps
    // start from the choice. With a choice made, there is no warning about several sheets.
    if (wanted.length) await showOnly(file, wanted);
    const sheets = await sheetsShown(file);
    if (!wanted.length && sheets.length > 1)
      one.toCheck = { ...one.toCheck, sheetsPrinted: { sheets, note: SHEETS_PRINTED } };
    // Has to precede keepRowsWhole, since wider columns make wider rows, and those decide whether
    // a row still fits on a page.
    const { isChanged: hasRoom, widened, cutOff } = await makeRoomOnPaper(file);
    if (cutOff.length)
      one.toCheck = { ...one.toCheck, textsCutOff: { cells: listedCells(cutOff), note: TEXTS_CUT_OFF } };
    if (widened.length)
      one.toCheck = { ...one.toCheck, columnsWidened: { columns: widened, note: COLUMNS_WIDENED } };
    one.mayLackFigures = await mayLackFigures(file);
    const { isChanged, tooWide } = await keepRowsWhole(file);
    let copy = file.content;
    // Only a changed workbook replaces the content. An .ods file that needs nothing is thus
    // printed from its original, though its .xlsx draft is still kept in workbook for the check of
    // the last rows.
    if (isChanged || hasRoom || wanted.length) {
      copy = await file.save({ isPacked: false });
      one.content = copy;
      if (others.includes(one)) one.from = ".xlsx";
    }
    if (tooWide.length) one.toCheck = { ...one.toCheck, rowsParted: { sheets: tooWide, note: ROWS_PARTED } };
    one.workbook = { content: copy, rows: await lastRowsOf(file).catch(() => []) };
  }
}

/**
 * A PDF goes to others, who would be the first to read an error in place of a reference there, or an old table of contents,
 * which neither Word nor LibreOffice renews by itself.
 */
async function forPrint(
  content: Uint8Array,
  { from, to }: { from: string; to: string },
): Promise<Pick<Conversion, "content" | "toCheck" | "texts" | "typeface" | "showsBrokenFormulas">> {
  // The answer wherever nothing is to be prepared: for other kinds of files, other targets, and
  // files that can't be opened as a package.
  const asItIs = { content, toCheck: {} };
  if (!isPrinted(from, to)) return asItIs;
  // LibreOffice also reads older files, and mends damaged ones.
  const file = await OfficePackage.open(content, "document.docx").catch(() => null);
  if (!file) return asItIs;
  // The order counts. The texts are gathered once the formulas are set, but before the contents
  // are filled, so they hold no entries that only the filling adds. References are checked last,
  // on the file as it will be printed.
  const formulasLeft = await setFormulaFields(file);
  const texts = file.has(MAIN) ? await textsToPrint(file) : [];
  const { isFilled, lacksHeadings, typed } = await fillContents(file);
  const renewed = await renewContents(file);
  // Filling an empty list changes the file as much as renewing an old one, so both count as old.
  // Otherwise the filled list would not be saved, nor the user told of it.
  const contents = { ...renewed, isOld: renewed.isOld || isFilled };
  const referencesToCheck = await deadReferences(file);
  const lined = file.has(MAIN) ? elementsIn(await file.part(MAIN), "borderBox") : [];
  // Boxes that also have a horizontal stroke are left out of the hint.
  const unlined = lined.filter((one) => !elementsIn(one, "strikeH").length);
  const changes = await changesIn(file);
  const comments = file.has(COMMENTS) ? elementsIn(await file.part(COMMENTS), "comment") : [];
  // An untouched file keeps its original bytes. An empty formulasLeft is truthy, so formulas that
  // were all set still cause a save, while the length test below adds no hint for them.
  return {
    content: contents.isOld || formulasLeft ? await file.save() : content,
    texts,
    typeface: file.has(MAIN) ? await chosenTypeface(file) : "",
    showsBrokenFormulas: await wouldShowBroken(file),
    toCheck: {
      ...(file.has(MAIN) && (await blocksOffPaper(file).catch(() => ({})))),
      ...(formulasLeft?.length && { formulasToCheck: leftAsText(formulasLeft) }),
      ...(Object.keys(referencesToCheck).length > 0 && { referencesToCheck }),
      ...(Object.keys(contents.toCheck).length > 0 && { contentsToCheck: contents.toCheck }),
      ...(lacksHeadings && { contents: NO_HEADINGS }),
      ...(contents.isOld && { note: CONTENTS_RENEWED }),
      ...(typed.listed.length > 0 && {
        notListedByWord: { captions: shortList(typed.listed), note: LISTED_IN_PDF },
      }),
      ...(typed.missing.length > 0 && {
        captionsNotListed: { captions: shortList(typed.missing), note: NOT_LISTED },
      }),
      ...(unlined.length > 0 && {
        linesLeftOut: { note: LINES_LEFT_OUT, parts: unlined.map(({ textContent }) => textContent) },
      }),
      ...((changes.struckOut.length > 0 || changes.added.length > 0) && {
        trackedChangesPrinted: { note: CHANGES_PRINTED, ...changes },
      }),
      ...(comments.length > 0 && {
        commentsLeftOut: {
          note: COMMENTS_LEFT_OUT,
          comments: comments.map((one) => `${one.getAttribute("w:author") ?? ""}: ${textOfComment(one)}`),
        },
      }),
    },
  };
}

/** What a PDF shows in colour, with a line through it or below it. */
async function changesIn(file: OfficePackage) {
  const parts = await textPartsOf(file);
  const textsOf = (...names: string[]) => {
    // Goes through all text parts, not just the main one. Moved text turns up twice in the result:
    // among the struck out at its old place, and among the added at its new one.
    const changes = parts.flatMap((part) => names.flatMap((name) => elementsIn(part, name)));
    const texts = changes.map(({ textContent }) => textContent?.trim() ?? "");
    // Changes without text, which would tell the reader nothing, are dropped before the list is
    // shortened, so they take up none of its places. A text of 60 characters stays whole; one of
    // 61 becomes its first 60 and an ellipsis.
    return shortList(
      texts
        .filter(Boolean)
        .map((text) => (text.length > SHORT_CHANGE ? `${text.slice(0, SHORT_CHANGE)}…` : text)),
      MOST_CHANGES,
    );
  };
  return { struckOut: textsOf("del", "moveFrom"), added: textsOf("ins", "moveTo") };
}
