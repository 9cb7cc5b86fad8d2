/* What the page learns of the characters in a workspace pack. */

export type PackEntityKind = "character" | "persona";

export type PackCharactersPreview =
  | { enabled: false }
  | {
      enabled: true;
      entityCount: number;
      bindingCount: number;
      entities: { kind: PackEntityKind; displayName: string }[];
    };

export interface ImportedPackEntity {
  kind: PackEntityKind;
  sourceEntityId: string;
  sourceRevisionId: string;
  newEntityId: string;
  newRevisionId: string;
  /** The library had it already. */
  deduped: boolean;
  /** Only characters have it. */
  characterBookNewRevisionId?: string | null;
}

/** Whether a binding of the pack could be made again with the new ids. No conversation is bound by an import. */
export type BindingPreview = { sessionId: string } & (
  | { restored: false; diagnostic: "native" }
  | { restored: false; diagnostic: "missing_revision"; missing: string[] }
  | { restored: true; newCharacterRevisionId: string | null; newPersonaRevisionId: string | null }
);

export interface PackCharactersImport {
  /** False when any entity was refused; the others are imported all the same. */
  ok: boolean;
  imported: ImportedPackEntity[];
  /** From the pack's revision ids to the library's. */
  idMap: Record<string, string>;
  errors: { kind: string; sourceRevisionId?: string; error: string }[];
  memoryImported: string[];
  scenesImported: string[];
  /** Only when `ok`. */
  bindingPreviews?: BindingPreview[];
}

/** The second form when the section could not be read at all. */
export type PackCharactersOutcome = PackCharactersImport | { ok: false; error: string };
