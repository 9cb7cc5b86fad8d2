/*
 * Reads and changes the character binding of a conversation under optimistic versioning. A caller
 * reads a binding, then sends its version back with the change; the write goes through only if the
 * stored version is still that one. setBinding is a thin layer over setConversationConfig, which
 * validates, builds the next version and stores row, event and books through #write in one
 * transaction. Reads by another owner see an unbound conversation, while writes by one are
 * refused.
 */
import { randomUUID } from "node:crypto";
import type { CharacterBinding } from "../../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, parseJson, recordOf } from "../../../shared/values/index.ts";
import {
  type BindingRow,
  BindingRows,
  BOOK_SCOPES,
  type BookBindingRow,
  CHARACTER_BINDING_SCHEMA_VERSION,
  CHARACTER_COMPATIBILITY_PROFILE,
  currentConversationSnapshot,
  type Db,
  isWholeNumber,
  MAX_CHARACTER_BINDING_BYTES,
  RevisionRows,
  type SessionAuthority,
  SessionPreviewRows,
} from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { isoTime, requiredString, stableJson } from "../plain-data/index.ts";
import { normalizeConversationConfig, projectCharacterCardConfig } from "./conversation-config.ts";
import {
  bindingEnvelope,
  bindingOfRow,
  type CommittedBinding,
  committedBinding,
  withoutConfig,
} from "./envelope.ts";

/**
 * Both the default and the upper bound for one read of events.
 */
const MAX_EVENTS = 200;

export type NextBinding =
  | { readonly mode: "native" }
  | {
      readonly mode: "character";
      readonly characterRevisionId: string;
      readonly personaRevisionId?: string | null;
      readonly compatibilityProfile?: string | null;
      readonly greetingIndex?: number | null;
    };

export interface ConfigChange {
  /**
   * The version that the caller last read, which is 0 for a conversation never bound.
   */
  readonly expectedBindingVersion: number;
  /** The whole configuration: what it leaves out is cleared. */
  readonly next?: unknown;
  readonly clearPreview?: boolean;
  /**
   * Null or an empty string asks for no particular profile; the one in force is then kept or the
   * default taken.
   */
  readonly compatibilityProfile?: string | null;
}

export type BindingChangedEvent = LooseRecord & { readonly bindingVersion: number };

/**
 * Who speaks in each conversation. Every write raises the version by one and appends an event; it holds for the
 * turns that are admitted after it.
 */
export class SessionBindings {
  readonly #db: Db;
  readonly #rows: BindingRows;

  constructor(db: Db) {
    this.#db = db;
    this.#rows = new BindingRows(db);
  }

