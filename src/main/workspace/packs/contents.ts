/*
 * Turns an export plan and the texts that go with it into the ordered list of entries from which a
 * pack is written, its manifest among them. The full path is entriesOf: it builds the manifest,
 * the legacy entries and a second set in the root layout, then picks one of the two lists. Both
 * layouts take conventions and skills from twinnedEntries, so their copies agree. The manifest and
 * the entries pass over the same incomplete skills, so none is declared without its files.
 */
import type { WorkspaceExportPlan } from "./export-plan.ts";
import {
  APP_KIND,
  CONVENTIONS_ENTRY,
  FILES_PREFIX,
  hidden,
  legacyCompatibilityManifest,
  MANIFEST_ENTRY,
  MAX_ENTRIES,
  MAX_ROOT_LAYOUT_BYTES,
  PACK_KIND,
  PACK_SCHEMA_VERSION,
  SKILLS_PREFIX,
  type WorkspacePackManifest,
  workspacePathOf,
} from "./format.ts";
import { type ListedSkill, SKILL_GUIDE_FILE, SKILL_MANIFEST_FILE, skillEntryOf } from "./skills.ts";
import { fileEntry, textEntry, type WrittenEntry } from "./writer.ts";

/** All that goes into a pack. */
export interface PackContents {
  readonly name: string;
  readonly plan: Pick<WorkspaceExportPlan, "files" | "workspaceApp">;
  readonly conventions: string;
  readonly requiredSkills: readonly string[];
  readonly workspaceSkills: readonly ListedSkill[];
  readonly automationCount: number;
  /** The entries of other areas. */
  readonly sections: readonly WrittenEntry[];
  readonly exportedAt: string;
}

export function manifestOf(contents: PackContents): WorkspacePackManifest {
  const { files, workspaceApp: app } = contents.plan;
  // An empty string or list becomes undefined, and JSON.stringify then leaves the key out: an app
  // without a publisher gets no such key in the written manifest.
  const unlessEmpty = <Value extends { length: number }>(value?: Value) =>
    value?.length ? value : undefined;
  return {
    schemaVersion: PACK_SCHEMA_VERSION,
    kind: app ? APP_KIND : PACK_KIND,
    appId: unlessEmpty(app?.appId),
    name: contents.name || "workspace",
    description: "",
    version: unlessEmpty(app?.version),
    appDataPaths: unlessEmpty(app?.dataPaths.map((dataPath) => `${dataPath}/`)),
    exportedAt: contents.exportedAt,
    fileCount: files.length,
    hasConventions: contents.conventions !== "",
    requiredSkills: [...new Set([...contents.requiredSkills, ...(app?.requiredSkills ?? [])])],
    requiredRuntimePacks: unlessEmpty(app?.requiredRuntimePacks),
    publisher: unlessEmpty(app?.publisher),
    workspaceSkills: contents.workspaceSkills.filter(isWhole).map(skillEntryOf),
    automationCount: contents.automationCount,
  };
}

export const manifestEntry = (name: string, manifest: WorkspacePackManifest) =>
  textEntry(name, JSON.stringify(manifest, null, 2));

/** Without the manifest. */
export const legacyEntries = (contents: PackContents): WrittenEntry[] => [
  ...contents.plan.files.map((file) => fileEntry(FILES_PREFIX + file.relPath, file)),
  ...contents.sections,
  ...twinnedEntries(contents),
];

/** The legacy layout, and the root layout beside it where that is affordable and reads back as the same files. */
export function entriesOf(contents: PackContents): WrittenEntry[] {
  const { files } = contents.plan;
  const manifest = manifestOf(contents);
  const legacy = [
    ...legacyEntries(contents),
    manifestEntry(MANIFEST_ENTRY, legacyCompatibilityManifest(manifest)),
  ];
  const both = [
    ...files.map((file) => fileEntry(file.relPath, file)),
    ...twinnedEntries(contents).map((entry) => ({ ...entry, name: hidden(entry.name) })),
    manifestEntry(hidden(MANIFEST_ENTRY), manifest),
    ...legacy,
  ];
  const names = new Set(both.map(({ name }) => name));
  // The set is smaller than the list when two entries share a name, for instance when a workspace
  // file is called like an entry of the legacy layout. An import finds its files through the same
  // workspacePathOf, so a file that this doesn't recognise in the root layout would be dropped
  // there.
  const hasLegacyMirrorConflict =
    names.size < both.length || files.some(({ relPath }) => !workspacePathOf(relPath, "root", names));
  // Each file is stored twice here, which is why both the entries and the bytes have a bound.
  // Three files with conventions, no skills and no sections make 3 + 1 + 1 root entries and as
  // many legacy ones, 10 in all.
  const isAffordable =
    both.length <= MAX_ENTRIES && files.reduce((sum, { size }) => sum + size, 0) <= MAX_ROOT_LAYOUT_BYTES;
  return isAffordable && !hasLegacyMirrorConflict ? both : legacy;
}

/** What the root layout holds once more in its hidden folder. */
function twinnedEntries({ conventions, workspaceSkills }: PackContents): WrittenEntry[] {
  const skillEntries = workspaceSkills.filter(isWhole).flatMap(({ id, manifest, files, readGuide }) =>
    files.map((file) => {
      // The guide comes from readGuide where there is one, and the skill's manifest from the
      // object in memory; other files are taken as they are on disk.
      const name = `${SKILLS_PREFIX}${id}/${file.relPath}`;
      if (file.relPath === SKILL_GUIDE_FILE && readGuide) return textEntry(name, readGuide());
      return file.relPath === SKILL_MANIFEST_FILE
        ? textEntry(name, `${JSON.stringify(manifest, null, 2)}\n`)
        : fileEntry(name, file);
    }),
  );
  return conventions ? [textEntry(CONVENTIONS_ENTRY, conventions), ...skillEntries] : skillEntries;
}

/**
 * Both files must lie at the top of the skill, since their relative paths are compared whole.
 */
const isWhole = ({ files }: ListedSkill) =>
  [SKILL_GUIDE_FILE, SKILL_MANIFEST_FILE].every((name) => files.some(({ relPath }) => relPath === name));
