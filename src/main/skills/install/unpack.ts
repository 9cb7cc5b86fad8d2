import { createWriteStream, mkdirSync, statSync } from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import type { Entry, Options, ZipFile } from "yauzl";
import { errorCode, errorMessage, isInsideFolder } from "../../base/index.ts";
import { invalidPackage, SkillRefused } from "./refusal.ts";
import { MAX_SKILL_FILES, MAX_SKILLPACK_BYTES } from "./skill-folder.ts";

const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

/** Every entry is judged before the first is written. The reader holds each to the size that it declares. */
export async function unpackSkillPackage(file: string, target: string): Promise<void> {
  if (statSync(file).size > MAX_SKILLPACK_BYTES) throw invalidPackage("Skill package exceeds size limit");
  const { default: yauzl } = await import("yauzl");
  let zip: ZipFile | undefined;
  try {
    zip = await promisify<string, Options, ZipFile>(yauzl.open)(file, { autoClose: false });
    if (zip.entryCount > MAX_SKILL_FILES) throw invalidPackage("Skill package exceeds size limit");
    const files = (await entriesOf(zip)).filter(({ fileName }) => !fileName.endsWith("/"));
    refuseHostile(files, target);
    mkdirSync(target, { recursive: true });
    const read = promisify<Entry, NodeJS.ReadableStream>(zip.openReadStream.bind(zip));
    for (const entry of files) {
      const written = path.join(target, entry.fileName);
      mkdirSync(path.dirname(written), { recursive: true });
      const mode = modeOf(entry) & 0o100 ? 0o755 : 0o644;
      await pipeline(await read(entry), createWriteStream(written, { mode }));
    }
  } catch (error) {
    if (error instanceof SkillRefused || ["ENOSPC", "EDQUOT", "EFBIG"].includes(errorCode(error) ?? ""))
      throw error;
    const isUnsafe = /^(absolute path|invalid relative path|invalid characters)/.test(errorMessage(error));
    throw invalidPackage(isUnsafe ? "Archive path is unsafe" : "Invalid archive");
  } finally {
    zip?.close();
  }
}

function entriesOf(zip: ZipFile): Promise<Entry[]> {
  return new Promise((resolve, reject) => {
    const entries: Entry[] = [];
    zip.on("entry", (entry: Entry) => entries.push(entry));
    zip.on("end", () => resolve(entries));
    zip.on("error", reject);
  });
}

const modeOf = (entry: Entry) => entry.externalFileAttributes >>> 16;

function refuseHostile(files: readonly Entry[], target: string): void {
  const leaves = (entry: Entry) =>
    (modeOf(entry) & FILE_TYPE) === SYMBOLIC_LINK ||
    !isInsideFolder(target, path.resolve(target, entry.fileName));
  if (files.some(leaves)) throw invalidPackage("Archive path is unsafe");
  if (files.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0) > MAX_SKILLPACK_BYTES)
    throw invalidPackage("Skill package exceeds size limit");
}
