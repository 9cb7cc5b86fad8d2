/*
 * Keeps one group scene for each conversation and stores alternative replies to its turns.
 * Creating and updating both check the participants against the owner's characters and then meet
 * in one write, which fills in defaults and replaces the stored scene whole. What must survive an
 * update is therefore passed to that write separately from the settings. Reply variants are stored
 * beside the scene and do not touch it.
 */
import { randomUUID } from "node:crypto";
import { type GroupScene, REPLY_STRATEGIES, type ShownScene } from "../../../shared/channels/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import {
  type Db,
  type ResponseVariant,
  RevisionRows,
  SceneRows,
  type SessionAuthority,
} from "../../store/index.ts";

/**
 * Counted in UTF-16 units, as slice does. Longer text is cut, not refused.
 */
const MAX_SCENARIO_UNITS = 4096;

/**
 * What a caller may set. Identity, the last speakers and the greeting indexes are left out, so
 * they can only be carried over or start empty.
 */
export type SceneSettings = Partial<
  Omit<GroupScene, "id" | "sessionId" | "lastSpeakerRevisionIds" | "activeGreetingIndexByRevisionId">
>;

export interface VariantInput {
  readonly turnId: string;
  readonly variantId: string;
  readonly text: string;
  readonly bindingSnapshot?: LooseRecord;
  readonly sideEffecting?: boolean;
}

/** A conversation's group scene. Refusals are errors without a code, whose message is the reason. */
export class GroupScenes {
  readonly #rows: SceneRows;
  readonly #characters: RevisionRows;

  constructor(db: Db) {
    this.#rows = new SceneRows(db);
    this.#characters = new RevisionRows(db, "character");
  }

  getScene(at: SessionAuthority): GroupScene | null {
    return this.#rows.scene(at);
  }

  /** With the names of the participants that the owner can read. */
  getShownScene(at: SessionAuthority): ShownScene | null {
    const scene = this.getScene(at);
    if (!scene) return null;
    // A participant whose revision cannot be found for this owner drops out of the named list, but
    // its id stays in the scene's own list.
    const participants = scene.participantCharacterRevisionIds.flatMap((revisionId) => {
      const head = this.#characters.head(at.ownerScope, revisionId);
      return head ? [{ revisionId, name: head.display_name }] : [];
    });
    return { ...scene, participants };
  }

