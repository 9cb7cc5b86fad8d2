import { execFile } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { CALL_TIME_VARIABLE } from "../../shared/engine-plugins/index.ts";
import { withFormulasKept } from "../../shared/equation-fields/index.ts";
import { OFFICE_VERSION_FILES, officeProfile } from "../../shared/office-profile/index.ts";
import { ARABIC_NUMBER } from "../../shared/text-direction/index.ts";
import { type Environment, errorText, setting } from "../base/index.ts";
import { hasReversedLetter } from "./look.ts";
import { refusal } from "./office-call.ts";
import { OfficePackage } from "./office-package.ts";
import { pagesOfPlaces, placesIn } from "./pdf/shown-pages.ts";
import { setChineseNumerals } from "./sheets/chinese-numerals.ts";
import { endLinesWithPoints } from "./sheets/ends-of-lines.ts";
import { setLanguageOfDates } from "./sheets/language-of-dates.ts";
import { printLastFigures } from "./sheets/last-figures.ts";
import { fixHeadsAndFoots } from "./sheets/last-rows.ts";
import { withCodesAsTexts } from "./sheets/page-as-workbook.ts";
import { showPicturesInCells } from "./sheets/pictures-in-cells.ts";
import { readFromFirstLetter } from "./sheets/texts-of-cells.ts";
import { writeOutSheets } from "./sheets/through-sheets.ts";
import { setToWholeSeconds } from "./sheets/whole-seconds.ts";
import { removeComments } from "./templates/final-text.ts";
import { keepFirstFormulas, leftAsText, setFormulaFields } from "./word/formula-fields.ts";
import {
  countNotesOfSections,
  dropUnmarkedNotes,
  partMarksOfNotes,
  tellCommentsFromNotes,
} from "./word/notes.ts";
import { withPagesCounted } from "./word/page-references.ts";
import { keepBrackets } from "./word/printed-brackets.ts";
import { endColumnsBelowFormulas, keepTogetherInColumns } from "./word/printed-columns.ts";
import { printFields } from "./word/printed-fields.ts";
import { keepLookOfFormulas } from "./word/printed-formulas.ts";
import { correctLanguages } from "./word/printed-languages.ts";
import { keepLinks } from "./word/printed-links.ts";
import { keepNumbersOutOfMargin } from "./word/printed-lists.ts";
import { printNumbers } from "./word/printed-numbers.ts";
import { keepLastRows } from "./word/printed-rows.ts";
import { keepSidesOfRuns } from "./word/printed-runs.ts";
import { keepSums } from "./word/printed-sums.ts";
import { pagesOfText, writeRunningHeads } from "./word/running-heads.ts";

const END_OF_CALL_MS = 10_000;
/** For a background job, which has no time of its own. */
const LONGEST_MS = 60 * 60_000;
/** What only prepares a document leaves time for that itself. */
export const DRAFT_LIMIT_MS = 30_000;

/**
 * A chapter may begin on a right-hand page only. Without the blank pages before these, which Word keeps too, a print on both
 * sides has them on the back. In other texts LibreOffice would put one before each letter or certificate that counts from page 1.
 */
const BEGINS_ON_ONE_SIDE = /<w:type w:val="(?:odd|even)Page"/;
/** What a mail takes. Of a larger document, LibreOffice makes the pictures smaller, which a journal may refuse. */
const MAX_BYTES_WITH_WHOLE_PICTURES = 20 * 2 ** 20;
const PICTURES_SMALLER =
  "Since the document is large, its pictures have at most 300 dpi in the PDF. Tell the user where somebody asks for more, as journals do for figures.";
const item = (place: string, name: string, value: string) =>
  `<item oor:path="/org.openoffice.${place}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`;
const switchedOff = (name: string) => item("Office.Common/Filter/PDF/Export", name, "false");
/** As a Chinese Excel reads them. LibreOffice alone takes 3/4/2027 for no date there. */
const EASTERN_DATES = "Y年M月D日;M月D日;Y/M/D;Y-M-D;M/D;M-D;M/D/Y";
const inLanguage = (name: string) =>
  item("Setup/L10N", "ooSetupSystemLocale", name) +
  item("Setup/L10N", "DateAcceptancePatterns", EASTERN_DATES);
const END_OF_SETTINGS = "</oor:items>";

