import { randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, rm, rmdir } from "node:fs/promises";
import path from "node:path";
import { plainText } from "../../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger, renameWithRetry } from "../../base/index.ts";
import { whileIdle } from "./dependencies.ts";
import { type Extraction, stagedSkills } from "./extraction.ts";
import { shownName, type WorkspacePackManifest } from "./format.ts";
import type { PackNeighbours } from "./neighbours.ts";

const MAX_NAME_LENGTH = 80;
/** The devices of Windows, and the folder from which the scripts of all workspaces beside it would load code. */
const RESERVED_NAME = /^(?:(?:con|prn|aux|nul|com\d|lpt\d)(?:\..*)?|node_modules)$/i;
const STAGING_NAME = ".tovix-unpacking";
/** A younger staging folder may belong to an import that still runs, also in another process. */
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;
const log = getLogger("packs");

/** The first of the proposals that there is, as one folder's name on any system. Never a hidden one, such as ".ssh". */
export function safeFolderName(proposals: readonly unknown[], fallback: string): string {
  const name = (proposals.map(plainText).find(Boolean) ?? "")
    .trim()
    .replace(/[<>:"/\\|?*\p{Cc}]+/gu, "-")
    .replace(/^[.\s\p{Cf}]+/u, "")
    .replace(/\s+/g, " ")
    .slice(0, MAX_NAME_LENGTH)
    .replace(/[. \p{Cs}]+$/u, "");
  return name && !RESERVED_NAME.test(name) ? name : fallback;
}

/** Makes a folder that nobody else has: `name`, else `name-2` and so on. So it is ours to remove. */
export async function claimFolder(parent: string, name: string): Promise<string> {
  await mkdir(parent, { recursive: true });
  for (let number = 1; ; number += 1) {
    const folder = path.join(parent, number === 1 ? name : `${name}-${number}`);
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error;
    }
  }
}

export const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 3 });

/** A hidden folder in `parent` that lasts as long as `work`. One that a killed process left goes at a later call. */
export async function inStagingFolder<Result>(
  parent: string,
  work: (staged: string) => Promise<Result>,
): Promise<Result> {
  // The name is random because `work` may rename the folder, and no other import may take the name that it had.
  const staged = await claimFolder(parent, `${STAGING_NAME}-${randomUUID().slice(0, 8)}`);
  await removeAbandonedStaging(parent).catch((error: unknown) =>
    log.warn("an abandoned folder in %s was not removed: %s", parent, errorMessage(error)),
  );
  try {
    return await work(staged);
  } finally {
    await removeFolder(staged);
  }
}

async function removeAbandonedStaging(parent: string): Promise<void> {
  for (const name of await readdir(parent)) {
    if (!name.startsWith(STAGING_NAME)) continue;
    const folder = path.join(parent, name);
    if (Date.now() - (await lstat(folder)).mtimeMs > ABANDONED_AFTER_MS) await removeFolder(folder);
  }
}

interface NewFolder {
  readonly parent: string;
  readonly name: string;
  unpack(staged: string): Promise<void>;
}

/** The folder gets its name only when it is whole. */
const unpackWhole = ({ parent, name, unpack }: NewFolder): Promise<string> =>
  inStagingFolder(parent, async (staged) => {
    await unpack(staged);
    const folder = await claimFolder(parent, name);
    try {
      // Windows renames no folder over another, even an empty one.
      if (process.platform === "win32") await rmdir(folder);
      await renameWithRetry(staged, folder);
      return folder;
    } catch (error) {
      await rmdir(folder).catch((reason: unknown) => log.warn("%s stays: %s", folder, errorMessage(reason)));
      throw error;
    }
  });

/** When `work` throws, its folder and the workspace that it has added are gone, and the user is back where they were. */
export async function inNewFolder<Result>(
  neighbours: PackNeighbours,
  place: NewFolder,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const { projects, sessions } = neighbours;
  const folder = await unpackWhole(place);
  const former = { projectId: projects.activeProjectId, sessionId: sessions.activeSessionId };
  // A workspace whose folder was deleted is still listed, and its conversations are not ours to remove.
  const wasListed = projects.hasPath(folder);
  try {
    return await work(folder);
  } catch (error) {
    try {
      await removeFolder(folder);
      const added = wasListed ? undefined : projects.projects.find((project) => project.path === folder);
      if (added) neighbours.removeWorkspace(added.id);
      if (added && former.projectId && projects.switchTo(former.projectId))
        sessions.switchTo(former.sessionId);
    } catch (undoError) {
      log.warn("a failed import into %s was not undone: %s", folder, errorMessage(undoError));
    }
    throw error;
  }
}

export interface Unpacked {
  readonly manifest: WorkspacePackManifest;
  readonly extraction: Extraction;
  readonly folder: string;
}

/** Makes an unpacked folder the active workspace, with the pack's rules and skills and a new conversation. */
export function settleWorkspace(neighbours: PackNeighbours, { manifest, extraction, folder }: Unpacked) {
  const { projects, sessions, skills } = neighbours;
  const { id: projectId, name: folderName } = projects.add(folder);
  const packName = shownName(manifest.name);
  const name = packName && projects.freeName(packName, projectId);
  if (name) projects.rename(projectId, name);
  // At once, since the active workspace and the active conversation belong together.
  const { id: sessionId } = sessions.create(projectId);
  if (extraction.conventions) neighbours.writeLearnedConventions(projectId, extraction.conventions);
  const restoredWorkspaceSkills = skills.restoreWorkspaceSkills(stagedSkills(extraction, folder), projectId);
  return {
    projectId,
    projectName: name || folderName,
    sessionId,
    workspacePath: folder,
    restoredWorkspaceSkills,
  };
}

/** The same for an app, whose skills are restored only while no turn runs. */
export async function settleApp(neighbours: PackNeighbours, unpacked: Unpacked) {
  const settle = async () => settleWorkspace(neighbours, unpacked);
  return unpacked.extraction.skills.length > 0 ? whileIdle(neighbours, settle) : settle();
}
