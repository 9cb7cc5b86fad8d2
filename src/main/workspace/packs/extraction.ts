/*
 * Checks an opened pack and unpacks it into a new folder. The checks come first and yield a map
 * from target path to archive entry; importWorkspacePack then writes what is in that map and
 * nothing else. A pack's skills do not become part of the workspace at once: they land in a
 * staging folder, where stagedSkills picks up the whole ones. So the order is prepareExtraction,
 * importWorkspacePack, stagedSkills, which unpackPackSkills follows with a map cut down to the
 * skills.
 */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { isSkillId } from "../../../shared/skill-ids/index.ts";
import { plainText, recordsOf } from "../../../shared/values/index.ts";
import {
  assertSafeEntry,
  errorCode,
  unpackEntry,
  unsafePath,
  WORK_FOLDER,
  type ZipEntry,
} from "../../base/index.ts";
import {
  assertImportArchiveLimits,
  below,
  CONVENTIONS_ENTRY,
  hidden,
  MAX_TEXT_BYTES,
  PackFailure,
  SKILLS_PREFIX,
  workspacePathOf,
} from "./format.ts";
import { namesAsResolved, obeyedByGit } from "./git-folders.ts";
import { type OnProgress, trackProgress } from "./progress.ts";
import { type OpenPack, withPack } from "./reader.ts";
import { normalizeWorkspaceSkillExport, type PackSkill } from "./skills.ts";

/**
 * Shared by both ends: skillFilesOf builds the target paths with it, and stagedSkills looks for
 * the skills there.
 */
const STAGED_SKILLS = `${WORK_FOLDER}/imported-skills`;
/** In a new folder these mean that the disk takes two names for one, or cannot hold a name. */
const NAME_FAILURES = ["EEXIST", "ENOTDIR", "EISDIR", "ENAMETOOLONG", "EILSEQ"];

/** A pack that has passed every check which needs no writing. */
export interface Extraction {
  /** By their path below the new folder. */
  readonly files: ReadonlyMap<string, ZipEntry>;
  readonly skills: readonly { readonly id: string; readonly enabled: boolean }[];
  readonly conventions: string;
}

export async function prepareExtraction(pack: OpenPack): Promise<Extraction> {
  const { zip } = pack;
  // These are the sizes that the archive declares, so a pack beyond the limits is refused before
  // anything is unpacked.
  assertImportArchiveLimits([...zip.values()].map(({ declaredBytes }) => declaredBytes));
  for (const entry of zip.values()) assertSafeEntry(entry, entry.name);
  const workspaceFiles = workspaceFilesOf(pack);
  const skills = declaredSkills(pack);
  if (workspaceFiles.length === 0 && skills.length === 0) throw new PackFailure("WORKSPACE_PACK_EMPTY");
  // A pack with both layouts holds each skill file twice, under two prefixes but with one target
  // path. The map keeps one entry for each path, the later one.
  const files = new Map([...workspaceFiles, ...skillFilesOf(pack, new Set(skills.map(({ id }) => id)))]);
  // Checked once more under the path that is written to, because cutting prefixes and normalizing
  // have made it differ from the name checked above.
  for (const [relPath, entry] of files) assertSafeEntry(entry, relPath);

  // The copy in the hidden folder is preferred, and the legacy one serves where that is missing.
  // The declared size is tested before the text is read into memory.
  const conventions = zip.get(hidden(CONVENTIONS_ENTRY)) ?? zip.get(CONVENTIONS_ENTRY);
  if (conventions && conventions.declaredBytes > MAX_TEXT_BYTES) throw new PackFailure("PACK_FILE_TOO_LARGE");
  return { files, skills, conventions: (await conventions?.read())?.toString() ?? "" };
}