async function makeProfile(folder: string, program: string, settings: readonly string[]): Promise<URL> {
  const home = path.dirname(realpathSync(program));
  const version = OFFICE_VERSION_FILES.map((name) => path.join(home, name)).find(existsSync);
  for (const [place, text] of officeProfile(version ? await readFile(version, "utf8") : "")) {
    await mkdir(path.dirname(path.join(folder, place)), { recursive: true });
    await writeFile(
      path.join(folder, place),
      text.replace(END_OF_SETTINGS, `${settings.join("")}${END_OF_SETTINGS}`),
    );
  }
  return pathToFileURL(folder);
}

function findProgram(env: Environment): string {
  const folders = [setting(env, "TOVIX_LIBREOFFICE_PROGRAM"), ...setting(env, "PATH").split(path.delimiter)];
  const name = process.platform === "win32" ? "soffice.exe" : "soffice";
  const program = folders.flatMap((folder) => (folder ? path.join(folder, name) : [])).find(existsSync);
  if (program) return program;
  throw refusal(
    "LIBREOFFICE_MISSING",
    "LibreOffice is not installed, so this step was not done. The file itself is unchanged: hand it over, say which check is missing, and that installing LibreOffice would allow it.",
  );
}

/** Before the shell tool's own time is over, so that the agent learns why. */
export function timeLimitMs(env: Environment): number {
  const ofCall = Number(setting(env, CALL_TIME_VARIABLE));
  return ofCall ? Math.max(ofCall - END_OF_CALL_MS, ofCall / 2) : LONGEST_MS;
}

interface Formats {
  readonly from: string;
  readonly to: string;
  /** Of a workbook that becomes a PDF, only these. Each page takes time. */
  readonly sheetPages?: readonly number[] | undefined;
  /** A PDF that tells where the bookmarks of the document are. */
  readonly hasPlaces?: boolean;
  readonly endsAt?: number;
}

interface Print {
  readonly content: Uint8Array;
  /** Its pages tell how to write it anew. */
  readonly isDraft?: boolean;
  /** What to tell where there is no time for that. */
  readonly openInDraft?: string;
  readonly hasBlankPages?: boolean;
  /** Of its dates, where that is known. */
  readonly language?: string | undefined;
  readonly toCheck?: string;
}

const LATE =
  "The time of this call was over before it was done. Run it again as a background job, or with a longer `timeout` of the shell tool.";

const unknownHead = (style: string) =>
  `The header or footer shows the text in the style "${style}", and no paragraph has that: the PDF has the words that were saved last on all pages, where Word may show others or an error.`;

const HEADS_OF_DRAFT =
  "There was no time to look where its chapters begin: on a page where one begins below the top, the header may still name the one before.";

const FORMULAS_MISSING =
  "The formulas of this old file are missing in the new one. Tell the user, and that saving it as .docx in Word first keeps them.";

const MAIN_TEXT = "word/document.xml";
const BETWEEN_NUMBERS = /(\d[、，；])(?=\d)/g;
const DASH_IN_NUMBER = /(?<=<[aw]:t(?: [^>]*)?>[^<]*\p{Nd}\u200e?-)(?=\u200e?\p{Nd})/gu;
const PAGES = /^(?:word\/(?:document|header\d*|footer\d*)|ppt\/slides\/[^/]+)\.xml$/;

/** Among Arabic words, LibreOffice ends a line at the dashes of "02-724-5130". */
async function keepNumbersWhole(file: OfficePackage): Promise<boolean> {
  let isChanged = false;
  for (const name of file.names(PAGES)) {
    const xml = await file.text(name);
    const whole = hasReversedLetter(xml) ? xml.replace(DASH_IN_NUMBER, "\u2060") : xml;
    if (whole === xml) continue;
    file.write(name, whole);
    isChanged = true;
  }
  return isChanged;
}

/** LibreOffice also reads files that are no Word files inside, and mends damaged ones. */
async function textIn(content: Uint8Array): Promise<OfficePackage | null> {
  const file = await OfficePackage.open(content, "document.docx").catch(() => null);
  return file?.has(MAIN_TEXT) ? file : null;
}

/** For older workbooks, whose own language is not read here. */
const languageOfUser = (env: Environment) =>
  setting(env, "TOVIX_LOCALE").startsWith("zh") ? "zh-CN" : undefined;