  /** A new scene has no active speaker. */
  createScene(at: SessionAuthority, settings: SceneSettings): GroupScene {
    // A speaker given in the settings is not used here, also when an upsert ends up creating the
    // scene.
    const participants = this.#ownParticipants(at, settings.participantCharacterRevisionIds ?? []);
    return this.#write(at, settings, {
      id: randomUUID(),
      sessionId: at.sessionId,
      participantCharacterRevisionIds: participants,
      activeSpeakerRevisionId: null,
      lastSpeakerRevisionIds: [],
      activeGreetingIndexByRevisionId: {},
      scenarioOverride: "",
    });
  }

  /** Settings that are left out go back to their defaults; participants, speaker and scenario stay. */
  upsertScene(at: SessionAuthority, change: SceneSettings): GroupScene {
    // The default is manual here but natural for a direct creation. An explicit undefined
    // overwrites manual in the spread, and the write then picks natural.
    const settings = { replyStrategy: "manual", ...change } as const;
    const current = this.getScene(at);
    if (!current) return this.createScene(at, settings);
    const participants = this.#nextParticipants(at, current, change.participantCharacterRevisionIds);
    const speaker = change.activeSpeakerRevisionId;
    // Checked against the participants as they will be stored, so a scene can be filled and given
    // its speaker in one call.
    if (speaker && !participants.includes(speaker)) throw new TypeError("scene_active_speaker_invalid");
    return this.#write(at, settings, {
      ...current,
      participantCharacterRevisionIds: participants,
      activeSpeakerRevisionId: speaker || current.activeSpeakerRevisionId,
    });
  }

  createResponseVariant(at: SessionAuthority, input: VariantInput): ResponseVariant {
    const { turnId, variantId, text, bindingSnapshot = {} } = input;
    // The four ids must not be empty. The text may be.
    if (![at.ownerScope, at.sessionId, turnId, variantId].every(Boolean))
      throw new TypeError("variant_identity_required");
    // A variant with side effects is refused before anything is stored, so each stored one carries
    // false.
    if (input.sideEffecting) throw new TypeError("variant_side_effecting");
    const variant = { id: randomUUID(), variantId, text, bindingSnapshot, sideEffecting: false } as const;
    this.#rows.insertVariant(at, turnId, variant);
    return variant;
  }

  getResponseVariants(at: SessionAuthority, turnId: string): ResponseVariant[] {
    return this.#rows.variants(at, turnId);
  }

  /** Fixed once there are any: a scene that was saved empty can be filled once. */
  #nextParticipants(at: SessionAuthority, current: GroupScene, given?: readonly string[]): readonly string[] {
    const fixed = current.participantCharacterRevisionIds;
    if (!given) return fixed;
    if (fixed.length === 0) return this.#ownParticipants(at, given);
    // Order counts, repeats and empty ids do not: for a stored a, b the list a, a, b passes and b,
    // a is refused. An empty list is refused as well, since it would remove everyone.
    if (JSON.stringify(distinct(given)) !== JSON.stringify(fixed))
      throw new TypeError("scene_participants_immutable");
    return fixed;
  }

  #ownParticipants(at: SessionAuthority, given: readonly string[]): string[] {
    const ids = distinct(given);
    // True for an empty list, so a scene without participants is allowed. One unknown id refuses
    // the whole list.
    if (!ids.every((id) => this.#characters.head(at.ownerScope, id)))
      throw new TypeError("scene_participant_invalid");
    return ids;
  }

  /**
   * Participants and speaker are taken from kept, where the callers have put the checked values.
   * Those in settings are not read here, so a new caller must check them first.
   */
  #write(at: SessionAuthority, settings: SceneSettings, kept: KeptOfScene): GroupScene {
    const { replyStrategy = "natural", mutedCharacterRevisionIds: muted = [] } = settings;
    if (!at.ownerScope || !at.sessionId) throw new TypeError("scene_identity_required");
    if (!REPLY_STRATEGIES.includes(replyStrategy))
      throw new TypeError(`unknown reply strategy: ${replyStrategy}`);
    // Muted ids that are not participants are dropped silently. An empty scenario falls back to
    // the kept one, so it cannot be cleared this way. The scene state is replaced, not merged, and
    // leaving it out empties it.
    const scene: GroupScene = {
      ...kept,
      replyStrategy,
      promptMode: settings.promptMode ?? "swap",
      allowMultipleSpeakers: settings.allowMultipleSpeakers ?? true,
      allowSelfResponses: settings.allowSelfResponses ?? false,
      mutedCharacterRevisionIds: distinct(muted).filter((id) =>
        kept.participantCharacterRevisionIds.includes(id),
      ),
      scenarioOverride: (settings.scenarioOverride || kept.scenarioOverride).slice(0, MAX_SCENARIO_UNITS),
      sceneState: settings.sceneState ?? {},
    };
    this.#rows.replaceScene(at, scene);
    return scene;
  }
}

/**
 * Every field that settings cannot supply, plus three that need a checked or earlier value. A new
 * field of the scene that is not a setting must then be given by each caller.
 */
type KeptOfScene = Omit<GroupScene, keyof SceneSettings> &
  Pick<GroupScene, "participantCharacterRevisionIds" | "activeSpeakerRevisionId" | "scenarioOverride">;

/**
 * A set keeps the order of first appearance, on which the comparison of participants relies.
 */
const distinct = (ids: readonly string[]) => [...new Set(ids.filter(Boolean))];
