/*
 * Brings stored turn records to the present versions of their artifacts and result blocks. Each of
 * the two has its own version number, and counts as current when that number is equal and the
 * value is an array. Artifacts are rebuilt first, because the result blocks are made from them.
 * The record is changed in memory, and the returned true tells the caller that this happened.
 */
import type {
  ContentBlock,
  FileChange,
  ResultBlock,
  StoredTurnRecord,
  ToolRecord,
  TurnArtifact,
} from "../../shared/records/index.ts";
import { messageText, type NewMessage } from "../store/index.ts";

/**
 * Compared for equality: once this number changes, a record stamped 4 has its artifacts rebuilt at
 * the next backfill.
 */
export const ARTIFACT_SCHEMA_VERSION = 4;

/** Finds what a turn produced. Checks files on disk, so it is slow. */
export interface TurnResultBuilder {
  readonly resultBlockSchemaVersion: number;
  buildTurnArtifacts(turn: {
    assistantText: string;
    fileChanges: FileChange[];
    tools: ToolRecord[];
    workspacePath: string;
    startedAt: number;
  }): TurnArtifact[];
  buildTurnResultBlocks(parts: {
    artifacts: TurnArtifact[];
    contentBlocks: ContentBlock[];
    extraBlocks: ResultBlock[];
  }): ResultBlock[];
}

/** Whether the message's turn record is of an earlier form. */
export function needsArtifactBackfill(message: NewMessage, builder: TurnResultBuilder): boolean {
  const { record } = message;
  if (!record) return false;
  return !hasArtifacts(record) || !hasResultBlocks(record, builder);
}

/** Brings the turn record of a message to the present form, in place; false when it has that form already. */
export function backfillMessageArtifacts(
  message: NewMessage,
  workspacePath: string,
  builder: TurnResultBuilder,
): boolean {
  const { record } = message;
  if (!record || !needsArtifactBackfill(message, builder)) return false;
  // Spares the slow file checks when just the result blocks are outdated.
  if (!hasArtifacts(record)) {
    record.artifacts = builder.buildTurnArtifacts({
      assistantText: answerOf(message),
      fileChanges: record.fileChanges ?? [],
      tools: record.tools ?? [],
      workspacePath,
      startedAt: record.startedAt ?? 0,
    });
    record.artifactSchemaVersion = ARTIFACT_SCHEMA_VERSION;
  }
  // Runs in either case, since new artifacts leave even blocks of the present version behind. The
  // blocks held so far go in as extras.
  record.resultBlocks = builder.buildTurnResultBlocks({
    artifacts: record.artifacts ?? [],
    contentBlocks: record.contentBlocks ?? [],
    extraBlocks: record.resultBlocks ?? [],
  });
  record.resultBlockSchemaVersion = builder.resultBlockSchemaVersion;
  return true;
}

function answerOf(message: NewMessage): string {
  // An empty text falls back to the message too, not just a missing one.
  return message.record?.assistantText || messageText(message);
}

function hasArtifacts(record: StoredTurnRecord): boolean {
  return record.artifactSchemaVersion === ARTIFACT_SCHEMA_VERSION && Array.isArray(record.artifacts);
}

function hasResultBlocks(record: StoredTurnRecord, builder: TurnResultBuilder): boolean {
  return (
    record.resultBlockSchemaVersion === builder.resultBlockSchemaVersion && Array.isArray(record.resultBlocks)
  );
}
