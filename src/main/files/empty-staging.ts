import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { errorCode, isPlainRecord, realPathOf } from "../base/index.ts";
import { readKeptCopies } from "./kept-copies.ts";

interface UnfinishedTurn {
  readonly files: readonly unknown[];
  readonly metadata: { readonly queueRecovery?: { readonly fileRefs: readonly unknown[] } };
}

/** The ledger of the conversations, as far as it tells which attachments are still to be sent. */
export interface UnfinishedTurns {
  stores(): {
    readonly turnInputs: {
      sessionsWithOpenTurns(): readonly string[];
      pendingTurnInputs(sessionId: string): readonly UnfinishedTurn[];
      outcomeUnknownTurnInputs(sessionId: string): readonly UnfinishedTurn[];
    };
  };
}

/**
 * Removes the copies of attachments, or only those `among` them, except those of messages that are being written, wait or run: drafts and
 * queues survive a restart, and so must their files. What was pasted into a message stays with its conversation.
 * Throws the first failure after everything else is removed; when it is not known what is needed, nothing is.
 */
export function emptyStagingFolder(folder: string, turns: UnfinishedTurns, among?: readonly string[]): void {
  const copies = among && new Set(among.map(realPathOf));
  const isAmong = (name: string) => !copies || copies.has(realPathOf(path.join(folder, name)));
  const names = entriesOf(folder).filter(isAmong);
  if (names.length === 0) return;
  const needed = new Set([...attachmentPaths(turns), ...readKeptCopies()]);
  const failures: unknown[] = [];
  for (const name of names) {
    const entry = path.join(folder, name);
    if (needed.has(entry)) continue;
    try {
      rmSync(entry, { recursive: true, force: true });
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}

function attachmentPaths(turns: UnfinishedTurns): string[] {
  const { turnInputs } = turns.stores();
  const unfinished = turnInputs
    .sessionsWithOpenTurns()
    .flatMap((id) => [...turnInputs.pendingTurnInputs(id), ...turnInputs.outcomeUnknownTurnInputs(id)]);
  const files = unfinished.flatMap((turn) => [
    ...turn.files,
    ...(turn.metadata.queueRecovery?.fileRefs ?? []),
  ]);
  return files.flatMap(pathsOf);
}

function pathsOf(file: unknown): string[] {
  if (!isPlainRecord(file)) return [];
  return [file.path, file.filePath, file.sourcePath, file.stagedFallbackPath]
    .filter((value) => typeof value === "string")
    .map((value) => path.resolve(value));
}
