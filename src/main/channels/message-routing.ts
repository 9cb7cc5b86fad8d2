import type { Refusal } from "../../shared/channels/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../shared/turn/index.ts";
import { errorMessage } from "../base/index.ts";
import {
  type AuthoringIntent,
  buildCharacterAuthoringEngineText,
  type CharacterDrafts,
  isAuthoringKind,
} from "../character-worlds/drafts/index.ts";
import { resolveSessionPermissionMode } from "../preferences/index.ts";
import type { EngineHost } from "../runtime/index.ts";
import type { SessionRecord } from "../sessions/index.ts";

const AUTHORING_REFRESH_TIMEOUT_MS = 15_000;

const AUTHORING_UNAVAILABLE =
  "角色库服务当前未启用或配置尚未刷新。Tovix 已自动刷新服务配置，但仍无法安全保存角色；请检查生产服务的 CHARACTER_WORLDS_ENABLED 配置。";

/** What the engine gets in place of the user's words, and what it must have done before it may answer. */
export interface EngineRouting {
  readonly ok: true;
  readonly engineText: string | null;
  readonly requiredSuccessfulTools: readonly string[];
}

export interface RoutingContext {
  readonly characterDrafts: CharacterDrafts;
  readonly engine: Pick<EngineHost, "refreshRemoteConfigForSend">;
}

export interface RoutedMessage {
  readonly text: string;
  readonly characterAuthoringKind?: string | undefined;
  readonly characterWorldsAdjustmentHandle?: string | undefined;
}

type Unavailable = Refusal<"CHARACTER_WORLDS_UNAVAILABLE"> & { reason: string; refreshError?: string };

/**
 * A character must be saved only where the user chose that, and such a message is refused while none can be. In any
 * other message it is the model that tells a character to talk to from one of a game or a text, and a web system to be
 * learned from a page to be read: it has tools for both.
 */
export async function resolveEngineRouting(
  context: RoutingContext,
  session: SessionRecord,
  message: RoutedMessage,
): Promise<EngineRouting | Refusal> {
  const intent = chosenIntent(context.characterDrafts, session.id, message);
  if (intent) {
    if (intent.kind !== "character") return { ok: false, error: "FEATURE_DISABLED" };
    const available = await ensureCharacterAuthoringAvailable(context, session);
    if (!available.ok) return available;
    return {
      ok: true,
      engineText: buildCharacterAuthoringEngineText(message.text, intent),
      requiredSuccessfulTools: [CHARACTER_DRAFT_TOOL],
    };
  }
  return { ok: true, engineText: null, requiredSuccessfulTools: [] };
}

/** By a receipt's "adjust", or by the library's "create with the assistant". */
export function chosenIntent(
  drafts: CharacterDrafts,
  sessionId: string,
  message: RoutedMessage,
): AuthoringIntent | null {
  const { characterWorldsAdjustmentHandle: handle, characterAuthoringKind: kind } = message;
  const adjustment = handle ? drafts.resolveCharacterWorldsAdjustment(sessionId, handle) : null;
  return adjustment ?? (isAuthoringKind(kind) ? { kind } : null);
}

/** A feature that is off may only have an expired configuration, so that is fetched once before the answer is no. */
export async function ensureCharacterAuthoringAvailable(
  { characterDrafts, engine }: RoutingContext,
  session: SessionRecord,
): Promise<{ readonly ok: true } | Unavailable | Refusal<"CHARACTER_AUTHORING_IN_PLAN_MODE">> {
  // The draft tool would be refused, and the turn would fail after it was paid for.
  if (resolveSessionPermissionMode(session) === "plan")
    return { ok: false, error: "CHARACTER_AUTHORING_IN_PLAN_MODE" };
  if (characterDrafts.policy().enabled) return { ok: true };
  const refresh = await engine
    .refreshRemoteConfigForSend({
      force: true,
      timeoutMs: AUTHORING_REFRESH_TIMEOUT_MS,
      repairManagedService: true,
      reason: "character_worlds_authoring",
    })
    .catch((error: unknown) => ({ ok: false, error: errorMessage(error) }) as const);
  const policy = characterDrafts.policy();
  if (policy.enabled) return { ok: true };
  return {
    ok: false,
    error: "CHARACTER_WORLDS_UNAVAILABLE",
    reason: policy.reason,
    ...(!refresh.ok && { refreshError: refresh.error || "REFRESH_FAILED" }),
    detail: AUTHORING_UNAVAILABLE,
  };
}
