import type { Attachment, QueuedMessage } from "../../../shared/records/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../../shared/turn/index.ts";
import type { TurnInput } from "../../store/index.ts";
import type { LocalAssistantAnswer, SendOptions } from "./turn-options.ts";

/** Options of a waiting message, complete: the queue and a restart read nothing else. */
export interface QueueDispatchOptions extends SendOptions {
  readonly engineText: string | null;
  readonly recordUser: boolean;
  readonly localAssistant: LocalAssistantAnswer | null;
  readonly queueOrigin: string;
  readonly queueVisibility: "composer" | "background";
  readonly requiredSuccessfulTools: readonly string[];
  readonly expectedArtifactPaths: readonly string[];
}

/** A message that waits behind the running turn. It is removed as this very object, never as "the first". */
export type QueueItem = {
  readonly id: string;
  readonly text: string;
  files: readonly Attachment[];
  displayFiles: readonly Attachment[];
  readonly options: QueueDispatchOptions;
  /** The item's row of the ledger, kept current. */
  admittedTurnInput?: TurnInput;
  dispatchAttemptId?: string | null;
  obstacle?: QueuedMessage["obstacle"];
};

/** What the application shows of an answer, as the card of a schedule that the assistant offers in it. */
export const belongsToAnswer = ({ options }: QueueItem): boolean =>
  options.localAssistant !== null && !options.recordUser;

/**
 * The end of a background job, a scheduled run and what the application itself says: each comes once, and waits unseen.
 * The user who stops other work does not mean them.
 */
export const comesByItself = (item: QueueItem): boolean =>
  item.options.queueOrigin === "long_task" ||
  item.options.queueOrigin === "scheduled_task" ||
  belongsToAnswer(item);

/** Words that the user has not sent before. A repetition, a scheduled run and the end of a job bring none. */
export const hasNewWords = ({ recordUser, scheduledTaskRunId }: SendOptions): boolean =>
  recordUser !== false && !scheduledTaskRunId;

export function compactQueueItem(item: QueueItem): QueuedMessage {
  const { id, text, displayFiles, options, admittedTurnInput, obstacle } = item;
  const { queueOrigin: origin = "user", queueVisibility: visibility = "composer" } = options;
  return {
    id,
    turnId: admittedTurnInput?.turnId ?? "",
    text,
    files: displayFiles ?? [],
    origin,
    visibility,
    composerVisible: visibility !== "background",
    ...(obstacle && { obstacle }),
  };
}

const textOr = (value: unknown): string | null => (typeof value === "string" && value ? value : null);

const recordOr = <Value extends object>(value: Value | null | undefined): Value | null =>
  typeof value === "object" && value !== null ? value : null;

export function queueDispatchOptions(options: SendOptions = {}): QueueDispatchOptions {
  const localAssistant = recordOr(options.localAssistant);
  const scheduledTaskId = textOr(options.scheduledTaskId);
  const sourceTaskCore = recordOr(options.sourceTaskCore);
  return {
    engineText: textOr(options.engineText),
    recordUser: options.recordUser !== false,
    recovery: recordOr(options.recovery),
    localAssistant,
    spawnEngine: options.spawnEngine,
    ...(options.mayAskForSchedule && { mayAskForSchedule: true }),
    skipPreflight: Boolean(options.skipPreflight),
    skipVision: Boolean(options.skipVision),
    skipDocument: Boolean(options.skipDocument),
    scheduledTaskId,
    scheduledTaskRunId: textOr(options.scheduledTaskRunId),
    scheduledTaskTitle: textOr(options.scheduledTaskTitle),
    nonInteractive: options.nonInteractive === true,
    ...(options.permissionMode && { permissionMode: options.permissionMode }),
    ...(options.disallowedTools?.length && { disallowedTools: [...options.disallowedTools] }),
    ...(options.engineLimits && { engineLimits: options.engineLimits }),
    queueOrigin:
      textOr(options.queueOrigin) ??
      (scheduledTaskId ? "scheduled_task" : localAssistant ? "local_assistant" : "user"),
    queueVisibility: options.queueVisibility === "background" ? "background" : "composer",
    expectedArtifactPaths: distinctPaths(options.expectedArtifactPaths),
    documentDeliveryRecovery: Boolean(options.documentDeliveryRecovery),
    externalCommand: recordOr(options.externalCommand),
    requiredSuccessfulTools: options.requiredSuccessfulTools?.includes(CHARACTER_DRAFT_TOOL)
      ? [CHARACTER_DRAFT_TOOL]
      : [],
    turnId: textOr(options.turnId),
    durableQueueKey: textOr(options.durableQueueKey),
    modelSelection: recordOr(options.modelSelection),
    ...(Object.hasOwn(options, "sourceTurnId") && { sourceTurnId: options.sourceTurnId }),
    ...(options.characterId !== undefined && { characterId: options.characterId }),
    ...(options.takesPresentCharacter && { takesPresentCharacter: true }),
    ...(options.repeatedTurnId && { repeatedTurnId: options.repeatedTurnId }),
    ...(options.replacedMessageIds?.length && { replacedMessageIds: [...options.replacedMessageIds] }),
    ...(sourceTaskCore && { sourceTaskCore }),
  };
}

function distinctPaths(paths: readonly string[] | undefined): string[] {
  if (!Array.isArray(paths)) return [];
  return [...new Set(paths.map((entry) => String(entry ?? "").trim()).filter(Boolean))];
}
