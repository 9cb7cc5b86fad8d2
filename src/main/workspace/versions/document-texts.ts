/* Documents as texts that can be compared. A program that opens one and saves it writes every byte anew. */
import { createHash } from "node:crypto";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { withZipArchive, type ZipEntry } from "../../base/index.ts";
import { documentFormatOf } from "../../documents/index.ts";

const MOST_PARTS = 10_000;
const MOST_XML_BYTES = 16 * 2 ** 20;
/** Paragraphs, headings, cells and the texts that cells share, in the XML of all office programs. */
const LINES = new Set(["p", "h", "si", "c"]);
/** What describes a part, and the part itself. */
const PDF_PART = /\bobj\b((?:(?!\bendobj\b).)*?)\bstream\r?\n(.*?)endstream/gs;
/** The lists of a file's parts, and its dates. */
const WRITTEN_ANEW = /\/(?:ObjStm|XRef|Metadata)\b/;
const XML_PIECE = /<(\/?)(?:[\w.-]+:)?([\w.-]+)((?:"[^"]*"|'[^']*'|[^'">])*?)(\/?)>|<[^>]*>|([^<]+)/g;

/** In a field: each program that saves the document counts anew. */
const PAGE_NUMBER = /^\d+$/;

const HEAD_BYTES = 8192;
/** Near the beginning of all that is no text stand characters below this one. */
const LEAST_SIGN = 0x09;
/** One that was edited has lost what it showed, so it is compared as a whole. */
export const PICTURE = Buffer.from("a picture that stands nowhere else");

/** Undefined for what takes long to read, and for a text that is longer than `mostText`. */
export type AsText = (content: Buffer | null | undefined, mostText?: number) => Promise<Buffer | undefined>;

/** Lets `work` turn contents into texts. */
export async function withDocumentTexts<Result>(work: (asText: AsText) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-compared-"));
  let count = 0;
  try {
    return await work(async (content, mostText = Number.POSITIVE_INFINITY) => {
      if (!content) return undefined;
      const asItIs = content.length > mostText ? undefined : content;
      if (!content.subarray(0, HEAD_BYTES).some((sign) => sign < LEAST_SIGN)) return asItIs;
      count += 1;
      const file = path.join(folder, `${count}`);
      await writeFile(file, content);
      return textOf(file, content, asItIs).catch(() => undefined);
    });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function textOf(file: string, content: Buffer, asItIs: Buffer | undefined) {
  switch (documentFormatOf(file)) {
    case "picture":
    case "fax":
      return PICTURE;
    case "office":
    case "openDocument":
      return Buffer.from(await linesOfOffice(file));
    case "pdf":
      return Buffer.from(partsOfPdf(content.toString("latin1")).join("\n"));
    case "compound":
      return undefined;
    default:
      return asItIs;
  }
}

/**
 * A line for each page, picture and font. To turn, join or sign pages leaves them as they are, and to read their words would
 * take seconds.
 */
const partsOfPdf = (pdf: string): string[] =>
  Array.from(pdf.matchAll(PDF_PART), ([, kind = "", part = ""]) =>
    WRITTEN_ANEW.test(kind) ? "" : createHash("sha256").update(part, "latin1").digest("hex"),
  );

const linesOfOffice = (file: string): Promise<string> =>
  withZipArchive(file, MOST_PARTS, async (archive) => {
    const parts = [...archive.values()].filter(({ name }) => name.endsWith(".xml"));
    if (parts.reduce((sum, { declaredBytes }) => sum + declaredBytes, 0) > MOST_XML_BYTES)
      throw new RangeError("too long to compare");
    const shared: string[] = [];
    for (const part of parts.filter(isShared))
      for await (const line of linesOfXml(part, [])) shared.push(line);
    const lines: string[] = [];
    let length = 0;
    for (const part of parts.filter((one) => !isShared(one)))
      for await (const line of linesOfXml(part, shared)) {
        length += line.length;
        // A thousand cells may name the same long text.
        if (length > MOST_XML_BYTES) throw new RangeError("too long to compare");
        lines.push(line);
      }
    return lines.join("\n");
  });

const isShared = ({ name }: ZipEntry): boolean => name.endsWith("/sharedStrings.xml");

/**
 * Without the results of formulas, which a program may leave out. Many cells only name a text that they share, by a number that
 * each program gives anew: they have that text, or two that were exchanged would look as before.
 */
async function* linesOfXml(part: ZipEntry, shared: readonly string[]): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  const open: { text: string; isResult: boolean; isNamed: boolean }[] = [];
  let unread: RegExp | undefined;
  let rest = "";
  for await (const bytes of part.pieces()) {
    const xml = rest + decoder.decode(bytes, { stream: true });
    const end = Math.max(xml.lastIndexOf("<"), 0);
    rest = xml.slice(end);
    for (const [, closes, name = "", attributes = "", isEmpty, text] of xml
      .slice(0, end)
      .matchAll(XML_PIECE)) {
      const line = open.at(-1);
      if (text !== undefined) {
        if (line && !unread?.test(text)) line.text += text;
      } else if (name === "instrText") unread = closes || isEmpty ? undefined : /./;
      else if (name === "fldSimple") unread = closes || isEmpty ? undefined : PAGE_NUMBER;
      else if (name === "fldChar") unread = attributes.includes("separate") ? PAGE_NUMBER : undefined;
      else if (name === "f" && line) line.isResult = true;
      else if (!LINES.has(name) || isEmpty) continue;
      else if (!closes) open.push({ text: "", isResult: false, isNamed: /\bt=["']s["']/.test(attributes) });
      else {
        const done = open.pop();
        if (done && !done.isResult) yield done.isNamed ? (shared[Number(done.text)] ?? "") : plain(done.text);
      }
    }
  }
}

/** Programs write the same number with more digits or less. */
const plain = (text: string): string =>
  /^-?\d+\.\d{9,}(?:E-?\d+)?$/i.test(text) ? String(Number(Number(text).toPrecision(12))) : decodeXml(text);
