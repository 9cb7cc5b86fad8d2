/*
 * Turns untrusted or freshly gathered fields into a frozen binding for a turn, in one of two forms
 * told apart by `schemaVersion`. Stored values enter through `normalizeSnapshot`, which gives null
 * for the whole value if a check fails; new turns enter through `projectCharacterCardSnapshot`,
 * which falls back instead. Both routes meet in `normalizeComposition` for form 2, so a new
 * binding obeys the same rules as one read back. The fallback is a single frozen object that all
 * callers share.
 */
import {
  deepFreeze,
  hasExactly,
  isBoundedText,
  isIdentifier,
  isPlainData,
  type JsonRecord,
} from "./bounded-json.ts";
import { normalizeWorldBookBindings, type WorldBookBinding } from "./world-book-bindings.ts";

/** The character that a conversation had when the turn was admitted. Later changes do not touch the turn. */
export type TurnBindingSnapshot =
  | {
      readonly schemaVersion: 1;
      readonly mode: "character";
      readonly bindingVersion: number;
      readonly characterRevisionId: string;
      readonly personaRevisionId: string | null;
      readonly compatibilityProfile: string;
      readonly snapshotStatus: "ready";
    }
  | {
      readonly schemaVersion: 1;
      readonly mode: "native";
      readonly bindingVersion: 0;
      readonly characterRevisionId: null;
      readonly personaRevisionId: null;
      readonly compatibilityProfile: null;
      readonly snapshotStatus: "fallback";
    };

/**
 * With a character it also has a profile, and its mode is `character`. Without one the mode is
 * `native`, and the profile, greeting, scene and group are null.
 */
export type CompositionSnapshot = {
  readonly schemaVersion: 2;
  readonly mode: "character" | "native";
  readonly bindingVersion: number;
  /**
   * Zero without a preview; above zero it marks a turn whose character was on trial.
   */
  readonly previewVersion: number;
  readonly characterRevisionId: string | null;
  readonly personaRevisionId: string | null;
  readonly worldBookBindings: readonly WorldBookBinding[];
  readonly compatibilityProfile: string | null;
  readonly greetingIndex: number | null;
  readonly sceneId: string | null;
  readonly groupId: string | null;
  readonly snapshotStatus: "ready";
};

export type TurnBinding = TurnBindingSnapshot | CompositionSnapshot;

/**
 * Both limits count UTF-8 bytes, not characters.
 */
const MAX_ID_BYTES = 512;
const MAX_PROFILE_BYTES = 1_024;

const FALLBACK: TurnBindingSnapshot = Object.freeze({
  schemaVersion: 1,
  mode: "native",
  bindingVersion: 0,
  characterRevisionId: null,
  personaRevisionId: null,
  compatibilityProfile: null,
  snapshotStatus: "fallback",
});

/**
 * The ready form has the same seven keys as the fallback, so one list serves to check both.
 */
const SNAPSHOT_KEYS = Object.keys(FALLBACK);
const COMPOSITION_KEYS = [
  ...SNAPSHOT_KEYS,
  "previewVersion",
  "worldBookBindings",
  "greetingIndex",
  "sceneId",
  "groupId",
];

/** For a turn whose conversation has a binding that cannot be applied: it runs without a character. */
export function fallbackSnapshot(): TurnBindingSnapshot {
  return FALLBACK;
}

/** The binding that a stored value stands for, in either form; null when any part of it is unsound. */
export function normalizeSnapshot(value: unknown): TurnBinding | null {
  // Accessors are refused here, so a field cannot change between its check and its use below.
  if (!isPlainData(value)) return null;
  if (value.schemaVersion === 2) return normalizeComposition(value);
  // The persona came later; a binding without the field has none.
  const snapshot: JsonRecord = { personaRevisionId: null, ...value };
  if (snapshot.schemaVersion !== 1 || !hasExactly(snapshot, SNAPSHOT_KEYS)) return null;
  if (snapshot.snapshotStatus === "fallback") {
    // Every field must match, and the shared object is returned, not the stored copy.
    return Object.entries(FALLBACK).every(([key, field]) => snapshot[key] === field) ? FALLBACK : null;
  }
  return snapshot.mode === "character" && snapshot.snapshotStatus === "ready"
    ? readySnapshot(snapshot)
    : null;
}

