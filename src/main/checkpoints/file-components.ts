import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { isPlainRecord, writeFileAtomic } from "../base/index.ts";
import {
  type CheckpointComponentData,
  CodedError,
  checkpointHash,
  type NewCheckpoint,
} from "../store/index.ts";
import { relativeOwnedPath, resolveOwnedPath } from "./workspace-path.ts";

export const TRACKED_FILE = "tracked_file";

/** A component with the state that it stands for. */
export type CapturedComponent = NonNullable<NewCheckpoint["components"]>[number];

type TrackedFile = {
  readonly workspaceRelativePath: string;
  readonly exists: boolean;
  readonly contentBase64: string;
};

export type RestoredFile = { readonly refId: string; readonly action: "restored" | "removed" };

/** Files are read whole and kept as text in the database, so large ones have no place in a checkpoint. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;
const MAX_TOTAL_BYTES = 64 * 1024 * 1024;

/** The files as they are now; one that doesn't exist is kept as that. */
export function captureFileComponents(
  workspacePath: string,
  filePaths: readonly string[],
): CapturedComponent[] {
  const relativePaths = new Set(filePaths.map((filePath) => relativeOwnedPath(workspacePath, filePath)));
  const files = [...relativePaths].sort().map((relativePath) => {
    const target = contentPath(workspacePath, relativePath);
    return { relativePath, target, bytes: target ? statSync(target).size : 0 };
  });
  let total = 0;
  for (const { relativePath, bytes } of files) {
    total += bytes;
    if (bytes > MAX_FILE_BYTES || total > MAX_TOTAL_BYTES)
      throw new CodedError("RUNTIME_CHECKPOINT_LIMIT_EXCEEDED", relativePath);
  }
  return files.map(({ relativePath, target }) => {
    const payload: TrackedFile = {
      workspaceRelativePath: relativePath,
      exists: target !== null,
      contentBase64: target ? readFileSync(target).toString("base64") : "",
    };
    return {
      type: TRACKED_FILE,
      refId: relativePath,
      version: 1,
      hash: checkpointHash(payload),
      reversible: true,
      payload,
    };
  });
}

/** Null when there is no file. A link is followed as long as it stays in the workspace. */
function contentPath(workspacePath: string, relativePath: string): string | null {
  const target = resolveOwnedPath(workspacePath, relativePath);
  if (!existsSync(target)) return null;
  const content = realpathSync.native(target);
  return resolveOwnedPath(workspacePath, relativeOwnedPath(workspacePath, content));
}

/** Puts captured files back, one after the other, and stops at the first that fails. */
export function restoreFileComponents(
  workspacePath: string,
  components: readonly CheckpointComponentData[],
): RestoredFile[] {
  return components.map((component) => {
    const { refId } = component;
    const file = trackedFileOf(component);
    const target = resolveOwnedPath(workspacePath, file.workspaceRelativePath);
    if (!file.exists) {
      rmSync(target, { force: true });
      return { refId, action: "removed" };
    }
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileAtomic(
      resolveOwnedPath(workspacePath, file.workspaceRelativePath),
      Buffer.from(file.contentBase64, "base64"),
    );
    return { refId, action: "restored" };
  });
}

function trackedFileOf({ payload, payloadAvailable, hash, refId }: CheckpointComponentData): TrackedFile {
  if (!payloadAvailable || !isTrackedFile(payload) || checkpointHash(payload) !== hash)
    throw new CodedError("RUNTIME_CHECKPOINT_COMPONENT_HASH_MISMATCH", refId);
  return payload;
}

const isTrackedFile = (payload: unknown): payload is TrackedFile =>
  isPlainRecord(payload) &&
  typeof payload.workspaceRelativePath === "string" &&
  typeof payload.exists === "boolean" &&
  typeof payload.contentBase64 === "string";
