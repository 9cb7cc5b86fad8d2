import { readFile } from "node:fs/promises";
import path from "node:path";
import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";
import { decodeText } from "../../../shared/charsets/index.ts";

/** What lies at the top of the container names the program that wrote it. */
const KINDS = [
  ["EncryptedPackage", "encrypted"],
  ["__properties_version1.0", "message"],
  ["PowerPoint Document", "pptx"],
  ["Workbook", "xlsx"],
  ["Book", "xlsx"],
  ["WordDocument", "docx"],
  ["MatOST", "docx"],
] as const;

/** Author, who saved it last, manager and company, by their numbers in either list of properties. */
const MAKERS = [
  ["\x05SummaryInformation", [4, 8]],
  ["\x05DocumentSummaryInformation", [14, 15]],
] as const;
const FIRST_LIST = 44;
const WIDE_TEXT = 31;
/** A file of another kind, as Office wraps it, with the place where it lay. */
const WRAPPED = "\x01Ole10Native";
const PATH = /(?:[a-z]:|\\)\\[^\0]+/i;

export type CompoundKind = (typeof KINDS)[number][1];

/** For an Office document, the format that it can be converted to. Null for what is none: installers use it too. */
export async function compoundKindOf(filePath: string): Promise<CompoundKind | null> {
  const names = new Set(folderIn(await readFile(filePath)).fileNames());
  return KINDS.find(([name]) => names.has(name))?.[1] ?? null;
}

/** Whom an older document, or an object of another program, names beside its text, and the folder in which it lay. */
export function makersInCompound(content: Buffer): Readonly<Record<"people" | "folders", string[]>> {
  const folder = folderIn(content);
  const wrapped = folder.readFile(WRAPPED);
  const [place = ""] = PATH.exec(wrapped ? Buffer.from(wrapped).toString("latin1") : "") ?? [];
  const people = MAKERS.flatMap(([list, numbers]) => {
    const properties = folder.readFile(list);
    return properties ? textsIn(Buffer.from(properties), numbers) : [];
  });
  return { people: people.filter((name) => name.trim()), folders: place ? [path.win32.dirname(place)] : [] };
}

function folderIn(bytes: Buffer) {
  const reader = new Reader(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  reader.parse();
  return reader.rootFolder();
}

/** Each list has the number and the place of its properties, and there their type, length and value. */
function textsIn(properties: Buffer, wanted: readonly number[]): string[] {
  const start = properties.readUInt32LE(FIRST_LIST);
  // A damaged list may name billions.
  const count = Math.min(properties.readUInt32LE(start + 4), properties.length / 8);
  return Array.from({ length: count }, (_, index) => start + 8 + 8 * index).flatMap((entry) => {
    if (!wanted.includes(properties.readUInt32LE(entry))) return [];
    const place = start + properties.readUInt32LE(entry + 4);
    const length = properties.readUInt32LE(place + 4);
    const isWide = properties.readUInt32LE(place) === WIDE_TEXT;
    const bytes = properties.subarray(place + 8, place + 8 + (isWide ? 2 * length : length));
    return (isWide ? bytes.toString("utf16le") : decodeText(bytes)).replaceAll("\0", "");
  });
}
