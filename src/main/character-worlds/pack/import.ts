/*
 * Writes the contents of an unpacked section into the user's library and reports what became of
 * each entity. Entities go first, because their new revision ids form the map by which memory,
 * scenes and bindings find their characters again. Nothing in the section is taken as typed:
 * fields are read through converters, and unknown values fall back to a default or skip the item.
 * Memory and scenes may stop early without failing the import, while bindings are only previewed,
 * never written.
 */
import {
  type BindingPreview,
  type PackCharactersImport,
  REPLY_STRATEGIES,
} from "../../../shared/channels/index.ts";
import { fieldsOf, listOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { MEMORY_KINDS } from "../../store/index.ts";
import { type Destination, importCharacter, importPersona } from "./entities.ts";
import { untilFailure } from "./fail-open.ts";
import { MAX_PACK_MEMORY_ITEMS, type UnpackedSection } from "./section.ts";

/**
 * Counted in UTF-16 code units, as slice does. Longer text is cut, not refused.
 */
const MAX_MEMORY_TEXT_UNITS = 4096;
/** Each is a write on the main loop, and a section has room for tens of thousands. */
const MAX_SCENES = 256;

/**
 * From a revision id in the pack to the id that the same content has in this library.
 */
type IdMap = ReadonlyMap<string, string>;

/** Each entity is written on its own, under new ids: one that is refused is reported, and the others go on. */
export function importCharacterWorldsPack(into: Destination, section: UnpackedSection): PackCharactersImport {
  const { imported, errors } = importEntities(into, section.entities);
  // An entity without a source id is still imported and reported, but nothing in the pack could
  // refer to it, and several of them would collide on one key.
  const named = imported.filter(({ sourceRevisionId }) => sourceRevisionId !== "");
  const idMap = new Map(named.map((entity) => [entity.sourceRevisionId, entity.newRevisionId]));
  // Only entity errors count. Memory or scenes that stop early leave the result ok, and a result
  // that is not ok carries no binding previews.
  const ok = errors.length === 0;
  return {
    ok,
    imported,
    idMap: Object.fromEntries(idMap),
    errors,
    memoryImported: untilFailure("memory", importMemory(into, idMap, section.memory)),
    scenesImported: untilFailure("scenes", importScenes(into, idMap, section.scenes)),
    ...(ok && { bindingPreviews: restoreBindingPreview(idMap, section.bindings) }),
  };
}

function importEntities(into: Destination, entities: readonly unknown[]) {
  const result: Pick<PackCharactersImport, "imported" | "errors"> = { imported: [], errors: [] };
  for (const entity of entities.map(fieldsOf)) {
    const { kind } = entity;
    if (kind !== "character" && kind !== "persona") {
      result.errors.push({ kind: textOf(kind) || "unknown", error: "UNSUPPORTED_KIND" });
      continue;
    }
    // Read outside the try, so that the error entry can name the revision too.
    const sourceRevisionId = textOf(entity.sourceRevisionId);
    try {
      const stored = (kind === "character" ? importCharacter : importPersona)(into, entity);
      result.imported.push({
        kind,
        sourceEntityId: textOf(entity.sourceEntityId),
        sourceRevisionId,
        ...stored,
      });
    } catch (failure) {
      // Takes the first that is not empty: the error's code, its message, then a fixed code.
      const error = errorCode(failure) || errorMessage(failure) || "IMPORT_FAILED";
      result.errors.push({ kind, sourceRevisionId, error });
    }
  }
  return result;
}

/** Yields the ids of the new items. They belong to no conversation of the user, so no turn reads them. */
function* importMemory({ repository, ownerScope }: Destination, idMap: IdMap, memory: readonly unknown[]) {
  // The cap comes before the checks, so items that are skipped below still use up places.
  for (const item of recordsOf(memory).slice(0, MAX_PACK_MEMORY_ITEMS)) {
    // Memory of a character that was not imported has no owner here and is skipped.
    const characterRevisionId = idMap.get(textOf(item.characterRevisionId));
    const text = textOf(item.text).slice(0, MAX_MEMORY_TEXT_UNITS);
    if (!characterRevisionId || !text) continue;
    // Every item needs a turn. Without a source turn one is made from the item's id: "m7" gives
    // "import-m7".
    const turnId = textOf(listOf(item.sourceTurnIds)[0]) || `import-${textOf(item.id) || "memory"}`;
    const kind = MEMORY_KINDS.find((known) => known === item.kind) ?? "scene_fact";
    const confidence = item.confidence === "derived" ? "derived" : "explicit";
    const { items } = repository.sceneMemory.appendTurnMemory(
      { ownerScope, sessionId: "imported", characterRevisionId },
      { turnId, finalized: true, items: [{ kind, text, sourceTurnIds: [turnId], confidence }] },
    );
    // Ids are yielded after each write, so those written before a failure are still reported by
    // untilFailure.
    yield* items.map(({ id }) => id);
  }
}

/** Yields the ids of the new scenes, which belong to no conversation either. */
function* importScenes({ repository, ownerScope }: Destination, idMap: IdMap, scenes: readonly unknown[]) {
  for (const scene of recordsOf(scenes).slice(0, MAX_SCENES)) {
    // Participants that were not imported drop out one by one: a scene of three with one unknown
    // id is created with two. It is skipped only when none is left.
    const participants = listOf(scene.participantCharacterRevisionIds).flatMap(
      (id) => idMap.get(textOf(id)) ?? [],
    );
    if (participants.length === 0) continue;
    // The two switches have opposite defaults: several speakers are allowed unless the pack says
    // false, self-responses only when it says true.
    yield repository.scenes.createScene(
      { ownerScope, sessionId: `scene-${textOf(scene.id) || "imported"}` },
      {
        participantCharacterRevisionIds: participants,
        replyStrategy: REPLY_STRATEGIES.find((known) => known === scene.replyStrategy) ?? "manual",
        promptMode: scene.promptMode === "join" ? "join" : "swap",
        allowMultipleSpeakers: scene.allowMultipleSpeakers !== false,
        allowSelfResponses: scene.allowSelfResponses === true,
      },
    ).id;
  }
}

function restoreBindingPreview(idMap: IdMap, bindings: readonly unknown[]): BindingPreview[] {
  return bindings.map(fieldsOf).map((binding, index) => {
    // The index is the place in the section, so the third binding without an id is "binding-2".
    const sessionId = textOf(binding.sessionId) || `binding-${index}`;
    const characterId = textOf(binding.characterRevisionId);
    const personaId = textOf(binding.personaRevisionId);
    const named = [characterId, personaId].filter(Boolean);
    if (named.length === 0) return { sessionId, restored: false, diagnostic: "native" };
    // One unknown id is enough to refuse the binding, even when the other could be mapped.
    // Previews are made only after an import without errors, so such an id names a revision that
    // was not among the imported entities.
    const missing = named.filter((id) => !idMap.has(id));
    if (missing.length > 0) return { sessionId, restored: false, diagnostic: "missing_revision", missing };
    // A binding with a character alone gets null for the persona, since ids that are absent were
    // kept out of the map.
    return {
      sessionId,
      restored: true,
      newCharacterRevisionId: idMap.get(characterId) ?? null,
      newPersonaRevisionId: idMap.get(personaId) ?? null,
    };
  });
}
