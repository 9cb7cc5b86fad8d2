/*
 * Plays the main process in memory, so that the interface can run against state that a test sets
 * and reads. A call arrives at fakeMain.answer, which takes a queued refusal or runs the function
 * of that name in members, and hands back a clone of the result. The functions read and change
 * main; what a conversation is bound to is not stored but derived from its list of pins. A member
 * named in main.held has its answer kept in waiting until main.release is called.
 */
import type { LooseRecord } from "../../../../shared/values/index.ts";

/**
 * ada1 and ada2 share a name on purpose of the lookup by name below: they count as two revisions
 * of one character, not as two characters.
 */
const NAMES: Record<string, string> = {
  ada1: "Ada",
  ada2: "Ada",
  bo1: "Bo",
  eve1: "Eve",
  law1: "Tovix · Lawyer",
};
const own = (id: string, revisionId: string) => ({
  id,
  displayName: NAMES[revisionId],
  currentRevisionId: revisionId,
  updatedAt: "2026-12-29T12:00:00.000Z",
});

interface Conversation {
  /** What each change of the binding has pinned. */
  pins: (string | null)[];
  /**
   * Rises by one whenever a preview starts, ends or is activated.
   */
  previewVersion: number;
  isPreviewing: boolean;
  scene: LooseRecord | null;
}

const conversation = (): Conversation => ({ pins: [], previewVersion: 0, isPreviewing: false, scene: null });

/** A main process with two conversations, two characters of the user's own and an official one. */
export const main = {
  a: conversation(),
  b: conversation(),
  characters: [own("ada", "ada1"), own("bo", "bo1")],
  /** The character that the library has under the name of each card. */
  namesake: null as object | null,
  /** The codes with which the next calls of a member are refused. */
  refusals: {} as Record<string, string[]>,
  /** The next call of such a member is carried out at once, and answered when `release` says so. */
  held: new Set<string>(),
  // Does nothing when no answer of that member is waiting. The map is declared further down, which
  // works because it is read only when release is called.
  release: (member: string) => waiting.get(member)?.(),
};

const waiting = new Map<string, () => void>();
/**
 * Any id other than "a" leads to conversation b.
 */
const at = (sessionId: unknown) => (sessionId === "a" ? main.a : main.b);

function bindingOf(sessionId: unknown) {
  const { pins } = at(sessionId);
  // The last pin is the binding and the number of pins its version. Unbinding adds a null instead
  // of removing a pin, so ["ada1", null] gives mode "native" at version 2, and no pins at all give
  // "native" at version 0.
  const characterRevisionId = pins.at(-1) ?? null;
  return {
    mode: characterRevisionId ? "character" : "native",
    bindingVersion: pins.length,
    characterRevisionId,
  };
}

function changePreview(sessionId: unknown, isPreviewing: boolean) {
  Object.assign(at(sessionId), { isPreviewing, previewVersion: at(sessionId).previewVersion + 1 });
}

type Member = (request: LooseRecord & string, second: LooseRecord) => object | undefined;

