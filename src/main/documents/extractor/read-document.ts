import { createDecipheriv, createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { decodeText, encodingOf, isPlainText, knownEncoding } from "../../../shared/charsets/index.ts";
import { PASSWORD_TEXT_VARIABLE } from "../../../shared/locked-files/index.ts";
import { openedOfficeFile } from "../../../shared/locked-office/index.ts";
import { withZipArchive } from "../../base/zip-archive.ts";
import { documentFormatOf } from "../document-format.ts";
import { MAX_INFLATED_BYTES, MAX_PARTS } from "./office-package.ts";
import { type Reading, wholly } from "./reading.ts";

/** Why a file is none of ours, with its name's ending. */
export class UnsupportedFile extends Error {}

/** Each format loads its own libraries only. `depth` counts the mails around the file. */
export async function readDocument(filePath: string, depth = 0): Promise<Reading> {
  const format = documentFormatOf(filePath);
  switch (format) {
    case "pdf":
      return await (await import("./pdf.ts")).readPdf(filePath);
    case "office":
      return await readOffice(filePath);
    case "openDocument":
      return await readConverted(filePath, await openDocumentTarget(filePath));
    case "compound":
      return await readCompoundFile(filePath, depth);
    case "richText":
      return await readRichText(filePath);
    case "mail":
      return await (await import("./mail.ts")).readMail(filePath, depth, readDocument);
    case "fax":
    case "picture":
      return await (await import("./recognition.ts")).readImage(filePath);
    default:
      return await readPlainText(filePath);
  }
}

/** Scans that were pasted into a letter, or slides that are pictures, leave nothing but their marks. */
const WORDLESS = /^## Slide \d+$|\[Picture[^\]\n]*\]/gm;

async function readOffice(file: string | Buffer, isConverted = false): Promise<Reading> {
  const read = await (await import("./office.ts")).readOfficeFile(file, isConverted);
  const isWordless = read.text && !read.text.replace(WORDLESS, "").trim();
  return isWordless ? { ...read, unread: "its pictures" } : read;
}

/** Our own reader knows the words alone, and takes no time. */
const BEYOND_WORDS = /\\(?:trowd|footnote|annotation|revised|deleted|strike|shptxt|(?:up|dn)\d+)\b/;

async function readRichText(filePath: string): Promise<Reading> {
  const words = async () => wholly(await (await import("./rich-text.ts")).readRichText(filePath));
  if (!BEYOND_WORDS.test((await readFile(filePath)).toString("latin1"))) return await words();
  return await readConverted(filePath, "docx").catch(words);
}

async function readPlainText(filePath: string): Promise<Reading> {
  const bytes = await readFile(filePath);
  const text = decodeText(bytes);
  if (!isPlainText(text)) throw new UnsupportedFile();
  const encoding = knownEncoding(bytes) ?? encodingOf(bytes);
  return { ...wholly(text), ...(encoding !== "utf-8" && { encoding }) };
}

async function readConverted(filePath: string, to: "docx" | "xlsx" | "pptx"): Promise<Reading> {
  const { withConverted } = await import("./libre-office.ts");
  return await withConverted(filePath, to, (copy) => readOffice(copy, true));
}

/** Reads all that the file unpacks to first: LibreOffice has no limit of its own. */
export async function openDocumentTarget(filePath: string): Promise<"docx" | "xlsx" | "pptx"> {
  const type = await withZipArchive(filePath, MAX_PARTS, async (archive) => {
    const entries = [...archive.values()];
    const bytes = entries.reduce((sum, { declaredBytes }) => sum + declaredBytes, 0);
    if (bytes > MAX_INFLATED_BYTES) throw new RangeError("The file unpacks to more than 256 MiB.");
    // An entry fails at the first byte beyond what it declares.
    for (const entry of entries) for await (const _piece of entry.pieces());
    return archive.get("mimetype")?.read();
  });
  if (type?.includes("spreadsheet")) return "xlsx";
  return type?.includes("presentation") ? "pptx" : "docx";
}

async function readCompoundFile(filePath: string, depth: number): Promise<Reading> {
  const { compoundKindOf } = await import("./compound-file.ts");
  const kind = await compoundKindOf(filePath);
  if (kind === null) throw new UnsupportedFile();
  if (kind === "encrypted") return await readLocked(filePath);
  if (kind !== "message") return await readConverted(filePath, kind);
  return await (await import("./mail.ts")).readOutlookMessage(filePath, depth, readDocument);
}

/** Nothing of it is written: an unlocked copy would stay where the reading is ended before its time. */
async function readLocked(filePath: string): Promise<Reading> {
  const passwordText = process.env[PASSWORD_TEXT_VARIABLE];
  const opened = openedOfficeFile(await readFile(filePath), passwordText, { createDecipheriv, createHash });
  if (!opened.ok) throw new Error(`${opened.error}: ${opened.message}`);
  return await readOffice(Buffer.from(opened.content));
}
