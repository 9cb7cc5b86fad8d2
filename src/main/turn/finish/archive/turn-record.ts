/*
 * Turns the live state of a turn and the payload that ended it into the record that is stored with
 * the answer. Files are settled first: changes are read, moves are noted, artifacts are
 * registered, and files still being written are held back. The record is then created with an
 * empty meta, which is filled in two steps that read the record itself. Building it has effects
 * outside, since the workspace service is told of moves and artifacts.
 */
import { RAN_OFFLINE, STAYED_IN_WORKSPACE } from "../../../../shared/engine-plugins/index.ts";
import type { TerminalEventType, ToolRecord, TurnRecord } from "../../../../shared/records/index.ts";
import { ARTIFACT_SCHEMA_VERSION } from "../../../sessions/index.ts";
import {
  type FinalizePayload,
  isUnprompted,
  type TurnServices,
  type TurnState,
  type WorkspaceServices,
} from "../../model/index.ts";
import {
  buildTurnArtifacts,
  buildTurnResultBlocks,
  declaredBlocks,
  filesHandedOver,
  RESULT_BLOCK_SCHEMA_VERSION,
} from "../artifacts/index.ts";
import { addAssessments } from "./turn-assessments.ts";
import { turnMeta } from "./turn-meta.ts";
import { workspaceFolderOf } from "./workspace-folder.ts";

/* The record goes into every stored answer and out with every end of a turn, so its lists have limits. */
const MAX_BLOCKS = 20;
const MAX_NOTICES = 20;
const MAX_PROCESS_EVENTS = 100;
/**
 * Like the other limits, it keeps the end of the list: of 130 entries, the first 30 are dropped.
 */
const MAX_TIMELINE = 100;

/** Everything that a finished turn leaves behind. */
export function buildTurnRecord(
  services: TurnServices,
  state: TurnState,
  terminal: TerminalEventType,
  payload: FinalizePayload,
): TurnRecord {
  const { sessionId, currentPayload } = state;
  const turnId = state.turnId ?? "";
  const endedAt = Date.now();
  // A turn that never got a start time is recorded as starting at its end, not in 1970.
  const startedAt = state.startedAt || endedAt;
  // The payload's answer wins even when it is an empty string; the streamed text is used only if
  // the payload has none.
  const assistantText = (payload.assistant ?? state.assistantText).trim();
  const fileChanges = [...services.workspace.getDiffsForTurn(sessionId, turnId)];
  const tools = [...state.tools.values()].map(archivedTool);
  const contentBlocks = state.contentBlocks.slice(-MAX_BLOCKS);
  const turn = {
    sessionId,
    assistantText,
    fileChanges,
    tools,
    workspacePath: workspaceFolderOf(services, sessionId),
    startedAt,
    expectedArtifactPaths: state.expectedArtifactPaths,
  };
  // Calls the method on its service, since handing over the bare method would lose its this.
  const register: WorkspaceServices["registerArtifactPath"] = (...artifact) =>
    services.workspace.registerArtifactPath(...artifact);
  const moved = fileChanges.flatMap(({ filePath, movedFrom }) =>
    movedFrom ? { from: movedFrom, to: filePath } : [],
  );
  // Moves are reported before the artifacts below are registered, so the workspace service knows
  // of the new places by then.
  if (moved.length > 0) services.workspace.noteMovedArtifacts(turn.workspacePath, moved);
  const made = buildTurnArtifacts(turn, register);
  // The second step gets the files already made, and both lists pass through the same check for
  // unfinished files.
  const files = [...made, ...filesHandedOver(turn, made, register)];
  // A film of which a job has written the first second would look finished.
  const unfinished = files.length > 0 ? services.processJobs.findUnfinishedFiles() : [];
  const finished = files.filter((file) => !unfinished.includes(file.path));
  // Compares the objects themselves, so this works only while both lists share them. Files handed
  // over appear in the result blocks but aren't listed as artifacts.
  const artifacts = finished.filter((file) => made.includes(file));
  const record: TurnRecord = {
    turnId,
    sessionId,
    startedAt,
    endedAt,
    terminal,
    user:
      currentPayload && !isUnprompted(state)
        ? { text: currentPayload.rawText, files: currentPayload.displayFiles }
        : null,
    assistantText,
    thinkingText: state.thinkingText,
    contentBlocks,
    protocolUnknown: state.protocolUnknown.slice(-MAX_BLOCKS),
    tools,
    fileChanges,
    artifacts,
    artifactSchemaVersion: ARTIFACT_SCHEMA_VERSION,
    resultBlocks: buildTurnResultBlocks({
      artifacts: finished,
      contentBlocks,
      extraBlocks: declaredBlocks(state.tools.values()),
    }),
    resultBlockSchemaVersion: RESULT_BLOCK_SCHEMA_VERSION,
    timeline: state.timeline.slice(-MAX_TIMELINE),
    activityLabel: state.activityLabel,
    durationMs: payload.durationMs ?? state.durationMs,
    totalCostUsd: payload.totalCostUsd ?? state.totalCostUsd,
    engineMessageId: payload.engineMessageId || null,
    processEvents: state.processEvents.slice(-MAX_PROCESS_EVENTS),
    notices: state.notices.slice(-MAX_NOTICES),
    usage: state.turnUsage,
    meta: {},
  };
  // The order is fixed: turnMeta returns a new object that replaces the empty one, and the
  // assessments write into that object. The other way round, they would be lost.
  record.meta = turnMeta(services, { state, record, payload });
  addAssessments(services, state, record);
  return record;
}

/**
 * Copies a call field by field, so that live metadata beyond the few values chosen here doesn't
 * reach the store. Absent values get a default, mostly null.
 */
function archivedTool(tool: ToolRecord): ToolRecord {
  // Of all metadata, these say how the call really ended. A command that was cut off has the exit code null.
  const { refused, userAnswer, exit } = tool.metadata ?? {};
  // A missing exit code is undefined and is left out, while null is kept because it has a meaning
  // of its own.
  const hasEnd = exit === null || typeof exit === "number";
  const marks = [RAN_OFFLINE, STAYED_IN_WORKSPACE].filter((mark) => tool.metadata?.[mark] === true);
  // Exit code 0 with one mark set gives an object of two entries. If the call was refused, this
  // object is dropped and the refusal with the user's answer takes its place.
  const metadata = { ...(hasEnd && { exit }), ...Object.fromEntries(marks.map((mark) => [mark, true])) };
  return {
    id: tool.id,
    name: tool.name || "unknown",
    input: tool.input ?? {},
    ...(tool.partialJson && { partialJson: tool.partialJson }),
    result: tool.result ?? null,
    status: tool.status || "done",
    ...(refused === true
      ? { metadata: { refused, userAnswer } }
      : Object.keys(metadata).length > 0 && { metadata }),
    parentToolUseId: tool.parentToolUseId ?? null,
    startedAt: tool.startedAt ?? null,
    endedAt: tool.endedAt ?? null,
    durationMs: tool.durationMs ?? null,
  };
}
