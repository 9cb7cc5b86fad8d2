import { readFile } from "node:fs/promises";
import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";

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

export type CompoundKind = (typeof KINDS)[number][1];

/** For an Office document, the format that it can be converted to. Null for what is none: installers use it too. */
export async function compoundKindOf(filePath: string): Promise<CompoundKind | null> {
  const bytes = await readFile(filePath);
  const reader = new Reader(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  reader.parse();
  const names = new Set(reader.rootFolder().fileNames());
  return KINDS.find(([name]) => names.has(name))?.[1] ?? null;
}
