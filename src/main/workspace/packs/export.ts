/*
 * Previews the export of a workspace, and writes it as a pack. Both ways start from
 * planWorkspaceExport: the preview keeps the summary and adds the warnings of the scans, while the
 * export gathers files, skills, automations and character worlds into entries. These are zipped as
 * a stream of pieces, which savePack appends to a file beside the target. The rename comes last,
 * so a failure in reading, zipping or the size check leaves an earlier pack at the target as it
 * was.
 */
import { randomUUID } from "node:crypto";
import { open, rm } from "node:fs/promises";
import path from "node:path";
import type { PackExportOptions, PackExportPreview } from "../../../shared/channels/index.ts";
import { realPathOf, renameWithRetry } from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { isUsableFolder, type ProjectRecord } from "../../projects/index.ts";
import { entriesOf } from "./contents.ts";
import { planWorkspaceExport, totalsOf } from "./export-plan.ts";
import { EXCLUDED_NAMES } from "./export-rules.ts";
import { CHARACTERS_ENTRY, DEFAULT_MAX_PACKAGE_BYTES, PackFailure } from "./format.ts";
import type { PackNeighbours } from "./neighbours.ts";
import type { OnProgress } from "./progress.ts";
import { scanForSecrets, scanWorkspaceSkillRisks } from "./scans.ts";
import { listSkillFiles, skillEntryOf } from "./skills.ts";
import { textEntry, zipped } from "./writer.ts";

type Sources = Pick<PackNeighbours, "skills" | "tasks" | "characters" | "readLearnedConventions">;
type Workspace = Pick<ProjectRecord, "id" | "name" | "path">;

/** Holds no list of the files, and no absolute path. */
export async function previewExport(
  { skills, tasks, characters, readLearnedConventions }: Sources,
  workspace: Workspace,
  options: PackExportOptions,
): Promise<PackExportPreview> {
  const { files, ...summary } = await planWorkspaceExport(workspace.path, findPrivatePlaces(workspace.path));
  const listed = await listSkillFiles(skills.listWorkspaceSkillExports(workspace.id));
  // The map starts the risk scans of the skills without waiting, so they run beside the scan for
  // secrets. Their promises are awaited together when the answer is put together.
  const workspaceSkills = listed.map(async (skill) => ({
    ...skillEntryOf(skill),
    ...totalsOf(skill.files),
    riskWarnings: await scanWorkspaceSkillRisks(skill),
  }));
  const secretWarnings = await scanForSecrets(files, readLearnedConventions(workspace.id));
  return {
    name: workspace.name,
    workspaceSkills: await Promise.all(workspaceSkills),
    preview: { ...summary, secretWarnings, excludedDirs: EXCLUDED_NAMES },
    requiredSkills: skills.getEnabledRegistrySkillIds(),
    scheduledTasks: tasks.preview(workspace.id),
    ...(options.includeCharacterWorlds && { characterWorlds: await characters.preview(workspace.id) }),
  };
}

/** A file at `filePath` is replaced only by a whole pack, and only by one that can be imported. */
export async function exportWorkspacePack(
  { skills, tasks, characters, readLearnedConventions }: Sources,
  workspace: Workspace,
  options: PackExportOptions & { readonly filePath: string; readonly onProgress?: OnProgress },
): Promise<{ filePath: string; truncated: boolean }> {
  const { filePath, onProgress } = options;
  if (!isUsableFolder(workspace.path)) throw new PackFailure("WORKSPACE_NOT_FOUND");
  onProgress?.(0);
  // With private files included both lists are empty, so the walk holds nothing back as private
  // and rewrites no list. The groups left out below still apply.
  const { places, lists } = options.includePrivateFiles
    ? { places: [], lists: [] }
    : findPrivatePlaces(workspace.path);
  const root = realPathOf(workspace.path);
  // A group that the user leaves out is handed to the walk as one more private place. The name
  // "docs/" becomes the folder docs below the real root, which is the form that the walk compares
  // with.
  const leftOut = (options.leftOutGroups ?? []).map((name) => path.resolve(root, name));
  const { files, workspaceApp, truncated } = await planWorkspaceExport(workspace.path, {
    places: [...places, ...leftOut],
    lists,
  });
  const automations = tasks.write(workspace.id, options.selectedScheduledTaskIds ?? []);
  // A section whose text is null or blank gets no entry in the pack, so an export without
  // character worlds has no trace of them.
  const sections = {
    [tasks.entryName]: automations.text,
    [CHARACTERS_ENTRY]: options.includeCharacterWorlds ? await characters.write(workspace.id) : null,
  };
  const entries = entriesOf({
    name: workspace.name,
    // A pack that is saved into its workspace does not hold the one that it replaces.
    plan: { files: files.filter(({ fullPath }) => fullPath !== filePath), workspaceApp },
    conventions: readLearnedConventions(workspace.id).trim(),
    requiredSkills: skills.getEnabledRegistrySkillIds(),
    workspaceSkills: await listSkillFiles(
      options.includeWorkspaceSkills ? skills.listWorkspaceSkillExports(workspace.id) : [],
    ),
    automationCount: automations.count,
    sections: Object.entries(sections).flatMap(([name, text]) => (text?.trim() ? textEntry(name, text) : [])),
    exportedAt: new Date().toISOString(),
  });
  await savePack(filePath, zipped(entries, onProgress));
  return { filePath, truncated };
}

async function savePack(filePath: string, pieces: AsyncIterable<Buffer>): Promise<void> {
  // The part file lies in the target's own folder, so the rename does not cross to another disk.
  // The random piece keeps two exports to one target apart, and "wx" fails on a name that exists
  // instead of writing into it.
  const part = `${filePath}.${randomUUID().slice(0, 8)}.part`;
  const file = await open(part, "wx");
  try {
    let size = 0;
    for await (const piece of pieces) {
      // Counted before the piece is written, so the part file never grows past the limit; a pack
      // of exactly that size passes.
      size += piece.length;
      if (size > DEFAULT_MAX_PACKAGE_BYTES) throw new PackFailure("PACKAGE_TOO_LARGE");
      await file.appendFile(piece);
    }
    // The bytes must be on the disk before the target's name points to them. Without this, a crash
    // soon after the rename could leave an incomplete pack in place of the old one.
    await file.sync();
    await file.close();
    await renameWithRetry(part, filePath);
  } catch (error) {
    // Closed before it is removed, as Windows may refuse to delete an open file. After a failed
    // rename the handle is closed already, and closing it again does nothing.
    await file.close();
    await rm(part, { force: true });
    throw error;
  }
}
