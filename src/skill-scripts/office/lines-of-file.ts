import JSZip from "jszip";
import { decodeXml } from "../../shared/xml-text/index.ts";

const TEXTS =
  /^(?:word\/(?:document|header\d*|footer\d*|footnotes|endnotes|comments)|ppt\/(?:slides|notesSlides)\/[\w-]+|xl\/worksheets\/[\w-]+)\.xml$/;
const CHARTS = /^\w+\/charts\/chart\d*\.xml$/;
const COMMENTS = "word/comments.xml";
const SHARED = "xl/sharedStrings.xml";

/** A text, value or formula, the beginning of a cell, and the ends of paragraphs, cells and rows. */
const MARKUP =
  /<(?:\w+:)?(tc|c|t|v|f)(?=[\s/>])((?:[^>"]|"[^"]*")*)>([^<]*)|<\/(?:\w+:)?(p|tc|c|tr|row|si)>/g;

export const isChart = (line: string) => line.startsWith("[chart]");

/** Each paragraph of an Office file, each row of its tables, and each chart. Null for another file. */
export async function linesOfFile(
  content: Uint8Array,
  { hasComments = true } = {},
): Promise<string[] | null> {
  const isZip = Buffer.from(content.subarray(0, 2)).toString("latin1") === "PK";
  const zip = isZip ? await JSZip.loadAsync(content).catch(() => null) : null;
  if (!zip) return null;
  const read = async (name: string) => new TextDecoder().decode(await zip.file(name)?.async("uint8array"));
  const shared = zip.file(SHARED) ? linesOf(await read(SHARED), [], { keepsEmpty: true }) : [];
  const lines: string[] = [];
  // `push` takes no list as long as a large sheet at once.
  for (const { name } of zip.file(TEXTS).filter((part) => hasComments || part.name !== COMMENTS))
    for (const line of linesOf(await read(name), shared)) lines.push(line);
  for (const { name } of zip.file(CHARTS)) {
    const texts = Array.from((await read(name)).matchAll(/<a:t>([^<]*)/g), ([, text = ""]) =>
      decodeXml(text),
    );
    lines.push(["[chart]", ...texts].join(" "));
  }
  return lines;
}

/** More than any cell shows. */
const MOST_DIGITS = 14;

/** A program that saves a workbook may cut the last digits of a time or a quotient, and nobody has changed anything there. */
const numberIn = (value: string) =>
  value.length > MOST_DIGITS && /[.e]/i.test(value) && Number.isFinite(Number(value))
    ? String(Number(Number(value).toPrecision(MOST_DIGITS)))
    : value;

function linesOf(xml: string, shared: readonly string[], { keepsEmpty = false } = {}): string[] {
  const lines: string[] = [];
  let [line, depth, isShared, isNumber, hasFormula] = ["", 0, false, false, false];
  const end = () => {
    const text = line.replace(/[\s|]+$/, "").trim();
    if (text || keepsEmpty) lines.push(text);
    line = "";
  };
  for (const [, begun, head = "", text = "", ended] of xml.matchAll(MARKUP)) {
    if (begun === "tc") depth += 1;
    else if (begun === "c") {
      [isShared, isNumber, hasFormula] = [/\bt="s"/.test(head), !/\bt="(?!n")/.test(head), false];
      if (head.endsWith("/")) line += " | ";
    } else if (begun === "t") line += decodeXml(text);
    else if (begun === "f") {
      hasFormula = true;
      // New rows above it change the places that it names.
      if (text) line += `=${decodeXml(text).replace(/(?<=[A-Z]\$?)\d+/g, "")}`;
    } else if (begun === "v" && !hasFormula)
      line += isShared ? (shared[Number(text)] ?? "") : isNumber ? numberIn(text) : text;
    else if (ended === "tc" || ended === "c") {
      depth -= ended === "tc" ? 1 : 0;
      line = `${line.trimEnd()} | `;
    } else if (ended === "p" && depth > 0) line += " ";
    else if (ended && (depth === 0 || ended === "si")) end();
  }
  return lines;
}