  /** Native, with version 0, when this owner has never bound the conversation. */
  getBinding(at: SessionAuthority): CharacterBinding {
    return withoutConfig(bindingOfRow(at.sessionId, this.#ownRow(at)));
  }

  /**
   * The same, but a row that gives the turns no character names none either: its mode stays, without a revision. And where a
   * scheduled task's character gets the reply, it is that one.
   */
  getSpeakingBinding(at: SessionAuthority): CharacterBinding {
    const binding = this.getBinding(at);
    const next = currentConversationSnapshot(this.#db, at.sessionId, at.ownerScope);
    // Only the revision is cleared. Mode, version and profile still come from the row, so the
    // caller can tell such a binding from a native one.
    if (next?.mode !== "character") return { ...binding, characterRevisionId: null };
    const { mode, characterRevisionId, compatibilityProfile } = next;
    // The page shows a trial beside the binding.
    const isOnTrial = "previewVersion" in next && next.previewVersion > 0;
    // During a trial the stored binding is returned unchanged. Otherwise the snapshot replaces who
    // speaks, while the version stays that of the row and can still serve as the expected version
    // of a write.
    return isOnTrial ? binding : { ...binding, mode, characterRevisionId, compatibilityProfile };
  }

  /** The conversations in which the character of this revision answers as another one. */
  conversationsBehind(ownerScope: string, characterId: string, revisionId: string): string[] {
    return this.#rows.conversationsBehind(ownerScope, characterId, revisionId);
  }

  getConversationConfig(at: SessionAuthority): CommittedBinding {
    const row = this.#ownRow(at);
    const binding = bindingOfRow(at.sessionId, row);
    const { sceneId, groupSceneId: groupId } = fieldsOf(parseJson(row?.binding_json));
    // Scene and group are read here, unlike in getBinding, so an unsound one in the stored JSON
    // makes this call throw. The projection picks its four fields itself, which is why the whole
    // binding can be spread into it.
    return { ...binding, ...projectCharacterCardConfig({ ...binding, sceneId, groupId }) };
  }

  /** The user's own choice, so it also ends a pending preview. */
  setBinding(at: SessionAuthority, expectedBindingVersion: number, choice: NextBinding): CharacterBinding {
    const change = { expectedBindingVersion, clearPreview: true };
    // With no next, the change normalizes to an empty configuration, and that is what native
    // means.
    if (choice.mode === "native") return withoutConfig(this.setConversationConfig(at, change));
    // Mode and profile are split off because the configuration check refuses keys it does not
    // know.
    const { mode, compatibilityProfile = null, ...next } = choice;
    // A missing revision would otherwise pass the configuration check and silently bind the
    // conversation as native.
    requiredString(next.characterRevisionId, "next.characterRevisionId");
    return withoutConfig(this.setConversationConfig(at, { ...change, next, compatibilityProfile }));
  }

  setConversationConfig(at: SessionAuthority, change: ConfigChange): CommittedBinding {
    if (!isWholeNumber(change.expectedBindingVersion, 0))
      throw new TypeError("expectedBindingVersion must be a non-negative integer");
    // The full check runs first, so an unsound persona or book list still throws, although the
    // projection then drops both and neither is stored.
    const config = projectCharacterCardConfig(normalizeConversationConfig(change.next));
    const pinned = config.characterRevisionId;
    if (pinned && !new RevisionRows(this.#db, "character").head(at.ownerScope, pinned))
      throw codedError("CHARACTER_REVISION_NOT_FOUND", "Character revision not found");

    // Reading, comparing and writing share one transaction, so no other write can come between the
    // version check and the new row, and a throw undoes what was already written.
    return this.#db.transaction(() => {
      // Read without the owner filter of #ownRow. With it, another owner's row would look like
      // version 0 and could be overwritten.
      const row = this.#rows.read(at.sessionId);
      if (row && row.owner_scope !== at.ownerScope)
        throw codedError(
          "CHARACTER_BINDING_OWNER_MISMATCH",
          "Session binding belongs to another owner scope",
        );
      const current = bindingOfRow(at.sessionId, row);
      // If two windows both read version 3, the first write makes it 4; the second still expects 3
      // and fails, with the current binding attached so that it can retry from there.
      if (current.bindingVersion !== change.expectedBindingVersion)
        throw codedError("CHARACTER_BINDING_CONFLICT", "Binding version is stale", {
          current: withoutConfig(current),
        });
      // A profile belongs to its revision: a new greeting for the same character keeps it, while
      // another character starts from the default unless the change names one. For a native
      // binding committedBinding discards the result.
      const keptProfile = current.characterRevisionId === pinned ? current.compatibilityProfile : null;
      const profile = change.compatibilityProfile || keptProfile || CHARACTER_COMPATIBILITY_PROFILE;
      const next = committedBinding(at.sessionId, current.bindingVersion + 1, config, profile);
      const previous = recordOf(parseJson(row?.binding_json));
      // The event repeats the stored envelope as it was. For a first write, or JSON that does not
      // parse to a record, it is rebuilt from the row, and scene and group are then null.
      this.#write(at, next, previous ?? bindingEnvelope(current, isoTime(row?.updated_at)));
      if (change.clearPreview) new SessionPreviewRows(this.#db).delete(at);
      return next;
    })();
  }

  /** The oldest first. An event that cannot be read is left out. */
  getBindingEvents(at: SessionAuthority, { afterVersion = 0, limit = 0 } = {}): BindingChangedEvent[] {
    // A limit of 0 gives 200, 500 is cut to 200, and -5 is raised to 1.
    const count = Math.max(1, Math.min(limit || MAX_EVENTS, MAX_EVENTS));
    return this.#rows.events(at, afterVersion, count).flatMap(({ bindingVersion, json }) => {
      const event = recordOf(parseJson(json));
      // The version comes from the row and goes last, so it wins over a member of that name in the
      // JSON. Events left out still count toward the limit, so a short result does not prove that
      // the end was reached.
      return event ? [{ ...event, bindingVersion }] : [];
    });
  }

  getBookBindings(at: SessionAuthority): BookBindingRow[] {
    return this.#rows.books(at);
  }

  /** Raises no version. No turn reads these rows, and the next write of the binding empties them. */
  setBookBindings(
    at: SessionAuthority,
    books: readonly { scope: string; worldBookRevisionId: string; mergeStrategy?: string }[] = [],
  ): void {
    // Keyed by scope to find duplicates. The whole list is checked before the transaction starts,
    // so one bad book leaves the old rows in place.
    const rows = new Map<string, BookBindingRow>();
    for (const book of books) {
      const scope = requiredString(book.scope, "scope");
      const worldBookRevisionId = requiredString(book.worldBookRevisionId, "worldBookRevisionId");
      if (!BOOK_SCOPES.some((known) => known === scope))
        throw codedError("WORLD_BOOK_BINDING_INVALID", `Unsupported book scope ${scope}`);
      if (rows.has(scope)) throw codedError("WORLD_BOOK_BINDING_INVALID", `Duplicate book scope ${scope}`);
      rows.set(scope, { scope, worldBookRevisionId, mergeStrategy: book.mergeStrategy || "constant" });
    }
    this.#db.transaction(() => this.#rows.replaceBooks(at, [...rows.values()]))();
  }

  #ownRow(at: SessionAuthority): BindingRow | undefined {
    const row = this.#rows.read(at.sessionId);
    return row?.owner_scope === at.ownerScope ? row : undefined;
  }

  /**
   * Must run inside the caller's transaction, since it writes the binding with its event and then
   * the books in separate steps.
   */
  #write(at: SessionAuthority, binding: CommittedBinding, previousBinding: LooseRecord): void {
    // One clock reading serves the envelope, the event and the column, so their times agree.
    const now = Date.now();
    const nextBinding = bindingEnvelope(binding, isoTime(now));
    const json = stableJson(nextBinding);
    // Measured in UTF-8 bytes, not characters, and before anything is written.
    if (Buffer.byteLength(json) > MAX_CHARACTER_BINDING_BYTES)
      throw codedError("CHARACTER_BINDING_TOO_LARGE", `Binding exceeds ${MAX_CHARACTER_BINDING_BYTES} bytes`);
    const event = {
      schemaVersion: CHARACTER_BINDING_SCHEMA_VERSION,
      id: randomUUID(),
      sessionId: at.sessionId,
      type: "character_binding.changed",
      previousBinding,
      nextBinding,
      effectiveAfterTurnId: null,
      createdAt: isoTime(now),
    };
    this.#rows.write(
      {
        session_id: at.sessionId,
        owner_scope: at.ownerScope,
        binding_version: binding.bindingVersion,
        mode: binding.mode,
        character_revision_id: binding.characterRevisionId,
        compatibility_profile: binding.compatibilityProfile,
        binding_json: json,
        updated_at: now,
      },
      { id: event.id, json: stableJson(event) },
    );
    // The projected configuration carries no books, so this clears what setBookBindings stored.
    this.#rows.replaceBooks(at, binding.books);
  }
}
