/*
 * Finds the first reason why a message can't be sent and returns it as an error code with an
 * optional text for the user. The checks run from the engine file and disk space through the model
 * connection and its window to the session, its project and the project's folder. Each answers
 * null when it has no objection, and the first blocker ends the search.
 */
import { existsSync, statfsSync } from "node:fs";
import { statOrNull } from "../../base/index.ts";
import { resolveOpencodeCommand, userDataPath } from "../../config/index.ts";
import { isWindowTooSmall, type ModelExecution } from "../../models/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import type { PreparationContext } from "./types.ts";

/** With less than this a turn could not store its answer. */
export const SEND_MIN_FREE_BYTES = 100 * 1024 * 1024;

export interface SendBlocker {
  readonly error: string;
  /** For the user; empty when the code says everything. */
  readonly detail: string;
}

export const NO_PROJECT: SendBlocker = {
  error: "NO_PROJECT",
  detail: "The workspace folder for this conversation no longer exists. Please add the folder again.",
};

/**
 * Has the shape of statfsSync's result, so a caller can pass in made-up volume figures.
 */
type VolumeProbe = (folder: string) => { readonly bavail: number; readonly bsize: number };

/** A volume that can't be asked blocks nothing. */
export function checkSendDiskSpace(probe: VolumeProbe = statfsSync): SendBlocker | null {
  try {
    const { bavail, bsize } = probe(userDataPath());
    // Free blocks times block size gives bytes: 25600 blocks of 4096 bytes are exactly 104857600
    // and pass, 25599 block the send.
    return bavail * bsize < SEND_MIN_FREE_BYTES ? { error: "LOW_DISK_SPACE", detail: "" } : null;
  } catch {
    return null;
  }
}

/** Why a message can't be sent now, or null. What concerns every conversation comes first. */
export function diagnoseSendBlocker(
  context: PreparationContext,
  sessionId: string,
  options: { readonly modelExecution?: Pick<ModelExecution, "env"> | null } = {},
): SendBlocker | null {
  const { services } = context;
  // The disk is not asked when the engine is already missing.
  const blocked = findMissingEngine() ?? checkSendDiskSpace();
  if (blocked) return blocked;
  // A null execution counts like a missing one. The connection and window checks both judge this
  // same environment.
  const env = options.modelExecution?.env ?? services.resolveTovixEnv();
  const connection = services.getActiveModelConnectionStatus(env);
  if (!connection.ok) return { error: connection.error, detail: "" };
  if (isWindowTooSmall(env)) return { error: "MODEL_WINDOW_TOO_SMALL", detail: "" };
  const session = context.sessions.findById(sessionId);
  if (!session) return { error: "NO_SESSION", detail: "Please create or select a conversation first." };
  const project = context.projects.find(session.projectId);
  // A project that is no longer known gives NO_PROJECT; a known one whose folder is gone gives
  // INVALID_WORKDIR.
  return project ? findMissingFolder(project) : NO_PROJECT;
}

export function findMissingEngine(): SendBlocker | null {
  const command = resolveOpencodeCommand();
  if (!command) {
    const detail =
      "The built-in assistant engine is not installed. Please fully exit the application and reopen it.";
    return { error: "NO_CLI", detail };
  }
  return existsSync(command) ? null : { error: "NO_CLI", detail: `Engine file not found: ${command}` };
}

export function findMissingFolder(project: ProjectRecord): SendBlocker | null {
  // A plain file at this path is refused too.
  if (statOrNull(project.path)?.isDirectory()) return null;
  return { error: "INVALID_WORKDIR", detail: `Working directory does not exist: ${project.path}` };
}
