import type { LooseRecord } from "../../runtime-events/index.ts";
import { call } from "../member.ts";
import type { Canceled, IpcResult, Refusal } from "../result.ts";
import { only } from "./pack-fields.ts";

export interface CharacterEntity {
  id: string;
  displayName: string;
  currentRevisionId: string;
  createdAt: string;
  updatedAt: string;
  archivedAt: string | null;
  [field: string]: unknown;
}

/** A character that ships with the application, with what is installed of it. */
export interface OfficialCharacter {
  id: string;
  version: number;
  displayName: string;
  tagline: string;
  installedCharacterId?: string | null;
  updateAvailable?: boolean;
  [field: string]: unknown;
}

/** A card that was read but not taken over yet; the token stands for it until then. */
export interface CharacterImportPreview {
  kind: "characterCard";
  previewToken: string;
  expiresAt: string | number;
  canonical: LooseRecord;
  duplicates: unknown;
  [field: string]: unknown;
}

/** Personas and world books cross the connection as summaries, never with their content. */
export interface ContextSummary {
  id: string;
  name: string;
  [field: string]: unknown;
}

/** Official personas and world books are switched off. */
type SwitchedOff = Refusal<"FEATURE_DISABLED" | "UNTRUSTED_SENDER" | "INVALID_INPUT">;

type Installed = IpcResult<{
  characterId: string;
  revisionId: string;
  displayName: string;
  official: true;
  version: number;
}>;

const packOfficialId = (officialId: string) => [{ officialId }];
const packRevisionId = (revisionId: string) => [{ revisionId }];

export const characterLibraryMembers = {
  listCharacters: call<IpcResult<{ characters: CharacterEntity[] }>>("character:list"),
  getCharacter: call<[characterId: string], IpcResult<{ character: CharacterEntity }>>(
    "character:get",
    (characterId) => [{ characterId }],
  ),
  /** Without a path the user is asked for the card. */
  previewCharacterImport: call<
    [options?: { sourcePath?: string } | null],
    IpcResult<CharacterImportPreview> | Canceled
  >("character:import-preview", (options) =>
    options?.sourcePath ? [{ sourcePath: options.sourcePath }] : [],
  ),
  commitCharacterImport: call<
    [request: { previewToken: string; duplicateResolution?: "create_copy" }],
    IpcResult<{ entity: CharacterEntity; revision: LooseRecord; duplicate: unknown; compatibility: unknown }>
  >("character:import-commit", only("previewToken", "duplicateResolution")),
  exportCharacter: call<[revisionId: string], IpcResult<{ fileName: string; bytes: number }> | Canceled>(
    "character:export",
    packRevisionId,
  ),
  listOfficialCharacters: call<IpcResult<{ characters: OfficialCharacter[] }>>("character:list-official"),
  getOfficialCharacter: call<[officialId: string], IpcResult<{ character: OfficialCharacter }>>(
    "character:get-official",
    packOfficialId,
  ),
  /** Also brings an installed one up to date. */
  installOfficialCharacter: call<[officialId: string], Installed>(
    "character:install-official",
    packOfficialId,
  ),
  getGreetings: call<[revisionId: string], IpcResult<{ greetings: string[] }>>(
    "character:greetings",
    packRevisionId,
  ),

  listPersonas: call<IpcResult<{ personas: ContextSummary[] }>>("persona:list"),
  getPersona: call<[personaId: string], IpcResult<{ persona: ContextSummary }>>(
    "persona:get",
    (personaId) => [{ personaId }],
  ),
  listOfficialPersonas: call<SwitchedOff>("persona:list-official"),
  getOfficialPersona: call<[officialId: string], SwitchedOff>("persona:get-official", packOfficialId),
  installOfficialPersona: call<[officialId: string], SwitchedOff>("persona:install-official", packOfficialId),

  listWorldBooks: call<IpcResult<{ worldBooks: ContextSummary[] }>>("world-book:list"),
  getWorldBook: call<[worldBookId: string], IpcResult<{ worldBook: ContextSummary }>>(
    "world-book:get",
    (worldBookId) => [{ worldBookId }],
  ),
  getWorldBookRevision: call<[revisionId: string], IpcResult<{ revision: LooseRecord }>>(
    "world-book:get-revision",
    packRevisionId,
  ),
  listOfficialWorldBooks: call<SwitchedOff>("world-book:list-official"),
  getOfficialWorldBook: call<[officialId: string], SwitchedOff>("world-book:get-official", packOfficialId),
  installOfficialWorldBook: call<[officialId: string], SwitchedOff>(
    "world-book:install-official",
    packOfficialId,
  ),
};
