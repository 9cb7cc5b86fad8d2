/*
 * Turns the four lists of a character section into JSON text and back, within fixed limits.
 * Packing counts the entities before it serializes and measures the bytes afterwards. Unpacking
 * checks the version, the shape and the count, and leaves the items as unknown values for the
 * importing code to check. Breaches throw coded errors.
 */
import type { GroupScene, PackEntityKind } from "../../../shared/channels/index.ts";
import { listOf, parseJson, recordOf } from "../../../shared/values/index.ts";
import type { SceneMemoryItem } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import type { RevisionSource } from "../plain-data/index.ts";

const PACK_SCHEMA_VERSION = 1;
const MAX_PACK_ENTITIES = 64;
const MAX_PACK_JSON_BYTES = 4 * 1024 * 1024;
/**
 * Packing does not refuse on this number. The collecting side keeps to it by leaving out the
 * oldest items.
 */
export const MAX_PACK_MEMORY_ITEMS = 256;

export interface PackAsset {
  readonly hash: string;
  readonly mime: string;
  readonly purpose: string;
  /** In base64. */
  readonly data: string;
}

export interface PackContent {
  readonly displayName: string;
  readonly canonical: unknown;
  readonly source: RevisionSource;
  readonly assets: readonly PackAsset[];
}

export interface PackEntity extends PackContent {
  readonly kind: PackEntityKind;
  readonly sourceEntityId: string;
  readonly sourceRevisionId: string;
  /**
   * The book travels inside its character, so it has no ids of its own and does not count towards
   * the 64 entities.
   */
  readonly characterBook?: PackContent;
}

export interface PackBinding {
  readonly mode: "character";
  readonly characterRevisionId: string | null;
  readonly personaRevisionId: string | null;
}

/**
 * sceneState is left out and declared again because an intersection with the scene's own type for
 * it would not simply become a string.
 */
export type PackScene = Omit<
  GroupScene,
  | "sessionId"
  | "lastSpeakerRevisionIds"
  | "activeGreetingIndexByRevisionId"
  | "scenarioOverride"
  | "sceneState"
> & {
  /** As JSON text. */
  readonly sceneState: string;
  readonly updatedAt: string;
};

export type PackMemoryItem = Omit<SceneMemoryItem, "ownerScope" | "sessionId" | "turnId">;

/** Names no conversation, no account and no path. All ids are those of the exporting library. */
export interface CharacterWorldsPackSection {
  readonly entities: readonly PackEntity[];
  readonly bindings: readonly PackBinding[];
  readonly scenes: readonly PackScene[];
  readonly memory: readonly PackMemoryItem[];
}

/** A stranger may have written it: each item is checked where it is used. */
export type UnpackedSection = Record<keyof CharacterWorldsPackSection, readonly unknown[]>;

/** The message is the code too, since the export's channel answers a failure's message. */
const failure = (code: string) => codedError(code, code);

export function assertFitsPack(bytes: number): void {
  // The limit itself still fits: 4,194,304 bytes pass and one more is refused.
  if (bytes > MAX_PACK_JSON_BYTES) throw failure("CHARACTER_WORLDS_PACK_TOO_LARGE");
}

function assertEntityCount(entities: readonly unknown[]): void {
  if (entities.length > MAX_PACK_ENTITIES) throw failure("CHARACTER_WORLDS_PACK_TOO_MANY_ENTITIES");
}

/** A section over its limits is refused as a whole. */
export function packCharacterWorldsSection(section: CharacterWorldsPackSection): string {
  const { entities, bindings, scenes, memory } = section;
  assertEntityCount(entities);
  // Empty scenes and memory are left out of the text, as spreading false adds nothing. Unpacking
  // accepts their absence.
  const json = JSON.stringify({
    schemaVersion: PACK_SCHEMA_VERSION,
    entities,
    bindings,
    ...(scenes.length > 0 && { scenes }),
    ...(memory.length > 0 && { memory }),
  });
  // Counts UTF-8 bytes, since the length of the string would count a three-byte character as one.
  assertFitsPack(Buffer.byteLength(json));
  return json;
}

export function unpackCharacterWorldsSection(json: string): UnpackedSection {
  const section = recordOf(parseJson(json));
  // Compared before the shape, so that a section of another version is reported as such even if
  // its entities look different. A value that is no record falls through to the next check.
  if (section && section.schemaVersion !== PACK_SCHEMA_VERSION)
    throw failure("CHARACTER_WORLDS_SECTION_VERSION_UNSUPPORTED");
  if (!section || !Array.isArray(section.entities)) throw failure("CHARACTER_WORLDS_SECTION_INVALID");
  const { entities, bindings, scenes, memory } = section;
  assertEntityCount(entities);
  // Only the entities are required; the other three lists may be missing.
  return { entities, bindings: listOf(bindings), scenes: listOf(scenes), memory: listOf(memory) };
}