/** The snapshot of a turn admitted now. Only the character card takes part: never a persona or a world book. */
export function projectCharacterCardSnapshot(
  pins: Pick<
    CompositionSnapshot,
    "bindingVersion" | "previewVersion" | "characterRevisionId" | "compatibilityProfile"
  > & { greetingIndex?: unknown; sceneId?: string; groupId?: string },
): TurnBinding {
  // The order of the spreads matters: the fallback supplies a null persona, the pins override the
  // defaults, and the fixed fields come last so that no pin can replace them. A `sceneId` pinned
  // as undefined still counts as a present key and is read as null. A conversation without a
  // binding row passes version 0, which becomes 1.
  const composition = normalizeComposition({
    ...FALLBACK,
    ...{ greetingIndex: null, sceneId: null, groupId: null, worldBookBindings: [] },
    ...pins,
    schemaVersion: 2,
    mode: "character",
    bindingVersion: Math.max(1, pins.bindingVersion),
    snapshotStatus: "ready",
  });
  // Null pins for character and profile bind nothing, as no persona or book is given, and so end
  // here.
  return composition ?? FALLBACK;
}

function readySnapshot(fields: JsonRecord): TurnBindingSnapshot | null {
  const { bindingVersion, characterRevisionId, personaRevisionId, compatibilityProfile } = fields;
  // Version 0 belongs to the fallback alone in this form.
  if (!isWholeNumber(bindingVersion, 1)) return null;
  if (!isBoundedText(characterRevisionId, MAX_ID_BYTES)) return null;
  if (!isBoundedText(compatibilityProfile, MAX_PROFILE_BYTES)) return null;
  if (personaRevisionId !== null && !isBoundedText(personaRevisionId, MAX_ID_BYTES)) return null;
  return Object.freeze({
    schemaVersion: 1,
    mode: "character",
    bindingVersion,
    characterRevisionId,
    personaRevisionId,
    compatibilityProfile,
    snapshotStatus: "ready",
  });
}

function normalizeComposition(value: JsonRecord): CompositionSnapshot | null {
  const { bindingVersion, previewVersion, greetingIndex } = value;
  if (!hasExactly(value, COMPOSITION_KEYS) || value.snapshotStatus !== "ready") return null;
  if (!isWholeNumber(bindingVersion, 0) || !isWholeNumber(previewVersion, 0)) return null;
  const characterRevisionId = optionalId(value.characterRevisionId);
  const personaRevisionId = optionalId(value.personaRevisionId);
  const compatibilityProfile = optionalId(value.compatibilityProfile, MAX_PROFILE_BYTES);
  const sceneId = optionalId(value.sceneId);
  const groupId = optionalId(value.groupId);
  const worldBookBindings = normalizeWorldBookBindings(value.worldBookBindings);
  // Undefined means malformed and refuses the whole binding, whereas null means absent and passes.
  // A plain truth test would confuse the two.
  if (characterRevisionId === undefined || personaRevisionId === undefined || !worldBookBindings) return null;
  if (compatibilityProfile === undefined || sceneId === undefined || groupId === undefined) return null;

  // The mode follows from the character. A stored mode may be empty, but one that contradicts this
  // is refused two lines below.
  const mode = characterRevisionId ? "character" : "native";
  // A persona or one book is enough; a preview version or a scene alone is not.
  const bindsSomething = characterRevisionId || personaRevisionId || worldBookBindings.length > 0;
  if (!bindsSomething || (value.mode && value.mode !== mode)) return null;
  if (Boolean(compatibilityProfile) !== Boolean(characterRevisionId)) return null;
  // Freezing goes deep because the book list is nested. An unusable greeting, such as -1, becomes
  // null and does not refuse the binding, unlike a malformed scene or group. Without a character
  // all three are null, even if they were stored.
  return deepFreeze({
    schemaVersion: 2,
    mode,
    bindingVersion,
    previewVersion,
    characterRevisionId,
    personaRevisionId,
    worldBookBindings,
    compatibilityProfile,
    greetingIndex: characterRevisionId && isWholeNumber(greetingIndex, 0) ? greetingIndex : null,
    sceneId: characterRevisionId && sceneId,
    groupId: characterRevisionId && groupId,
    snapshotStatus: "ready",
  });
}

/** Null for an id that is not there, undefined for one that cannot be one. */
export function optionalId(value: unknown, maxBytes = MAX_ID_BYTES): string | null | undefined {
  // An empty string counts as absent, so later truth tests on the result can only fail for null or
  // undefined.
  if (value === undefined || value === null || value === "") return null;
  return isIdentifier(value, maxBytes) ? value : undefined;
}

export function isWholeNumber(value: unknown, lowest: number): value is number {
  // Refuses numeric strings, fractions, NaN and integers too large to be exact.
  return Number.isSafeInteger(value) && Number(value) >= lowest;
}