/** What a document of another program needs. */
async function textForOthers(content: Uint8Array): Promise<Print> {
  const file = await textIn(content);
  if (!file) return { content };
  await dropUnmarkedNotes(file);
  await tellCommentsFromNotes(file);
  const toCheck = leftAsText((await setFormulaFields(file)) ?? []);
  await keepFirstFormulas(file);
  return { content: await file.save(), toCheck };
}

/**
 * What a PDF needs: LibreOffice breaks a list such as "13800001111、13900002222" within its numbers, unless a mark says
 * where, and counts no pages for a table of contents.
 */
async function textForPrint(content: Uint8Array, draft?: Buffer): Promise<Print> {
  const file = await textIn(content);
  if (!file) return { content };
  const text = await file.text(MAIN_TEXT);
  const formulasLeft = await setFormulaFields(file);
  await keepFirstFormulas(file);
  await removeComments(file);
  await dropUnmarkedNotes(file);
  if (text.includes('"eachSect"')) countNotesOfSections(await file.part(MAIN_TEXT));
  partMarksOfNotes(await file.part(MAIN_TEXT));
  await keepSums(file);
  const fields = await printFields(file);
  const places = draft && (await placesIn(draft));
  const heads = await writeRunningHeads(file, places && pagesOfText(places));
  const columns = await keepTogetherInColumns(file, places);
  const numbers = await printNumbers(file);
  const hasPlainLinks = await keepLinks(file);
  const isMended = [
    columns.isChanged,
    await endColumnsBelowFormulas(file),
    await keepSidesOfRuns(file),
    await keepBrackets(file),
    await keepNumbersOutOfMargin(file),
    await keepNumbersWhole(file),
    await keepLastRows(file),
    await correctLanguages(file),
    await keepLookOfFormulas(file),
  ].includes(true);
  const marked = withPagesCounted((await file.text(MAIN_TEXT)).replace(BETWEEN_NUMBERS, "$1\u200b"));
  const hints = [...heads.unknown.map(unknownHead), fields.toCheck, numbers, leftAsText(formulasLeft ?? [])];
  const toCheck = hints.filter(Boolean).join(" ");
  const hasBlankPages = BEGINS_ON_ONE_SIDE.test(text);
  if (marked === text && !fields.isChanged && !hasPlainLinks && !isMended && !formulasLeft)
    return { content, hasBlankPages, toCheck };
  file.write(MAIN_TEXT, marked);
  return {
    content: await file.save(),
    isDraft: heads.isDraft || columns.isDraft,
    openInDraft: heads.isDraft ? HEADS_OF_DRAFT : "",
    hasBlankPages,
    toCheck,
  };
}

/** Each program takes dates, numbers in words and the same cells of several sheets in its own way. */
async function writeForOthers(workbook: OfficePackage) {
  const { language, isChanged } = await setLanguageOfDates(workbook);
  const hasNumerals = language !== undefined && (await setChineseNumerals(workbook));
  const isWrittenOut = (await writeOutSheets(workbook)).size > 0;
  return { language, isChanged: isChanged || hasNumerals || isWrittenOut };
}

async function workbookForOthers(content: Uint8Array): Promise<Print> {
  const file = await OfficePackage.open(content, "workbook.xlsx").catch(() => null);
  const dates = file && (await writeForOthers(file).catch(() => null));
  if (!file || !dates?.isChanged) return { content, language: dates?.language };
  return { content: await file.save({ isPacked: false }), language: dates.language };
}

const SET_FROM_RIGHT = /\u202b[^<\u202c]*/g;
const ARABIC_NUMBER_IN_PARTS = new RegExp(
  `(?:\\u200e[^\\p{L} \\u200e]+)+\\u200e${ARABIC_NUMBER.source}`,
  "gu",
);

/**
 * Where a chart or a header has a text from the right, LibreOffice draws the parts of "٣-٢" in that order too, whatever signs
 * stand between them.
 */
async function turnArabicNumbers(file: OfficePackage): Promise<boolean> {
  let isChanged = false;
  for (const name of file.names(/^(?:xl|ppt)\/(?:charts|worksheets)\/[^/]+\.xml$/)) {
    const xml = await file.text(name);
    const turned = xml.replace(SET_FROM_RIGHT, (text) =>
      text.replace(ARABIC_NUMBER_IN_PARTS, (number) => number.split("\u200e").reverse().join("")),
    );
    if (turned === xml) continue;
    file.write(name, turned);
    isChanged = true;
  }
  return isChanged;
}

