/*
 * Takes an app from its catalogue entry to a recorded workspace. The package is downloaded to a
 * temporary folder and opened, then the target is settled, the dependencies are installed, and
 * only after that are files put in place. An existing copy is updated where it lies, while a new
 * one goes into a folder under a parent that the user chooses. Both ways end in `finish`, which
 * writes the record and drops the project that was replaced.
 */
import { existsSync } from "node:fs";
import { mkdir, mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type {
  Canceled,
  DependencyRefusal,
  InstalledApp,
  InstalledWorkspaceApp,
} from "../../../shared/channels/index.ts";
import { type LooseRecord, listOf, plainText, uniqueStrings } from "../../../shared/values/index.ts";
import { installAppDependencies, whileIdle } from "../packs/dependencies.ts";
import { type Extraction, importWorkspacePack, prepareExtraction } from "../packs/extraction.ts";
import {
  inNewFolder,
  inStagingFolder,
  removeFolder,
  safeFolderName,
  settleApp,
  settleWorkspace,
  type Unpacked,
} from "../packs/new-workspace.ts";
import { type OpenPack, withPack } from "../packs/reader.ts";
import { noteBroughtFiles } from "./brought-files.ts";
import { downloadWorkspaceApp } from "./download.ts";
import { installedCopiesOf, recordInstalled } from "./installed-apps.ts";
import type { AppNeighbours } from "./neighbours.ts";
import { canRemoveInstalledWorkspace, installRoot } from "./placement.ts";
import { updateInPlace } from "./update-in-place.ts";

/** Asks the user for the folder in which the app's own is made. Null when they closed the dialog. */
export type ChooseParent = (question: { defaultPath: string; isUpdate: boolean }) => Promise<string | null>;

type Answer = ({ ok: true } & InstalledApp) | DependencyRefusal | Canceled;

/** Installs an entry of the catalogue, or updates its active copy. Throws for a package that is refused. */
export async function installWorkspaceApp(
  neighbours: AppNeighbours,
  app: LooseRecord,
  chooseParent: ChooseParent,
): Promise<Answer> {
  const downloads = await mkdtemp(path.join(tmpdir(), "tovix-app-"));
  try {
    const file = path.join(downloads, "app.zip");
    const sha256 = await downloadWorkspaceApp(neighbours, app, file);
    // The digest of the downloaded file takes the place of the entry's, so the record holds a
    // digest even when the catalogue gave none.
    return await withPack(
      file,
      (pack) => install(neighbours, { ...app, sha256 }, pack, chooseParent),
      Infinity,
    );
  } finally {
    // Runs after success, cancellation and failure alike. `withPack` is awaited above, so the
    // package is not removed while it is still being read.
    await removeFolder(downloads);
  }
}

async function install(
  neighbours: AppNeighbours,
  app: LooseRecord,
  pack: OpenPack,
  chooseParent: ChooseParent,
): Promise<Answer> {
  const { projects } = neighbours;
  const { manifest } = pack;
  // Comes before the dialog, so a pack that fails here does not first ask the user for a folder.
  const extraction = await prepareExtraction(pack);
  const appId = plainText(app.id || manifest.appId).trim();
  // With `forceNewInstance` the existing copy is not looked at, so the user is asked for a folder
  // and one more copy is made.
  const current = app.forceNewInstance ? null : installedCopiesOf(appId).active;
  const target = await resolveInstallTarget(projects.defaultPath, current, chooseParent);
  // Closing the dialog ends it here, before any dependency is installed or any workspace file is
  // written.
  if (!target) return { ok: false, canceled: true };
  const dependencies = await installDependencies(neighbours, app, manifest);
  // A refusal is handed on unchanged, while the workspace that would have been updated is still as
  // it was.
  if (!dependencies.ok) return dependencies;

  // Needs a folder that is already in place, since it records the app under the settled path and
  // project. The backup path is added to the answer only; the stored record does not hold it.
  const finish = (settled: ReturnType<typeof settleWorkspace>, backup?: { backupPath: string }): Answer => {
    const replaced = "replaced" in target ? target.replaced : null;
    const recorded = recordInstalled({ app, manifest, replaced, ...settled, ...dependencies });
    const superseded = projects.find(recorded?.supersededProjectId);
    // If settling kept the project's id, the superseded project is the one just updated, and
    // removing it would take away the new workspace. An app without an id has no record, and then
    // nothing is removed.
    if (superseded && superseded.id !== settled.projectId) neighbours.removeWorkspace(superseded.id);
    const installedApp = recorded && { ...recorded, ...backup };
    const state = projects.getAppState();
    return { ...dependencies, ...settled, state, missingSkills: [], missingRuntimePacks: [], installedApp };
  };
  if ("replaced" in target) {
    const { backupPath, settled } = await update(neighbours, {
      manifest,
      extraction,
      folder: target.replaced.path,
    });
    return finish(settled, { backupPath });
  }
  // Folder names come before ids and ids before display names, and in each pair the pack's own
  // word stands before the catalogue's.
  const proposals = [manifest.folderName, app.folderName, manifest.appId, app.id, manifest.name, app.name];
  return inNewFolder(
    neighbours,
    {
      ...target,
      name: safeFolderName(proposals, "workspace-app"),
      unpack: (staged) => unpackApp(extraction, staged),
    },
    async (folder) => finish(await settleApp(neighbours, { manifest, extraction, folder })),
  );
}

/**
 * Answers one of two shapes, which the caller tells apart by the key `replaced`, or null when the
 * user chose nothing.
 */
async function resolveInstallTarget(
  defaultWorkspacePath: string,
  current: InstalledWorkspaceApp | null,
  chooseParent: ChooseParent,
): Promise<{ replaced: InstalledWorkspaceApp } | { parent: string } | null> {
  // If the folder is gone or may not be replaced, the user is asked as for a new app, though with
  // `isUpdate` set. The result then has no `replaced` and is recorded as a further copy.
  if (current && existsSync(current.path) && canRemoveInstalledWorkspace(defaultWorkspacePath, current))
    return { replaced: current };
  const defaultPath = installRoot(defaultWorkspacePath);
  await mkdir(defaultPath, { recursive: true });
  const parent = await chooseParent({ defaultPath, isUpdate: current !== null });
  return parent ? { parent: path.resolve(parent) } : null;
}

/**
 * The manifest and the catalogue may each name dependencies, the skills under different keys. Both
 * lists are joined and duplicates dropped, so a need that only one of them states is still met.
 */
async function installDependencies(neighbours: AppNeighbours, app: LooseRecord, manifest: LooseRecord) {
  const both = (one: unknown, other: unknown) => uniqueStrings([...listOf(one), ...listOf(other)]);
  const skills = both(manifest.requiredSkills, app.requiredSkillPackages);
  const runtimePacks = both(manifest.requiredRuntimePacks, app.requiredRuntimePacks);
  // The question for outdated skills is spared when the app needs none.
  const outdated = skills.length > 0 ? await neighbours.skills.listOutdatedIds() : [];
  return installAppDependencies(neighbours, { skills, runtimePacks }, outdated);
}

/**
 * The list is written after the import, because `broughtAt` takes its file time as the moment from
 * which changes are somebody else's.
 */
async function unpackApp(extraction: Extraction, folder: string): Promise<void> {
  await importWorkspacePack(extraction, folder);
  noteBroughtFiles(folder, extraction);
}

/** The new version is whole beside the folder before the first file in it changes. */
function update(neighbours: AppNeighbours, unpacked: Unpacked) {
  const { extraction, folder } = unpacked;
  return inStagingFolder(path.dirname(folder), async (staged) => {
    await unpackApp(extraction, staged);
    // Only the replacing and the settling happen inside `whileIdle`. The slow unpacking is
    // finished by then, and a failure in it leaves the old folder untouched.
    return whileIdle(neighbours, async () => {
      const backupPath = await updateInPlace(staged, folder);
      return { backupPath, settled: settleWorkspace(neighbours, unpacked) };
    });
  });
}
