import { existsSync, mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { errorMessage, moveIntoPlaceSync, rmDirWithRetry } from "../base/index.ts";
import {
  agentBinDir,
  installedCliBasename,
  legacyInstalledCliBasenames,
  userDataPath,
} from "../config/index.ts";
import { moveMissingEntries } from "./directories.ts";
import { tell, warn } from "./report.ts";

export const LEGACY_BIN_DIR = "claude-bin";
export const LEGACY_CONFIG_DIR = "claude-config";
const STRAY_COPY = process.platform === "win32" ? "engine-upstream.exe" : "engine-upstream";

/** Both names are relative to the data folder. Where both folders exist, what the new one has wins. */
export function renameDirIfNeeded(oldName: string, newName: string): void {
  const oldFolder = userDataPath(oldName);
  const newFolder = userDataPath(newName);
  if (oldFolder === newFolder || !existsSync(oldFolder)) return;
  if (!existsSync(newFolder)) {
    moveIntoPlaceSync(oldFolder, newFolder);
    return;
  }
  if (!moveMissingEntries(oldFolder, newFolder)) {
    warn(`${oldFolder} stays: not everything in it could be moved to ${newFolder}`);
    return;
  }
  bestEffort(() => rmDirWithRetry(oldFolder));
}

/** Commands could not read or make it in a folder that is closed to them. */
export function moveClinicalKey(): void {
  const earlier = userDataPath("clinical-case-pseudonym.key");
  const key = userDataPath(OPEN_DATA.clinicalKeys, path.basename(earlier));
  if (!existsSync(earlier) || existsSync(key)) return;
  mkdirSync(path.dirname(key), { recursive: true });
  moveIntoPlaceSync(earlier, key);
}

/** The first earlier engine copy becomes the installed one when there is none; all others go. */
export function migrateLegacyCliBinaries(): void {
  const installed = path.join(agentBinDir(), installedCliBasename());
  for (const folder of [agentBinDir(), userDataPath(LEGACY_BIN_DIR)]) {
    if (!existsSync(folder)) continue;
    for (const name of legacyInstalledCliBasenames()) {
      const earlier = path.join(folder, name);
      if (earlier === installed || !existsSync(earlier)) continue;
      if (existsSync(installed)) removeEarlierCopy(earlier);
      else installEarlierCopy(earlier, installed);
    }
    const stray = path.join(folder, STRAY_COPY);
    if (!existsSync(stray)) continue;
    // It may still be running.
    bestEffort(() => {
      rmSync(stray);
      tell(`removed stray bundle copy ${stray}`);
    });
  }
}

function installEarlierCopy(earlier: string, installed: string): void {
  try {
    mkdirSync(path.dirname(installed), { recursive: true });
    moveIntoPlaceSync(earlier, installed);
    tell(`renamed ${earlier} -> ${installed}`);
  } catch (error) {
    warn(`rename legacy cli failed ${earlier}: ${errorMessage(error)}`);
  }
}

function removeEarlierCopy(earlier: string): void {
  try {
    rmSync(earlier);
    tell(`removed legacy cli ${earlier}`);
  } catch (error) {
    warn(`remove legacy cli failed ${earlier}: ${errorMessage(error)}`);
  }
}

/** For tidying: what stays is found again at the next start. */
export function bestEffort(run: () => void): void {
  try {
    run();
  } catch {
    // Nothing depends on it.
  }
}
