import { mkdirSync, statSync } from "node:fs";
import { assertSafeEntry, errorCode, unpackEntry, withZipArchive } from "../../base/index.ts";
import { invalidPackage, SkillRefused } from "./refusal.ts";
import { MAX_SKILL_FILES, MAX_SKILLPACK_BYTES } from "./skill-folder.ts";

/** Every entry is judged before the first is written. */
export async function unpackSkillPackage(file: string, target: string): Promise<void> {
  if (statSync(file).size > MAX_SKILLPACK_BYTES) throw invalidPackage("Skill package exceeds size limit");
  await withZipArchive(file, MAX_SKILL_FILES, async (archive) => {
    const entries = [...archive.values()];
    for (const entry of entries) assertSafeEntry(entry, entry.name);
    if (entries.reduce((sum, { declaredBytes }) => sum + declaredBytes, 0) > MAX_SKILLPACK_BYTES)
      throw invalidPackage("Skill package exceeds size limit");
    mkdirSync(target, { recursive: true });
    for (const entry of entries) await unpackEntry(entry, target, entry.name);
  }).catch(refuseArchive);
}

/** Throws the refusal for an archive that could not be unpacked. A full disk is not the archive's fault. */
export function refuseArchive(error: unknown): never {
  const code = errorCode(error);
  if (error instanceof SkillRefused || ["ENOSPC", "EDQUOT", "EFBIG"].includes(code)) throw error;
  if (/_TOO_(?:LARGE|MANY)/.test(code)) throw invalidPackage("Skill package exceeds size limit");
  throw invalidPackage(code === "UNSAFE_PATH" ? "Archive path is unsafe" : "Invalid archive");
}
