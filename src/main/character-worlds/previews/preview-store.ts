import {
  emptyPreview,
  isWholeNumber,
  revisionOnTrial,
  type SessionAuthority,
  type SessionPreview,
  SessionPreviewRows,
} from "../../store/index.ts";
import { type CommittedBinding, projectCharacterCardConfig, withoutConfig } from "../binding/index.ts";
import type { CharacterWorldsRepository } from "../library/index.ts";
import { codedError } from "../limits/index.ts";

export interface PreviewActivation {
  /** The revision that the user chose. A preview that holds another is not activated. */
  readonly revisionId: string;
  readonly expectedPreviewVersion: number;
  readonly expectedBindingVersion: number;
}

/**
 * The character that a conversation tries out. It answers in place of the bound one until it is activated or
 * cleared. Each write names the version that it builds on, and raises it by one.
 */
export class CharacterPreviewStore {
  readonly #repository: CharacterWorldsRepository;
  readonly #rows: SessionPreviewRows;

  constructor(repository: CharacterWorldsRepository) {
    this.#repository = repository;
    this.#rows = new SessionPreviewRows(repository.db);
  }

  /** Empty, with version 0, for a conversation that has none. */
  get(at: SessionAuthority): SessionPreview {
    return this.#rows.read(at) ?? emptyPreview();
  }

  replaceCharacter(at: SessionAuthority, expectedPreviewVersion: number, revisionId: string): SessionPreview {
    const head = this.#repository.characters.rows.head(at.ownerScope, revisionId);
    if (!head) throw codedError("CHARACTER_REVISION_NOT_FOUND", "Character revision not found");
    const entity = this.#repository.characters.rows.entity(at.ownerScope, head.entity_id);
    const isLatest = entity?.current_revision_id === revisionId;
    const character = { entityId: head.entity_id, revisionId, isLatest };
    return this.#change(at, expectedPreviewVersion, (current) => ({ ...current, character }));
  }

  clear(at: SessionAuthority, expectedPreviewVersion: number): SessionPreview {
    return this.#change(at, expectedPreviewVersion, () => emptyPreview());
  }

  /** Binds the previewed character and ends the preview: both, or neither. */
  activate(at: SessionAuthority, { revisionId, ...versions }: PreviewActivation) {
    const { previewVersion } = this.#change(at, versions.expectedPreviewVersion, (current) => {
      if (current.character?.revisionId !== revisionId)
        throw codedError("CHARACTER_PREVIEW_NOT_FOUND", "Preview facet is unavailable");
      const pinned = revisionOnTrial(this.#repository.db, at.ownerScope, current.character);
      this.#pin(at, pinned, { expectedBindingVersion: versions.expectedBindingVersion });
      return { ...current, character: null };
    });
    return { previewVersion, bindingVersion: this.#repository.bindings.getBinding(at).bindingVersion };
  }

  /** The user's choice in the library, which also ends a pending preview. Null unpins the character. */
  activateFromLibrary(at: SessionAuthority, expectedBindingVersion: number, revisionId: string | null) {
    return withoutConfig(this.#pin(at, revisionId, { expectedBindingVersion, clearPreview: true }));
  }

  /** Greeting, scene and group are carried over. */
  #pin(
    at: SessionAuthority,
    characterRevisionId: string | null,
    change: { expectedBindingVersion: number; clearPreview?: boolean },
  ): CommittedBinding {
    const { bindings } = this.#repository;
    const next = projectCharacterCardConfig({ ...bindings.getConversationConfig(at), characterRevisionId });
    return bindings.setConversationConfig(at, { ...change, next });
  }

  #change(
    at: SessionAuthority,
    expectedVersion: number,
    next: (current: SessionPreview) => SessionPreview,
  ): SessionPreview {
    if (!isWholeNumber(expectedVersion, 0))
      throw new TypeError("expectedPreviewVersion must be a non-negative integer");
    return this.#repository.db.transaction(() => {
      const current = this.get(at);
      if (current.previewVersion !== expectedVersion)
        throw codedError("CHARACTER_PREVIEW_CONFLICT", "Preview version is stale", { current });
      const committed = { ...next(current), previewVersion: expectedVersion + 1 };
      this.#rows.write(at, committed);
      return committed;
    })();
  }
}
