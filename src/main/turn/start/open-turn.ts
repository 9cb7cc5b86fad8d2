import { storageFailureOf } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { TurnInput } from "../../store/index.ts";
import {
  accessLimits,
  beginTurnState,
  clearTurnState,
  factsOf,
  newTurnId,
  type SendOptions,
  type TurnCore,
  type TurnStartRefusal,
  type TurnState,
  type UserCommitted,
} from "../model/index.ts";
import { initializeTurnEvidenceState } from "../recovery/evidence-context.ts";
import { routeMetadata, routeTrace } from "./model-route.ts";
import { mustNotBeCancelled, type RoutedRequest, StartEnded, type StartingTurn } from "./starting-turn.ts";

const MAX_KEPT_ENGINE_TEXT = 8192;

/**
 * Takes the conversation for the turn and writes the message into the ledger, without a wait between: from here on
 * a stop finds a turn that it can end.
 */
export function openTurn(request: RoutedRequest): StartingTurn {
  mustNotBeCancelled(request);
  const { core, session, options, rawText, attachments, files, route } = request;
  const { attachments: attachmentServices, evidence } = core.services;
  const state = core._state(session.id);
  const turnId = request.admitted?.turnId ?? (options.turnId || newTurnId());
  const startedAt = Date.now();
  const generation = beginTurnState(state, {
    turnId,
    options,
    modelRoute: routeTrace(route),
    now: startedAt,
  });
  initializeTurnEvidenceState(evidence, state, options.recovery);
  state.workspaceVersionBaseline = null;
  state.scheduledTask = options.scheduledTaskRunId
    ? {
        id: options.scheduledTaskId ?? null,
        runId: options.scheduledTaskRunId,
        title: options.scheduledTaskTitle ?? "",
      }
    : null;
  const displayFiles = attachmentServices.mergeDisplayFileMetadata(attachments, options.displayFiles);
  state.currentPayload = {
    rawText,
    text: rawText,
    files,
    displayFiles,
    parentClosureRecovery: options.recovery?.kind === "parent_task_closure",
  };
  const opened = { ...request, state, turnId, generation, startedAt, displayFiles };
  const admitted = request.admitted ?? admitOrFree(opened);
  bindAdmission(core, state, admitted, "direct");
  return { ...opened, admitted };
}

/** From here on the turn is its row of the ledger, with the character that the conversation had at its admission. */
export function bindAdmission(
  core: TurnCore,
  state: TurnState,
  admitted: TurnInput,
  startKind: "direct" | "local",
): void {
  state.admittedTurnInput = admitted;
  state.admittedSeq = admitted.admittedSeq;
  state.characterWorldsSnapshot = admitted.metadata.characterWorlds ?? null;
  core.services.tasks.bindTurnAdmission(() => factsOf(state), admitted, startKind);
}

/** A message that the disk refuses goes back to its sender: no turn is left, whose failure would be kept without it. */
function admitOrFree(turn: Omit<StartingTurn, "admitted">): TurnInput {
  try {
    return admit(turn);
  } catch (error) {
    if (storageFailureOf(error)) clearTurnState(turn.state);
    throw error;
  }
}

function admit(turn: Omit<StartingTurn, "admitted">): TurnInput {
  const { core, session, options, state, turnId, rawText, displayFiles, route, startedAt } = turn;
  const admitted = core._admitTurnInput(session, {
    turnId,
    delivery: options.fromQueue ? "queue" : "direct",
    status: "admitted",
    userText: rawText,
    files: displayFiles,
    metadata: {
      fromQueue: options.fromQueue === true,
      ...(options.recordUser === false && { recordUser: false }),
      ...routeMetadata(route),
      ...accessLimits(options),
      ...authoringOf(options),
      scheduledTaskId: options.scheduledTaskId ?? null,
      scheduledTaskRunId: options.scheduledTaskRunId ?? null,
    },
    createdAt: startedAt,
    repeatedTurnId: options.repeatedTurnId,
    ...("sourceTurnId" in options &&
      !options.takesPresentCharacter && { sourceTurnId: options.sourceTurnId ?? null }),
  });
  const known = refuseKnownTurn(core, session, state, admitted);
  if (known) throw new StartEnded(known);
  return admitted;
}

/** What a retry after a restart needs to revise the same draft. A long text would push the other metadata out. */
function authoringOf({ engineText, requiredSuccessfulTools }: SendOptions) {
  const isKept = requiredSuccessfulTools?.length && engineText && engineText.length <= MAX_KEPT_ENGINE_TEXT;
  return isKept ? { authoring: { engineText, requiredSuccessfulTools } } : {};
}

/**
 * For a turn id that the ledger had already: its message has run, or may have. The claim says which, shows it and
 * frees the conversation. Null for a message that may go on.
 */
export function refuseKnownTurn(
  core: TurnCore,
  session: SessionRecord,
  state: TurnState,
  admitted: TurnInput,
): TurnStartRefusal | null {
  if (admitted.status === "admitted") return null;
  state.admittedTurnInput = admitted;
  const claim = core._prepareTurnDispatch(session, state, {});
  return claim.ok ? null : claim.result;
}

/** Puts the message into the transcript. Null for a turn that has no message of the user's. */
export function commitUserMessage(turn: StartingTurn): UserCommitted | null {
  const { core, session, options, turnId, rawText, displayFiles } = turn;
  if (options.recordUser === false) return null;
  const committed = { text: rawText, files: displayFiles.length ? displayFiles : null };
  if (options.fromQueue && isInTranscript(turn)) return committed;
  core.transcriptStore.commitUserMessage(session.id, { text: rawText, files: displayFiles, turnId });
  core._emit(session.id, "user.committed", committed);
  return committed;
}

/** A waiting message may start more than once before the engine gets it: its owner may have been away. */
function isInTranscript({ core, session, turnId }: StartingTurn): boolean {
  return core.services.sessionManager.hasTurnMessage(session.id, turnId, "user");
}
