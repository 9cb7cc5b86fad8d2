/*
 * Computes the fingerprints by which registries, entries and skill folders are compared. Each
 * value is first written as canonical text and then hashed, so equal content gives an equal
 * revision. Changing which fields take part, their defaults or the order of files changes the
 * revisions, and they no longer match those already published.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { compareCodeUnits, type LooseRecord, type Stored } from "../../../shared/values/index.ts";
import { sha256Hex, stableStringify } from "../../base/index.ts";

export interface SkillFile {
  /** With "/" on every system. */
  readonly path: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

type Hashed = Record<
  "schemaVersion" | "publisher" | "categories" | "capabilities" | "remoteIndexes" | "skills",
  unknown
>;

/**
 * Left out at any depth, whether file or folder.
 */
const UNHASHED_NAMES = new Set([".DS_Store", "__pycache__", "node_modules", ".git"]);

/** The canonical text of a value, as a registry's publisher computes it. */
export const stable = (value: unknown): string => stableStringify(value, compareCodeUnits);

/** When and where a registry was published takes no part. */
export function registryRevision(registry: Stored<Hashed>): string {
  // A field that is undefined is hashed as its default, so leaving out `remoteIndexes` and giving
  // [] come to the same revision.
  const {
    schemaVersion = 1,
    publisher = "",
    categories = [],
    capabilities = {},
    remoteIndexes = [],
    skills = [],
  } = registry;
  return sha256Hex(stable({ schemaVersion, publisher, categories, capabilities, remoteIndexes, skills }));
}

export function entryRevision(entry: LooseRecord): string {
  return sha256Hex(stable(withoutStamps(entry)));
}

/** What a catalogue carries as an entry's `contentRevision`. */
export function skillContentRevision(
  entry: LooseRecord,
  skillMarkdown = "",
  manifest: LooseRecord | null = null,
  files: readonly SkillFile[] = [],
): string {
  // Line ends are made the same in the guide text only. The digests in `files` are over the bytes
  // as they are.
  const content = {
    entry: withoutStamps(entry),
    skillMarkdown: skillMarkdown.replaceAll("\r\n", "\n"),
    manifest,
    files,
  };
  return sha256Hex(stable(content));
}

export function skillDirectoryFiles(skillDir: string): SkillFile[] {
  const below = (relative: string): SkillFile[] =>
    readdirSync(path.join(skillDir, relative), { withFileTypes: true }).flatMap((entry) => {
      const name = path.posix.join(relative, entry.name);
      if (UNHASHED_NAMES.has(entry.name)) return [];
      // A symbolic link is neither file nor folder here, so it is left out and never followed.
      if (!entry.isFile()) return entry.isDirectory() ? below(name) : [];
      const bytes = readFileSync(path.join(skillDir, name));
      return [{ path: name, sizeBytes: bytes.length, sha256: sha256Hex(bytes) }];
    });
  // The list is hashed in its order, and folders are not read in the same order everywhere. The
  // fixed "en" keeps the system's language out of it.
  return below("").sort((left, right) => left.path.localeCompare(right.path, "en"));
}

/**
 * A revision cannot be part of what it is computed from. The copy leaves the caller's entry as it
 * was.
 */
const withoutStamps = (entry: LooseRecord) => ({
  ...entry,
  contentRevision: undefined,
  fetchedAt: undefined,
});