async function slidesForPrint(content: Uint8Array): Promise<Print> {
  const file = await OfficePackage.open(content, "slides.pptx").catch(() => null);
  const isChanged =
    file !== null && [await turnArabicNumbers(file), await keepNumbersWhole(file)].includes(true);
  return { content: isChanged ? await file.save({ isPacked: false }) : content };
}

const EMPTY_CELL = "$A$1048576";

/**
 * LibreOffice draws an #N/A as 0, unless a chart has an empty cell among its figures, and then leaves a gap for both. A line that
 * nobody sees gives it one.
 */
function withGaps(chart: string): string {
  // In an older chart, whose copy of the figures names it, Excel joins the points on both sides.
  if (chart.includes("<c:v>#N/A<") && !chart.includes('dispNaAsBlank val="1"'))
    return chart.replace(/(?<=dispBlanksAs val=")gap(?=")/, "span");
  const [sheet] = /(?<=<c:f>\(?)(?:'[^<]*?'|[^<'(!]+)!/.exec(chart) ?? [];
  const [before, kind] = /^.*(?=<\/c:(line|scatter)Chart>)/s.exec(chart) ?? [];
  if (!sheet || before === undefined) return chart;
  const values = kind === "line" ? "val" : "yVal";
  // What it lacks would change the others too: their place along the axis, and whether they are curves.
  const [along = ""] = /<c:xVal>.*?<\/c:xVal>/s.exec(chart) ?? [];
  const [curve = ""] = /<c:smooth [^>]*>/.exec(chart) ?? [];
  const line =
    '<c:ser><c:idx val="0"/><c:order val="0"/><c:spPr><a:ln><a:noFill/></a:ln></c:spPr><c:marker><c:symbol val="none"/></c:marker>' +
    `${along}<c:${values}><c:numRef><c:f>${sheet}${EMPTY_CELL}</c:f></c:numRef></c:${values}>${curve}</c:ser>`;
  const place = before.split("<c:ser>").length - 1;
  const named = `<c:legendEntry><c:idx val="${place}"/><c:delete val="1"/></c:legendEntry>`;
  const after = chart.slice(before.length).replace("<c:legend>", (legend) => legend + named);
  return before + line + after;
}

/** Each answers whether it has changed what LibreOffice would print otherwise than Excel. */
const MENDS_OF_WORKBOOKS = [
  ...[setToWholeSeconds, readFromFirstLetter, fixHeadsAndFoots],
  ...[turnArabicNumbers, endLinesWithPoints, showPicturesInCells, printLastFigures],
];

async function workbookForPrint(content: Uint8Array): Promise<Print> {
  const file = await OfficePackage.open(content, "workbook.xlsx").catch(() => null);
  if (!file) return { content };
  let isChanged = false;
  for (const mend of MENDS_OF_WORKBOOKS) isChanged = (await mend(file).catch(() => false)) || isChanged;
  const dates = await writeForOthers(file).catch(() => null);
  const language = dates?.language;
  const textsOf = (names: readonly string[]) => Promise.all(names.map((name) => file.text(name)));
  const charts = file.names(/^xl\/charts\/chart\d*\.xml$/);
  const sheets = charts.length > 0 ? await textsOf(file.names(/^xl\/worksheets\/[^/]+\.xml$/)) : [];
  if (sheets.some((xml) => /#N\/A|\bNA\(\)/.test(xml)))
    for (const [index, xml] of (await textsOf(charts)).entries())
      file.write(charts[index] ?? "", withGaps(xml));
  else if (!isChanged && !dates?.isChanged) return { content, language };
  return { content: await file.save({ isPacked: false }), language };
}

const TEXTS = [".docx", ".docm", ".dotx", ".dotm"];
const WORKBOOKS = [".xlsx", ".xlsm"];
const OLD_WORKBOOKS = [".xls", ".et", ".ods"];
const oldWorkbook = async (content: Uint8Array): Promise<Print> => ({ content: withCodesAsTexts(content) });
const FOR_PRINT: Readonly<Record<string, (content: Uint8Array, draft?: Buffer) => Promise<Print>>> = {
  ...Object.fromEntries(TEXTS.map((extension) => [extension, textForPrint])),
  ...Object.fromEntries(WORKBOOKS.map((extension) => [extension, workbookForPrint])),
  ".xls": oldWorkbook,
  ".pptx": slidesForPrint,
};
const FOR_OTHERS: typeof FOR_PRINT = {
  ...Object.fromEntries(TEXTS.map((extension) => [extension, textForOthers])),
  ...Object.fromEntries(WORKBOOKS.map((extension) => [extension, workbookForOthers])),
  ".xls": oldWorkbook,
};

/** Extensions come with their dot. */
export async function convertWithLibreOffice(
  content: Uint8Array,
  { from, ...target }: Formats,
  env: Environment,
): Promise<Buffer> {
  const { made, why } = await convertTogether([{ content, from }], target, env);
  if (made[0]) return made[0];
  throw refusal("CONVERSION_FAILED", `LibreOffice made no ${target.to} file of it. ${why}`);
}

/** Of its bookmarks, from 1. Null where LibreOffice is missing or can't tell in time. */
export async function pagesOfDocument(
  content: Uint8Array,
  env: Environment,
): Promise<[bookmark: string, page: number][] | null> {
  const endsAt = Date.now() + Math.min(DRAFT_LIMIT_MS, timeLimitMs(env));
  const formats = { from: ".docx", to: ".pdf", hasPlaces: true, endsAt };
  const places = await convertWithLibreOffice(content, formats, env)
    .then(pagesOfPlaces)
    .catch(() => null);
  return places && [...places].map(([name, page]) => [name, page + 1]);
}

interface ToConvert {
  readonly source: string;
  readonly result: string;
}

/** It ends with status 0 also when it could not read a file. What it says is returned. */
async function convertFiles(
  files: readonly ToConvert[],
  start: { program: string; profile: string; filter: string; env: Environment; endsAt: number },
): Promise<string> {
  const { program, profile, filter, env, endsAt } = start;
  const [limit, results] = [endsAt - Date.now(), path.dirname(files[0]?.result ?? "")];
  const missing = () => files.filter(({ result }) => !existsSync(result)).map(({ source }) => source);
  const convert = () => {
    const args = ["--headless", profile, "--convert-to", filter, "--outdir", results, ...missing()];
    return promisify(execFile)(program, args, { env, timeout: Math.max(1, endsAt - Date.now()) }).then(
      ({ stderr }) => stderr,
      errorText,
    );
  };
  const said = await convert();
  // Where its build is not known, it begins anew with a new profile, and may end there without a word.
  return missing().length > 0 && endsAt - Date.now() > limit / 2 ? convert() : said;
}

interface Source {
  readonly content: Uint8Array;
  readonly from: string;
}

interface Converted {
  readonly made: (Buffer | null)[];
  readonly toCheck: string[];
  readonly why: string;
}

/**
 * In one start, which takes longer than most files. `made` has null for a file that it could not convert, and `toCheck`
 * what may be wrong in the others. Each start has a profile of its own: an open LibreOffice would swallow it otherwise.
 */
export async function convertTogether(
  documents: readonly Source[],
  target: Omit<Formats, "from">,
  env: Environment,
): Promise<Converted> {
  const endsAt = target.endsAt ?? Date.now() + timeLimitMs(env);
  const kept = documents.map(({ content }) => formulasKept(content));
  if (!kept.some(Boolean)) return convertAll(documents, { ...target, endsAt }, env);
  const isOld = (_: unknown, index: number) => Boolean(kept[index]);
  const withFields = documents.map((one, index) => ({ ...one, content: kept[index] ?? one.content }));
  if (target.to !== ".docx") {
    // Only a newer Word file can have its formulas set before it is converted.
    const drafts = (await convertAll(withFields.filter(isOld), { to: ".docx", endsAt }, env)).made;
    const newer = documents.map((one, index) => {
      const content = isOld(one, index) ? drafts.shift() : null;
      return content ? { content, from: ".docx" } : one;
    });
    const converted = await convertAll(newer, { ...target, endsAt }, env);
    const toCheck = converted.toCheck.map((text, index) =>
      isOld(text, index) && newer[index] === documents[index] ? FORMULAS_MISSING : text,
    );
    return { ...converted, toCheck };
  }
  const { made, toCheck, why } = await convertAll(withFields, { ...target, endsAt }, env);
  for (const [index, content] of made.entries()) {
    const file = content && kept[index] && (await textIn(content));
    if (!file) continue;
    toCheck[index] = leftAsText((await setFormulaFields(file)) ?? []);
    made[index] = await file.save();
  }
  return { made, toCheck, why };
}

/** LibreOffice also mends damaged files. */
function formulasKept(content: Uint8Array): Uint8Array | null {
  try {
    return withFormulasKept(content);
  } catch {
    return null;
  }
}

async function convertAll(
  documents: readonly Source[],
  target: Omit<Formats, "from"> & { readonly endsAt: number },
  env: Environment,
): Promise<Converted> {
  const { to, sheetPages, hasPlaces, endsAt } = target;
  const program = findProgram(env);
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-office-"));
  try {
    const prepare = ({ from }: { from: string }) => (to === ".pdf" ? FOR_PRINT : FOR_OTHERS)[from];
    let language = documents.some(({ from }) => OLD_WORKBOOKS.includes(from))
      ? languageOfUser(env)
      : undefined;
    const files: (ToConvert & { draft: string; isDraft: boolean; openInDraft: string; toCheck: string })[] =
      [];
    let withBlankPages = false;
    for (const [index, document] of documents.entries()) {
      const name = `document${index || ""}`;
      const source = path.join(folder, name + document.from);
      const print: Print = (await prepare(document)?.(document.content)) ?? { content: document.content };
      const { content, isDraft = false, openInDraft = "", toCheck = "" } = print;
      withBlankPages ||= print.hasBlankPages === true;
      language ??= print.language;
      await writeFile(source, content);
      const [result = "", draft = ""] = ["results", "drafts"].map((one) => path.join(folder, one, name + to));
      files.push({ source, result, draft, isDraft, openInDraft, toCheck });
    }
    const isLarge = documents.some(({ content }) => content.length > MAX_BYTES_WITH_WHOLE_PICTURES);
    const ownFolder = await makeProfile(path.join(folder, "profile"), program, [
      ...(withBlankPages ? [switchedOff("IsSkipEmptyPages")] : []),
      ...(isLarge ? [] : [switchedOff("ReduceImageResolution")]),
      ...(language ? [inLanguage(language)] : []),
    ]);
    const profile = `-env:UserInstallation=${ownFolder}`;
    const start = { program, profile, env, endsAt };
    const drafts = files.filter(({ isDraft }) => isDraft);
    const isSet = (value: string) => ({ type: "boolean", value });
    const setting = JSON.stringify({
      ExportBookmarksToPDFDestination: isSet("true"),
      IsSkipEmptyPages: isSet(String(!withBlankPages)),
      // Tells a page's text from its footer.
      UseTaggedPDF: isSet("true"),
    });
    const withPlaces = `pdf:writer_pdf_Export:${setting}`;
    if (drafts.length > 0)
      await convertFiles(
        drafts.map(({ source, draft }) => ({ source, result: draft })),
        { ...start, filter: withPlaces, endsAt: Date.now() + DRAFT_LIMIT_MS },
      );
    for (const [index, file] of files.entries()) {
      const document = documents[index];
      if (!file.isDraft || !document) continue;
      // One that was stopped may be half a file.
      const pages = await readFile(file.draft).catch(() => null);
      const print = pages && (await prepare(document)?.(document.content, pages).catch(() => null));
      if (print && !print.isDraft) await writeFile(file.source, print.content);
      else file.toCheck = `${file.toCheck} ${file.openInDraft}`.trim();
    }
    const range = JSON.stringify({ PageRange: { type: "string", value: sheetPages?.join() } });
    const filter = hasPlaces ? withPlaces : to.slice(1) + (sheetPages ? `:calc_pdf_Export:${range}` : "");
    const said = await convertFiles(files, { ...start, filter });
    const isLate = Date.now() >= endsAt;
    // It was stopped, and writes one after the other: the last one may be half a file.
    const whole = files.filter(({ result }) => existsSync(result)).slice(0, isLate ? -1 : undefined);
    const made = files.map((file) => (whole.includes(file) ? readFile(file.result) : null));
    const why = isLate ? LATE : said.trim().slice(-400);
    const hint = isLarge && to === ".pdf" ? PICTURES_SMALLER : "";
    const hints = files.map(({ toCheck }) => [toCheck, hint].filter(Boolean).join(" "));
    return { made: await Promise.all(made), toCheck: hints, why };
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