/** Into a new folder, which the caller removes after a failure. */
export async function importWorkspacePack(
  { files }: Extraction,
  folder: string,
  onProgress?: OnProgress,
): Promise<void> {
  await mkdir(folder, { recursive: true });
  const sizes = [...files.values()].map(({ declaredBytes }) => declaredBytes);
  const onBytes = trackProgress(sizes, onProgress);
  for (const [relPath, entry] of files) {
    // Errors that speak of the name are told with the path that caused them, such as two names
    // that differ only in case on a disk that ignores it. Others, such as a full disk, pass on
    // unchanged.
    await unpackEntry(entry, folder, relPath, onBytes).catch((error: unknown) => {
      throw NAME_FAILURES.includes(errorCode(error)) ? new PackFailure("PACK_NAME_UNUSABLE", relPath) : error;
    });
  }
}

/** The skills that an extraction has left in the folder, as far as they are whole. */
export const stagedSkills = ({ skills }: Extraction, folder: string): PackSkill[] =>
  skills.flatMap(
    (skill) =>
      normalizeWorkspaceSkillExport({ ...skill, dir: path.join(folder, STAGED_SKILLS, skill.id) }) ?? [],
  );

const NO_PACK = ["NOT_A_WORKSPACE_PACK", "MANIFEST_CORRUPT", "PACK_TOO_NEW", "WORKSPACE_PACK_EMPTY"];

/** Unpacks a pack's skills alone and answers their folders. None for a zip file that is no pack. */
export function unpackPackSkills(file: string, folder: string): Promise<string[]> {
  return withPack(file, async (pack) => {
    // The whole pack is checked although only its skills are unpacked, so an unsafe workspace file
    // makes this fail as well.
    const whole = await prepareExtraction(pack);
    const files = new Map([...whole.files].filter(([relPath]) => relPath.startsWith(STAGED_SKILLS)));
    await importWorkspacePack({ ...whole, files }, folder);
    return stagedSkills(whole, folder).map(({ dir }) => dir);
  }).catch((error: unknown) => {
    // A file beyond the size limits or with an unsafe path has another code, and so still ends in
    // an error and not in an empty list.
    if (NO_PACK.includes(errorCode(error))) return [];
    throw error;
  });
}

function workspaceFilesOf({ zip, layout }: OpenPack): [string, ZipEntry][] {
  const files = [...zip.values()].flatMap((entry) => {
    const relPath = workspacePathOf(entry.name, layout, zip);
    return relPath ? { entry, relPath, names: namesAsResolved(relPath) } : [];
  });
  // The judgement needs the names of all files together, so they are gathered in a first pass and
  // filtered in a second.
  const isPassedOver = obeyedByGit(files.map(({ names }) => names));
  return files.flatMap(({ entry, relPath, names }): [string, ZipEntry][] => {
    // Such a path refuses the whole pack. It is tested before the files that are passed over, so
    // it can't slip by as one of those.
    if (names.includes(WORK_FOLDER) && names.includes("hooks")) throw unsafePath(entry.name);
    // Normalizing makes "a//b" and "a/./b" one key, "a/b", in the map of files.
    return isPassedOver(names) ? [] : [[path.posix.normalize(relPath), entry]];
  });
}

function declaredSkills({ manifest }: OpenPack): Extraction["skills"] {
  const declared = recordsOf(manifest.workspaceSkills).map(({ id, enabled }) => ({
    id: plainText(id).trim(),
    enabled: enabled !== false,
  }));
  // For an id that is declared twice the last record counts: x enabled and then x disabled gives
  // one x, disabled. A record without the flag counts as enabled.
  return [...new Map(declared.filter(({ id }) => isSkillId(id)).map((skill) => [skill.id, skill])).values()];
}

function skillFilesOf({ zip }: OpenPack, ids: ReadonlySet<string>): [string, ZipEntry][] {
  return [...zip.values()].flatMap((entry): [string, ZipEntry][] => {
    // From "notes/docs/a.md" below either prefix, the id is "notes" and the whole rest is kept
    // below the staging folder. A file that lies directly under the prefix belongs to no skill and
    // is left out, as is one whose id the manifest doesn't declare.
    const rest = below(hidden(SKILLS_PREFIX), entry.name) || below(SKILLS_PREFIX, entry.name);
    const [id = "", ...inSkill] = rest.split("/");
    return ids.has(id) && inSkill.length > 0 ? [[`${STAGED_SKILLS}/${rest}`, entry]] : [];
  });
}
