import { type FileHandle, open, stat } from "node:fs/promises";
import type { ArtifactDeliveryCheck } from "../../../shared/records/index.ts";

/** No larger file is read whole. */
export const MAX_DEEP_CHECK_BYTES = 20 * 1024 * 1024;
const OOXML_EXTENSIONS = [".docx", ".xlsx", ".pptx"];
const HEAD_BYTES = 16;
/** Readers look so far for both marks of a PDF: some writers put a line before the first. */
const PDF_EDGE_BYTES = 1024;
/** Under a password, an Office file is no zip but the container of the older formats, with this entry. */
const COMPOUND_MARK = "\xd0\xcf\x11\xe0";
const ENCRYPTED_ENTRY = Buffer.from("EncryptedPackage", "utf16le");

/** Whether a file can be what its extension says. A file that cannot be read is a result, not an error. */
export async function structureCheck(
  file: string,
  ext: string,
): Promise<ArtifactDeliveryCheck["checks"]["structure"]> {
  const fault = await faultOf(file, ext).catch(() => "structure_check_failed");
  return { ok: !fault, reason: fault || "structure_valid" };
}

async function faultOf(file: string, ext: string): Promise<string> {
  if (!file) return "missing_path";
  const stats = await stat(file).catch(() => null);
  if (!stats) return "missing_file";
  if (!stats.isFile() || stats.size === 0) return "empty_file";
  const check = ext === ".pdf" ? pdfFault : OOXML_EXTENSIONS.includes(ext) ? ooxmlFault : null;
  if (!check) return "";
  const handle = await open(file);
  try {
    return await check(handle, stats.size);
  } finally {
    await handle.close();
  }
}

async function pdfFault(handle: FileHandle, size: number): Promise<string> {
  if (!(await textAt(handle, 0, PDF_EDGE_BYTES)).includes("%PDF-")) return "invalid_pdf_header";
  const tail = await textAt(handle, Math.max(0, size - PDF_EDGE_BYTES), PDF_EDGE_BYTES);
  return tail.includes("%%EOF") ? "" : "missing_pdf_eof";
}

async function ooxmlFault(handle: FileHandle, size: number): Promise<string> {
  const head = await textAt(handle, 0, HEAD_BYTES);
  const isCompound = head.startsWith(COMPOUND_MARK);
  if (!isCompound && !head.startsWith("PK")) return "invalid_ooxml_header";
  if (size > MAX_DEEP_CHECK_BYTES) return "";
  const content = await handle.readFile();
  if (isCompound) return content.includes(ENCRYPTED_ENTRY) ? "" : "invalid_ooxml_header";
  return content.includes("[Content_Types].xml") ? "" : "missing_content_types";
}

async function textAt(handle: FileHandle, position: number, length: number): Promise<string> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
  return buffer.toString("latin1", 0, bytesRead);
}
