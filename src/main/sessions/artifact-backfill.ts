import { listOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { type MessageEnvelope, messageText, type NewMessage } from "../store/messages/index.ts";

export const ARTIFACT_SCHEMA_VERSION = 4;

/** Finds what a turn produced. Checks files on disk, so it is slow. */
export interface TurnResultBuilder {
  readonly resultBlockSchemaVersion: number;
  buildTurnArtifacts(turn: {
    assistantText: string;
    fileChanges: unknown[];
    tools: unknown[];
    workspacePath: string;
    startedAt: number;
  }): unknown[];
  buildTurnResultBlocks(parts: {
    artifacts: unknown[];
    contentBlocks: unknown[];
    extraBlocks: unknown[];
  }): unknown[];
}

type Fields = Record<string, unknown>;

/** Whether the message's turn record is of an earlier form. */
export function needsArtifactBackfill(message: NewMessage, builder: TurnResultBuilder): boolean {
  if (!isPlainRecord(message.record)) return false;
  const record: Fields = message.record;
  return !hasArtifacts(record) || !hasResultBlocks(record, builder);
}

/** Brings the turn record of a message to the present form, in place; false when it has that form already. */
export function backfillMessageArtifacts(
  message: NewMessage,
  workspacePath: string,
  builder: TurnResultBuilder,
): boolean {
  if (!isPlainRecord(message.record) || !needsArtifactBackfill(message, builder)) return false;
  const record: Fields = message.record;
  if (!hasArtifacts(record)) {
    record.artifacts = builder.buildTurnArtifacts({
      assistantText: answerOf(message),
      fileChanges: listOf(record.fileChanges),
      tools: listOf(record.tools),
      workspacePath,
      startedAt: Number(record.startedAt) || 0,
    });
    record.artifactSchemaVersion = ARTIFACT_SCHEMA_VERSION;
  }
  record.resultBlocks = builder.buildTurnResultBlocks({
    artifacts: listOf(record.artifacts),
    contentBlocks: listOf(record.contentBlocks),
    extraBlocks: listOf(record.resultBlocks),
  });
  record.resultBlockSchemaVersion = builder.resultBlockSchemaVersion;
  return true;
}

function answerOf(message: NewMessage): string {
  return message.record?.assistantText || messageText(message as MessageEnvelope);
}

function hasArtifacts(record: Fields): boolean {
  return record.artifactSchemaVersion === ARTIFACT_SCHEMA_VERSION && Array.isArray(record.artifacts);
}

function hasResultBlocks(record: Fields, builder: TurnResultBuilder): boolean {
  return (
    record.resultBlockSchemaVersion === builder.resultBlockSchemaVersion && Array.isArray(record.resultBlocks)
  );
}
