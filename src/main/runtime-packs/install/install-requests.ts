/*
 * How the tool broker, a child of the engine, has a pack installed. Only the main process can speak to the service
 * and outlives the engine, so the broker leaves a request in a folder, and the main process writes beside it how
 * the install stands.
 */

import { existsSync, mkdirSync, rmSync, watch } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { discard, errorMessage, getLogger, readJsonFile, writeJsonFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { packFailure } from "../pack-failure.ts";
import { PACK_SPECS, packSpec } from "../specs.ts";
import type { InstallOptions, RuntimePackInstaller } from "./installer.ts";

/** Long enough to learn that a pack cannot be had, so that this is not answered as a start. */
const FIRST_STATE_WAIT_MS = 5000;
const POLL_MS = 50;

const jobsFolder = (...name: string[]) => userDataPath("runtime-pack-jobs", ...name);
const requestPath = (id: string) => jobsFolder(`${id}.request`);
const statePath = (id: string) => jobsFolder(`${id}.json`);

function readRecord(file: string): LooseRecord | null {
  const read = readJsonFile(file);
  return read.state === "ok" ? fieldsOf(read.value) : null;
}

/** The last progress of the pack's install in this run of the application; null without one. */
export const runtimePackJob = (id: string): LooseRecord | null => readRecord(statePath(id));

/** For the broker. Does not wait for the download. */
export async function startRuntimePackInstall(id: string, options: InstallOptions = {}) {
  if (!packSpec(id)) return packFailure("UNKNOWN_PACK");
  rmSync(statePath(id), { force: true });
  writeJsonFileAtomic(requestPath(id), options, { isExpendable: true });
  for (let waited = 0; waited < FIRST_STATE_WAIT_MS && !runtimePackJob(id); waited += POLL_MS)
    await pause(POLL_MS);
  const job = runtimePackJob(id);
  if (job?.phase === "failed") return packFailure(textOf(job.error));
  if (!job && existsSync(requestPath(id))) return packFailure("INSTALLER_UNREACHABLE");
  return { ok: true, id, phase: textOf(job?.phase) || "requested" };
}

/** For the main process. What an earlier run has left is dropped. Answers the function that ends the serving. */
export function serveInstallRequests(
  installer: Pick<RuntimePackInstaller, "onProgress">,
  install: (id: string, options: InstallOptions) => unknown,
): () => void {
  const logFailure = (error: unknown) =>
    getLogger("runtime-packs").warn("install request: %s", errorMessage(error));
  rmSync(jobsFolder(), { recursive: true, force: true });
  mkdirSync(jobsFolder(), { recursive: true });
  const watcher = watch(jobsFolder(), { persistent: false }, () => {
    for (const id of Object.keys(PACK_SPECS)) {
      const request = readRecord(requestPath(id));
      if (!request) continue;
      discard(requestPath(id));
      install(id, { force: request.force === true, repair: request.repair === true });
    }
  }).on("error", logFailure);
  const stopListening = installer.onProgress((progress) => {
    try {
      writeJsonFileAtomic(statePath(progress.id), progress, { isExpendable: true });
    } catch (error) {
      logFailure(error);
    }
  });
  return () => {
    watcher.close();
    stopListening();
  };
}
