/*
 * Turns a pack file into a new workspace while the archive stays open. An app is verified first
 * and gets its dependencies, and a refusal there is returned before any folder is made. The files
 * are then unpacked into a staging folder, which is renamed once it is whole, and settled as a
 * workspace with a conversation. The chosen tasks go into that conversation, an app is recorded as
 * installed, and the characters come last. A throw inside the inNewFolder callback undoes the
 * folder and the workspace, so importTasks throws where the import must fail, while
 * importCharacters returns its failure as a value.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import path from "node:path";
import type { DependencyRefusal, ImportedPack, PackImportRequest } from "../../../shared/channels/index.ts";
import { uniqueStrings } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { noteBroughtFiles } from "../apps/brought-files.ts";
import { recordInstalled } from "../apps/installed-apps.ts";
import { installAppDependencies } from "./dependencies.ts";
import { importWorkspacePack, prepareExtraction } from "./extraction.ts";
import { APP_KIND, CHARACTERS_ENTRY, PackFailure } from "./format.ts";
import type { PackNeighbours } from "./neighbours.ts";
import { inNewFolder, safeFolderName, settleApp, settleWorkspace } from "./new-workspace.ts";
import type { OnProgress } from "./progress.ts";
import { type OpenPack, withPack } from "./reader.ts";
import { verifyLocalApp } from "./signature.ts";

/** Makes a new workspace of a pack file. Throws for a pack that is refused, and leaves nothing of it behind. */
export function importWorkspacePackagePath(
  neighbours: PackNeighbours,
  request: PackImportRequest,
  onProgress?: OnProgress,
): Promise<({ ok: true } & ImportedPack) | DependencyRefusal> {
  const { projects, skills } = neighbours;
  const filePath = request.filePath.trim();
  return withPack(filePath, async (pack) => {
    const { manifest } = pack;
    const isApp = manifest.kind === APP_KIND;
    onProgress?.(0);
    const extraction = await prepareExtraction(pack);
    if (isApp) await verifyLocalApp(pack, neighbours.loadPublicKey());
    const required = {
      skills: uniqueStrings(manifest.requiredSkills),
      runtimePacks: uniqueStrings(manifest.requiredRuntimePacks),
    };
    const dependencies = isApp ? await installAppDependencies(neighbours, required) : null;
    if (dependencies && !dependencies.ok) return dependencies;

    const parent = path.resolve(request.targetParent || path.dirname(projects.defaultPath));
    // The first proposal with text wins: a folderName of "a/b" gives "a-b", and inNewFolder takes
    // "a-b-2" when that exists.
    const name = safeFolderName([manifest.folderName, manifest.appId, manifest.name], "imported-workspace");
    const sha256 = isApp ? await sha256OfFile(filePath) : "";
    const unpack = async (staged: string) => {
      await importWorkspacePack(extraction, staged, onProgress);
      // Still on the staging folder, so a failure here ends the import before a folder has the
      // final name.
      if (isApp) noteBroughtFiles(staged, extraction);
    };
    return inNewFolder(neighbours, { parent, name, unpack }, async (folder) => {
      const settled = await (isApp ? settleApp : settleWorkspace)(neighbours, {
        manifest,
        extraction,
        folder,
      });
      const automations = await importTasks(
        neighbours,
        pack,
        request.selectedAutomationIndexes ?? [],
        settled,
      );
      const app = { id: manifest.appId, latestVersion: manifest.version, sha256 };
      const isUnsigned = !manifest.signature;
      // Null for a plain pack, because dependencies is null there.
      const installedApp =
        dependencies && recordInstalled({ app, manifest, isUnsigned, ...settled, ...dependencies });
      // Read after the dependencies and the pack's own skills are settled, so missingSkills names
      // only what is still not enabled.
      const enabled = skills.getGloballyEnabledSkillIds();
      return {
        ok: true as const,
        ...settled,
        ...automations,
        installedApp,
        missingSkills: required.skills.filter((id) => !enabled.includes(id)),
        characterWorlds: await importCharacters(neighbours, pack),
        state: projects.getAppState(),
      };
    });
  });
}

async function importTasks(
  { tasks }: PackNeighbours,
  { zip }: OpenPack,
  indexes: readonly number[],
  { projectId, sessionId }: Pick<ImportedPack, "projectId" | "sessionId">,
): Promise<Pick<ImportedPack, "importedAutomations" | "skippedAutomations">> {
  const { automationTemplates, skippedAutomations } = await tasks.read(zip.get(tasks.entryName) ?? null);
  // The indexes are positions in the list just read: [2, 0, 2] on three templates picks the first
  // and the third, once each and in the pack's order. An index out of range picks nothing.
  const selected = automationTemplates.filter((_template, index) => indexes.includes(index));
  if (selected.length === 0) return { importedAutomations: [], skippedAutomations };
  const imported = tasks.importPaused(selected, { projectId, sessionId });
  if (!imported.ok) throw new PackFailure("AUTOMATION_IMPORT_FAILED", imported.error || "UNKNOWN");
  return {
    importedAutomations: imported.tasks,
    skippedAutomations: [...skippedAutomations, ...imported.skipped],
  };
}

async function importCharacters(
  { characters }: PackNeighbours,
  { zip }: OpenPack,
): Promise<ImportedPack["characterWorlds"]> {
  const entry = zip.get(CHARACTERS_ENTRY);
  try {
    // An absent or empty section gives null. The await has to stay inside the try, or a rejected
    // restore would pass by the catch and undo the whole import.
    return entry?.declaredBytes ? await characters.restore(entry) : null;
  } catch (error) {
    return { ok: false, error: errorCode(error) || errorMessage(error) || "IMPORT_FAILED" };
  }
}

async function sha256OfFile(file: string): Promise<string> {
  const hash = createHash("sha256");
  // Hashed piece by piece, so that a large pack is not held in memory whole.
  for await (const piece of createReadStream(file)) hash.update(piece);
  return hash.digest("hex");
}
