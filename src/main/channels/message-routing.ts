import type { Refusal } from "../../shared/channels/index.ts";
import type { Attachment } from "../../shared/records/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import type { SessionRecord } from "../sessions/index.ts";

/** What the engine gets in place of the user's words, and what it must have done before it may answer. */
export interface EngineRouting {
  readonly engineText: string | null;
  readonly requiredSuccessfulTools: readonly string[];
  /** The user wants a web system to be learned, which takes a skill. */
  readonly webLearningIntent: boolean;
}

/** Tells requests for characters and for the learning of web systems from other messages. */
export interface MessageRouter {
  /** What a one-time handle of an earlier authoring result asks to change; null when it isn't valid any more. */
  resolveCharacterWorldsAdjustment(session: SessionRecord, handle: string): LooseRecord | null;
  resolveEngineRouting(
    text: string,
    files: readonly Attachment[],
    authoringKind: string | null,
    adjustment: LooseRecord | null,
  ): EngineRouting;
  ensureRoutingAvailable(
    routing: Pick<EngineRouting, "requiredSuccessfulTools">,
  ): Promise<{ readonly ok: true } | Refusal>;
  ensureWebSystemLearningSkillForSession(
    sessionId: string,
  ): Promise<{ readonly ok: true; readonly needsReloadBeforeNextTurn: boolean } | Refusal>;
}

export interface RoutedMessage {
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly characterAuthoringKind?: string;
  readonly characterWorldsAdjustmentHandle?: string;
}

const NO_LEARNING_SKILL =
  "Web system learning skill is not available. Please refresh the skill catalog and try again.";

export function resolveRouting(
  router: MessageRouter,
  session: SessionRecord,
  { text, files, characterAuthoringKind, characterWorldsAdjustmentHandle: handle }: RoutedMessage,
): EngineRouting {
  const adjustment = handle ? router.resolveCharacterWorldsAdjustment(session, handle) : null;
  return router.resolveEngineRouting(text, files, characterAuthoringKind ?? null, adjustment);
}

/** Gives the conversation the skill that the message needs. True when the next turn must read its skills anew. */
export async function prepareLearningSkill(
  router: MessageRouter,
  sessionId: string,
  { webLearningIntent }: EngineRouting,
): Promise<{ readonly ok: true; readonly reloadSkillsBeforeStart: boolean } | Refusal> {
  if (!webLearningIntent) return { ok: true, reloadSkillsBeforeStart: false };
  const skill = await router.ensureWebSystemLearningSkillForSession(sessionId);
  if (!skill.ok) return { ok: false, error: skill.error, detail: NO_LEARNING_SKILL };
  return { ok: true, reloadSkillsBeforeStart: skill.needsReloadBeforeNextTurn };
}