const members: Record<string, Member> = {
  listCharacters: () => ({ characters: main.characters }),
  listOfficialCharacters() {
    // Undefined until "law" is in main.characters, so the official entry then carries neither an
    // installed id nor a current revision.
    const installed = main.characters.find(({ id }) => id === "law");
    const texts = { displayName: NAMES.law1, tagline: "Reads contracts", categoryId: "legal-finance" };
    const state = { installedCharacterId: installed?.id, currentRevisionId: installed?.currentRevisionId };
    return { characters: [{ id: "tovix-lawyer", ...texts, ...state }] };
  },
  getCharacterRevision: (id) => ({
    revision: { canonical: { name: NAMES[id], description: `{{char}} is ${id}.`, personality: "" } },
    portrait: id === "bo1" ? "data:image/gif;base64,R0lGODlhAQABAAAAACw=" : null,
  }),
  installOfficialCharacter() {
    main.characters.unshift(own("law", "law1"));
    return { characterId: "law", revisionId: "law1", displayName: NAMES.law1 };
  },
  getSessionCharacterBinding(sessionId) {
    const binding = bindingOf(sessionId);
    const characterName = NAMES[binding.characterRevisionId ?? ""] ?? "";
    const current = main.characters.find(({ displayName }) => displayName === characterName);
    // With "ada1" pinned and Ada's currentRevisionId set to "ada2", the name finds Ada, the ids
    // differ, and she is offered as the update. Without a pin the name is "", no character is
    // found, and updates is null.
    const isOld = current && current.currentRevisionId !== binding.characterRevisionId;
    return { binding, characterName, updates: isOld ? { character: current } : null };
  },
  setSessionCharacterBinding({ sessionId, expectedBindingVersion, characterRevisionId }) {
    // The caller must name the version it last saw. A mismatch adds no pin, and the ok: false
    // returned here overrides the ok: true that fakeMain.answer puts in front.
    if (expectedBindingVersion !== at(sessionId).pins.length)
      return { ok: false, error: "CHARACTER_BINDING_CONFLICT", currentBinding: bindingOf(sessionId) };
    at(sessionId).pins.push(typeof characterRevisionId === "string" ? characterRevisionId : null);
    return { binding: bindingOf(sessionId) };
  },
  getSessionCharacterEvents(sessionId, { afterVersion }) {
    const names = at(sessionId).pins.map((pin) => NAMES[pin ?? ""] ?? "");
    const events = names
      .map((characterName, index) => ({ bindingVersion: index + 1, characterName, createdAt: "" }))
      .slice(Number(afterVersion));
    // Compares each name with the one before it in the full list, so cutting at afterVersion does
    // not distort the first event left. Pins ada1, ada2, bo1 give Ada, Ada, Bo: versions 1 and 3
    // are switches, version 2 is not. Version 1 has no predecessor and therefore counts as a
    // switch.
    const switches = events.filter(
      ({ bindingVersion, characterName }) => characterName !== names[bindingVersion - 2],
    );
    return { events, notices: switches };
  },

  previewCharacterImport: (options) => ({
    previewToken: options?.sourcePath ?? "picked",
    format: "v2_json",
    container: "png",
    canonical: { name: "<b>Eve</b>" },
    compatibility: {
      level: "safe_behavior",
      counts: { supported: 7, rejectedExecutable: 2 },
      warnings: [{ code: "ODD" }],
    },
    duplicates: { exact: null, canonical: {}, namesake: main.namesake },
    isLong: true,
  }),
  commitCharacterImport: () => ({ entity: own("eve", "eve1") }),

  getReceiptActions: () => ({ actions: { preview: "p", adjust: "a", view: "v" } }),
  getReceiptView: () => ({ kind: "character", entityId: "eve", revisionId: "eve1" }),
  adjustTarget: () => ({ authoringContextHandle: "handle" }),
  getPreview(sessionId) {
    const { previewVersion, isPreviewing: character, pins } = at(sessionId);
    const actionToken = `token${fakeMain.calls.getPreview?.length}`;
    const activation = character ? { receiptId: "r", actionToken } : null;
    return { preview: { previewVersion, bindingVersion: pins.length, character, activation } };
  },
  startPreview: ({ sessionId }) => void changePreview(sessionId, true),
  exitPreview: (sessionId) => void changePreview(sessionId, false),
  activatePreview({ sessionId }) {
    // The pin raises the binding version and ending the preview raises the preview version, so
    // both move in one activation.
    at(sessionId).pins.push("eve1");
    return void changePreview(sessionId, false);
  },

  getScene: (sessionId) => ({ scene: at(sessionId).scene }),
  getSceneMemory: () => ({ memory: [{ text: "It rains." }, { text: "Bo is late." }] }),
  updateScene: (change) => ({ scene: Object.assign(at(change.sessionId).scene ?? {}, change) }),
};

fakeMain.answer = (member, values) => {
  // Takes one code off the queue per call. A refused call does not run its member, so main stays
  // as it was.
  const error = main.refusals[member]?.shift();
  const done = error ? { ok: false, error } : members[member]?.(...(values as Parameters<Member>));
  // Cloned at once, so a held answer shows the state at the time of the call, not at its release.
  // A member that returns nothing, or is not listed, is answered with ok: true alone.
  const answer = structuredClone({ ok: true, ...done });
  // delete tells whether the member was held and lifts the hold at the same time, so one entry
  // delays one call, refused or not.
  if (!main.held.delete(member)) return answer;
  return new Promise((resolve) => waiting.set(member, () => resolve(answer)));
};
