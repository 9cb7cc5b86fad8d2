/*
 * Reads and changes which character speaks in a conversation, and the scene around it.
 * resolveSessionAuthority turns the payload's sessionId into a pair of conversation and owner, and
 * the repository calls take that pair as their scope. A new binding is sent with the version the
 * page expects; on a conflict serveGuarded answers with the current binding. Stored bindings stay
 * readable while the feature is off, but choosing a character needs it on.
 */
import { assistantMembers, REPLY_STRATEGIES } from "../../shared/channels/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import type { NextBinding } from "../character-worlds/index.ts";
import { CHARACTER_BINDING_SCHEMA_VERSION } from "../store/index.ts";
import {
  areaOf,
  assertSelectionAllowed,
  type CharacterConversationContext,
  hasNeverHadCharacter,
  idOf,
  refuse,
  resolveSessionAuthority,
  serveGuarded,
  validId,
  wholeNumberOf,
} from "./character-guards.ts";

const members = assistantMembers.characterWorlds;

const MAX_EVENTS_LIMIT = 200;
/**
 * One answer thus holds at most 5 times 120, or 600, characters of memory text.
 */
const MEMORY_PEEK = { items: 5, characters: 120 };
/**
 * The answer for a conversation that never had a character; the session id is added at use. Its
 * version 0 is accepted by wholeNumberOf when it comes back as expectedBindingVersion.
 */
const UNBOUND = {
  schemaVersion: CHARACTER_BINDING_SCHEMA_VERSION,
  mode: "native",
  bindingVersion: 0,
  characterRevisionId: null,
  personaRevisionId: null,
  compatibilityProfile: null,
  greetingIndex: null,
} as const;

export function registerCharacterConversationChannels(context: CharacterConversationContext): void {
  serveBindings(context);
  serveScenes(context);
}

function serveBindings(context: CharacterConversationContext): void {
  serveGuarded(context, members.getSessionCharacterBinding).with(async (payload) => {
    if (hasNeverHadCharacter(context, payload))
      return {
        ok: true,
        binding: { ...UNBOUND, sessionId: idOf(payload.sessionId) },
        characterName: "",
        updates: null,
      };
    const { area, at } = await resolveSessionAuthority(context, payload);
    const binding = area.repository.bindings.getSpeakingBinding(at);
    const characterName = area.resolveBindingCharacterName(at.ownerScope, binding);
    // With the feature off the binding and the name are still answered, and only the updates are
    // left out.
    const updates = area.policy().enabled ? area.resolveBindingUpdates(at.ownerScope, binding) : null;
    return { ok: true, binding, characterName, updates };
  });
  serveGuarded(context, members.setSessionCharacterBinding).with(async (payload) => {
    // Both ways wait equally long, so that two quick choices are written in the order in which they were made.
    const feature = await areaOf(context);
    // The way back to the plain assistant is always open.
    if (payload.mode !== "native") assertSelectionAllowed(feature);
    // Runs after the switch was checked, so a refused choice gets CHARACTER_WORLDS_UNAVAILABLE
    // even if its session id is malformed.
    const { area, at } = await resolveSessionAuthority(context, payload);
    const version = wholeNumberOf(payload.expectedBindingVersion);
    // nextBindingOf throws while the arguments are being evaluated, so a malformed choice never
    // reaches setBinding.
    return { ok: true, binding: area.repository.bindings.setBinding(at, version, nextBindingOf(payload)) };
  });
  serveGuarded(context, members.getSessionCharacterEvents).with(async (payload) => {
    // An empty range means everything from the start: without both fields the values are 0 and
    // 200. A limit of 0 is refused, while afterVersion may be 0. Both are checked before the area
    // is loaded.
    const afterVersion = wholeNumberOf(payload.afterVersion ?? 0);
    const limit = wholeNumberOf(payload.limit ?? MAX_EVENTS_LIMIT, 1);
    const { area, at } = await resolveSessionAuthority(context, payload);
    const events = area.repository.bindings.getBindingEvents(at, { afterVersion, limit });
    // The notices are derived from the same events that are answered, so the two always cover the
    // same stretch.
    return { ok: true, events, notices: area.projectBindingSwitchNotices(at.ownerScope, events) };
  });
}

function serveScenes(context: CharacterConversationContext): void {
  serveGuarded(context, members.getScene).with(async (payload) => {
    const { area, at } = await resolveSessionAuthority(context, payload);
    return { ok: true, scene: area.repository.scenes.getShownScene(at) };
  });
  serveGuarded(context, members.getSceneMemory).with(async (payload) => {
    const { area, at } = await resolveSessionAuthority(context, payload);
    const scope = { ...at, characterRevisionId: textOf(payload.characterRevisionId) };
    const items = area.repository.sceneMemory.listMemory(scope, { limit: MEMORY_PEEK.items });
    // Only the kind and the text leave. A text of 300 characters is answered as its first 120,
    // with no sign that it was cut.
    const memory = items.map(({ kind, text }) => ({ kind, text: text.slice(0, MEMORY_PEEK.characters) }));
    return { ok: true, memory };
  });
  serveGuarded(context, members.updateScene).with(async (payload) => {
    const { area, at } = await resolveSessionAuthority(context, payload);
    const { participantCharacterRevisionIds: participants, activeSpeakerRevisionId: speaker } = payload;
    // Without an array the participants are left out altogether, since spreading false adds
    // nothing, whereas an empty array is passed on as such. One bad id refuses the whole update.
    // The other fields always get a value: an unknown strategy becomes "manual", and an invalid
    // speaker becomes null.
    const scene = area.repository.scenes.upsertScene(at, {
      ...(Array.isArray(participants) && { participantCharacterRevisionIds: participants.map(idOf) }),
      replyStrategy: REPLY_STRATEGIES.find((strategy) => strategy === payload.replyStrategy) ?? "manual",
      // Only this control selects "join"; nothing that a card holds can.
      promptMode: payload.promptMode === "join" ? "join" : "swap",
      activeSpeakerRevisionId: validId(speaker) ? speaker : null,
    });
    // The list is emptied in a copy for the answer; the scene that upsertScene returned is not
    // changed.
    return { ok: true, scene: { ...scene, participants: [] } };
  });
}

function nextBindingOf(payload: LooseRecord): NextBinding {
  const { mode, personaRevisionId = null, greetingIndex = null } = payload;
  // A greeting sent along with "native" is dropped. A persona is not: it makes this test fail, and
  // the next line then refuses the payload.
  if (mode === "native" && personaRevisionId === null) return { mode };
  if (mode !== "character") refuse("INVALID_INPUT");
  // Comparing with null, not testing for truth, keeps greeting 0 a valid choice.
  return {
    mode,
    characterRevisionId: idOf(payload.characterRevisionId),
    personaRevisionId: personaRevisionId === null ? null : idOf(personaRevisionId),
    greetingIndex: greetingIndex === null ? null : wholeNumberOf(greetingIndex),
  };
}
