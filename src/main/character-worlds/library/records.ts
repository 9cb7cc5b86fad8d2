import type { PersonaCanonical } from "../personas/index.ts";
import type { AssetDescriptor, CharacterCanonical, RevisionSource } from "../plain-data/index.ts";
import type { WorldBookCanonical } from "../world-books/index.ts";

/** A character, persona or world book: the one mutable row, which points at its current revision. */
export type LibraryEntity = {
  readonly schemaVersion: number;
  readonly id: string;
  readonly ownerScope: string;
  readonly displayName: string;
  readonly currentRevisionId: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly archivedAt: string | null;
};

export type Revision<Canonical> = {
  readonly schemaVersion: number;
  readonly id: string;
  readonly ownerScope: string;
  readonly parentRevisionId: string | null;
  readonly revisionNumber: number;
  readonly contentHash: string;
  readonly revisionHash: string;
  readonly source: RevisionSource;
  readonly canonical: Canonical;
  readonly createdAt: string;
};

export type CharacterRevision = Revision<CharacterCanonical> & {
  readonly characterId: string;
  readonly displayName: string;
  readonly cardAssets: readonly AssetDescriptor[];
  /** The book that the imported card carried. Edits keep it. */
  readonly characterBookRevisionId: string | null;
};

export type RevisionOutline = Pick<
  CharacterRevision,
  "id" | "characterId" | "displayName" | "revisionNumber" | "contentHash"
>;

export type WorldBookRevision = Revision<WorldBookCanonical> & {
  readonly worldBookId: string;
  readonly name: string;
  readonly bookAssets: readonly AssetDescriptor[];
};

export type PersonaRevision = Revision<PersonaCanonical> & {
  readonly personaId: string;
  readonly name: string;
  readonly avatarAssetId: string | null;
  readonly personaAssets: readonly AssetDescriptor[];
};

export interface AssetInput {
  readonly data: Uint8Array;
  readonly purpose: string;
  readonly mime?: string | null;
}

/** What a revision is made of. Without a source it counts as made in the application. */
export interface RevisionInput {
  readonly ownerScope: string;
  readonly canonical: unknown;
  readonly source?: unknown;
  readonly assets?: readonly AssetInput[];
}

export interface EditInput extends RevisionInput {
  readonly entityId: string;
  /** The edit is written only while this is the current revision. */
  readonly baseRevisionId: string;
}
