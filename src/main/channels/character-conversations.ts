import {
  assistantMembers,
  type CharacterBinding,
  type CharacterSwitchNotice,
  type GroupScene,
  type SceneChange,
} from "../../shared/channels/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import {
  areaOf,
  assertSelectionAllowed,
  type CharacterChannelContext,
  idOf,
  refuse,
  serveGuarded,
  validId,
} from "./character-guards.ts";

const members = assistantMembers.characterWorlds;

const MAX_EVENTS_LIMIT = 200;
const MEMORY_PEEK = { items: 5, characters: 120 };
const REPLY_STRATEGIES = ["manual", "natural", "list_order", "pooled", "semantic"] as const;

/** A conversation, with the owner that the session manager derives for it. */
interface SessionAuthority {
  readonly sessionId: string;
  readonly ownerScope: string;
}

type NextBinding =
  | { readonly mode: "native" }
  | {
      readonly mode: "character";
      readonly characterRevisionId: string;
      readonly personaRevisionId: string | null;
      readonly greetingIndex: number | null;
    };

/** Who speaks in a conversation. Failures are thrown with their codes. */
export interface ConversationRoles {
  getBinding(at: SessionAuthority): { binding: CharacterBinding; characterName: string };
  /** The revisions that are newer than those that the binding pins. */
  resolveBindingUpdates(at: SessionAuthority): LooseRecord | null;
  /** The user's own choice: it also ends a pending preview. */
  setBinding(at: SessionAuthority, expectedBindingVersion: number, next: NextBinding): CharacterBinding;
  getBindingEvents(
    at: SessionAuthority,
    page: { afterVersion: number; limit: number },
  ): { events: LooseRecord[]; notices: CharacterSwitchNotice[] };
  getScene(at: SessionAuthority): GroupScene | null;
  upsertScene(at: SessionAuthority, change: Omit<SceneChange, "sessionId">): GroupScene;
  listMemory(
    at: SessionAuthority,
    characterRevisionId: string,
    limit: number,
  ): { kind: string; text: string }[];
}

export interface CharacterConversationContext extends CharacterChannelContext {
  readonly sessions: { readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope"> };
  readonly roles: ConversationRoles;
}

export function registerCharacterConversationChannels(context: CharacterConversationContext): void {
  serveBindings(context);
  serveScenes(context);
}

function serveBindings(context: CharacterConversationContext): void {
  const { roles } = context;
  serveGuarded(context, members.getSessionCharacterBinding).with(async (payload) => {
    const at = await resolveSessionAuthority(context, payload);
    const updates = (await areaOf(context)).policy().enabled ? roles.resolveBindingUpdates(at) : null;
    return { ok: true, ...roles.getBinding(at), updates };
  });
  serveGuarded(context, members.setSessionCharacterBinding).with(async (payload) => {
    // The way back to the plain assistant is always open.
    if (payload.mode !== "native") assertSelectionAllowed(await areaOf(context));
    const at = await resolveSessionAuthority(context, payload);
    const version = wholeNumberOf(payload.expectedBindingVersion);
    return { ok: true, binding: roles.setBinding(at, version, nextBindingOf(payload)) };
  });
  serveGuarded(context, members.getSessionCharacterEvents).with(async (payload) => {
    const at = await resolveSessionAuthority(context, payload);
    const afterVersion = wholeNumberOf(payload.afterVersion ?? 0);
    const limit = Math.min(wholeNumberOf(payload.limit ?? MAX_EVENTS_LIMIT, 1), MAX_EVENTS_LIMIT);
    return { ok: true, ...roles.getBindingEvents(at, { afterVersion, limit }) };
  });
}

function serveScenes(context: CharacterConversationContext): void {
  const { roles } = context;
  serveGuarded(context, members.getScene).with(async (payload) => ({
    ok: true,
    scene: roles.getScene(await resolveSessionAuthority(context, payload)),
  }));
  serveGuarded(context, members.getSceneMemory).with(async (payload) => {
    const at = await resolveSessionAuthority(context, payload);
    const revisionId = textOf(payload.characterRevisionId);
    const items = revisionId ? roles.listMemory(at, revisionId, MEMORY_PEEK.items) : [];
    const memory = items.map(({ kind, text }) => ({ kind, text: text.slice(0, MEMORY_PEEK.characters) }));
    return { ok: true, memory: memory.slice(-MEMORY_PEEK.items) };
  });
  serveGuarded(context, members.updateScene).with(async (payload) => {
    const at = await resolveSessionAuthority(context, payload);
    const { participantCharacterRevisionIds: participants, activeSpeakerRevisionId: speaker } = payload;
    const scene = roles.upsertScene(at, {
      ...(Array.isArray(participants) && { participantCharacterRevisionIds: participants.map(idOf) }),
      replyStrategy: REPLY_STRATEGIES.find((strategy) => strategy === payload.replyStrategy) ?? "manual",
      // Only this control selects "join"; nothing that a card holds can.
      promptMode: payload.promptMode === "join" ? "join" : "swap",
      activeSpeakerRevisionId: validId(speaker) ? speaker : null,
    });
    return { ok: true, scene: { ...scene, participants: [] } };
  });
}

async function resolveSessionAuthority(
  context: CharacterConversationContext,
  payload: LooseRecord,
): Promise<SessionAuthority> {
  await areaOf(context);
  const sessionId = idOf(payload.sessionId);
  const owner = context.sessions.turns.resolveTurnOwnerScope(sessionId);
  return owner.ok ? { sessionId, ownerScope: owner.ownerScope } : refuse(owner.error);
}

function nextBindingOf(payload: LooseRecord): NextBinding {
  const { mode, personaRevisionId = null, greetingIndex = null } = payload;
  if (mode === "native" && personaRevisionId === null) return { mode };
  if (mode !== "character") refuse("INVALID_INPUT");
  return {
    mode,
    characterRevisionId: idOf(payload.characterRevisionId),
    personaRevisionId: personaRevisionId === null ? null : idOf(personaRevisionId),
    greetingIndex: greetingIndex === null ? null : wholeNumberOf(greetingIndex),
  };
}

function wholeNumberOf(value: unknown, least = 0): number {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= least
    ? value
    : refuse("INVALID_INPUT");
}
