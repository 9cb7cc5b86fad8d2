import { type LooseRecord, plainText } from "../../../shared/values/index.ts";

/*
 * A pack is a zip file. The legacy layout has the manifest at the top and the workspace below `files/`. The root layout
 * adds each file under its own path, so that a plain unzip gives the workspace, and keeps the rest in a hidden folder.
 */

export const PACK_SUFFIX = ".tovixspace.zip";
export const PACK_SCHEMA_VERSION = 1;
export const PACK_KIND = "tovix-workspace-pack";
export const APP_KIND = "tovix-workspace-app";

export const META_FOLDER = ".tovixspace";
export const MANIFEST_ENTRY = "tovix-workspace.json";
export const CONVENTIONS_ENTRY = "conventions.md";
export const FILES_PREFIX = "files/";
export const SKILLS_PREFIX = "skills/";
export const hidden = (name: string) => `${META_FOLDER}/${name}`;
export const CHARACTERS_ENTRY = hidden("character-worlds.json");

const MIB = 1024 * 1024;
export const MAX_TOTAL_FILES = 20_000;
export const MAX_FILE_BYTES = 200 * MIB;
export const MAX_ROOT_LAYOUT_BYTES = 100 * MIB;
/** For what is read whole: manifests and the conventions. */
export const MAX_TEXT_BYTES = MIB;
export const DEFAULT_MAX_PACKAGE_BYTES = 250 * MIB;
export const MAX_ENTRIES = 2 * MAX_TOTAL_FILES + 100;
const MAX_SHOWN_NAME = 120;
const MAX_UNPACKED_BYTES = 2048 * MIB;

export type PackLayout = "root" | "legacy";

/** Accepted by its kind and version. All else in it is a stranger's word, and read field by field. */
export type WorkspacePackManifest = LooseRecord & { readonly kind: typeof PACK_KIND | typeof APP_KIND };

/** Its message is the code, with the particulars after a colon. */
export class PackFailure extends Error {
  readonly code: string;

  constructor(code: string, particulars = "") {
    super(particulars ? `${code}:${particulars}` : code);
    this.code = code;
  }
}

/** Takes the sizes of all files of an archive. The writer asks too, so that what it writes can be read. */
export function assertImportArchiveLimits(sizes: readonly number[]): void {
  if (sizes.length > MAX_ENTRIES) throw new PackFailure("PACK_TOO_MANY_FILES");
  let total = 0;
  for (const size of sizes) {
    if (!Number.isFinite(size) || size < 0) throw new PackFailure("PACK_SIZE_INVALID");
    if (size > MAX_FILE_BYTES) throw new PackFailure("PACK_FILE_TOO_LARGE");
    total += size;
    if (total > MAX_UNPACKED_BYTES) throw new PackFailure("PACK_UNCOMPRESSED_TOO_LARGE");
  }
}

/** A name of a manifest as it is shown. A longer one would push the review's warnings out of sight. */
export function shownName(given: unknown): string {
  const name = plainText(given)
    .replace(/[\p{Cc}\p{Bidi_Control}\s]+/gu, " ")
    .trim();
  return name.length > MAX_SHOWN_NAME ? `${name.slice(0, MAX_SHOWN_NAME).replace(/\p{Cs}$/u, "")}…` : name;
}

/** What follows the prefix; empty for a name without it. */
export const below = (prefix: string, name: string) =>
  name.startsWith(prefix) ? name.slice(prefix.length) : "";

/** Where an entry belongs in the workspace. Empty for the pack's own entries and for the copies of the other layout. */
export function workspacePathOf(
  name: string,
  layout: PackLayout,
  names: { has(name: string): boolean },
): string {
  if (layout === "legacy") return below(FILES_PREFIX, name);
  const isReserved = name.startsWith(hidden("")) || name === MANIFEST_ENTRY || name === CONVENTIONS_ENTRY;
  const isLegacyFileMirrorEntry = name.startsWith(FILES_PREFIX) && names.has(below(FILES_PREFIX, name));
  const isLegacySkillMirrorEntry = name.startsWith(SKILLS_PREFIX) && names.has(hidden(name));
  return isReserved || isLegacyFileMirrorEntry || isLegacySkillMirrorEntry ? "" : name;
}

/** Readers that know no apps take one for a plain pack. */
export const legacyCompatibilityManifest = (manifest: WorkspacePackManifest): WorkspacePackManifest =>
  manifest.kind === APP_KIND ? { ...manifest, kind: PACK_KIND, originalKind: APP_KIND } : manifest;
