import type { LooseRecord } from "../../values/index.ts";
import { call, callPacked } from "../member.ts";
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

/** A character that ships with the application, in the language that `locale` names. */
export interface OfficialCharacterSummary {
  id: string;
  version: number;
  /** English where the character is not written in the language of the page. */
  locale: "zh-CN" | "en" | "ar";
  displayName: string;
  tagline: string;
  category: string;
  categoryId: string;
  editorialOrder: number;
  featured: boolean;
  visualKey: string;
  tags: string[];
  /** Names, tags and other words by which people look for the character, in all languages. */
  searchWords: string[];
  /** What it does, in all languages: searched where no character has the words. */
  searchText: string;
  official: true;
}

/** With what the library holds of it. An archived or edited copy does not count. */
export interface OfficialCharacter extends OfficialCharacterSummary {
  installedCharacterId: string | null;
  currentRevisionId: string | null;
  /** 0 when it is not installed. */
  installedVersion: number;
  /** Empty when it is not installed. */
  installedLocale: string;
  /** The installed copy is older, or in another language. */
  updateAvailable: boolean;
  /** The code of what is missing here for its answers. */
  unavailable?: "LEGAL_KB_NEEDS_SERVICE";
}

export interface OfficialCharacterDetail extends OfficialCharacterSummary {
  summary: string;
  suitableFor: string[];
  requiredInputs: string[];
  workflow: string[];
  deliverables: string[];
  qualityChecks: string[];
  boundaries: string[];
}

export interface OfficialInstallation {
  characterId: string;
  revisionId: string;
  displayName: string;
  official: true;
  version: number;
}

interface CharacterReference {
  entityId: string;
  revisionId: string;
}

/** A card that was read but not taken over yet; the token stands for it until then. */
export interface CharacterImportPreview {
  kind: "characterCard";
  previewToken: string;
  expiresAt: number;
  format: "v1_json" | "v2_json" | "v3_json";
  container: "json" | "png" | "apng";
  /** Without its very long fields. */
  canonical: LooseRecord;
  compatibility: LooseRecord;
  characterBook: { name: string; entryCount: number; supportedFields: number; inertFields: number } | null;
  /** The character would have only its beginning in mind, and look up the rest. */
  isLong: boolean;
  /** What the library has from the very same file, with the same content, and under the same name. */
  duplicates: Record<"exact" | "canonical" | "namesake", CharacterReference | null>;
}

export interface CharacterImport {
  entity: CharacterEntity;
  /** The character's current one, without its content. */
  revision: LooseRecord;
  duplicate: {
    kind: "none" | "exact" | "canonical" | "namesake";
    reused: boolean;
    resolution: "created" | "reuse_existing" | "create_copy" | "update_existing";
  };
  compatibility: LooseRecord;
  /** Of a new character. */
  characterBook?: (CharacterReference & { reused: boolean }) | null;
  /** Of one that the library had from the same file. */
  matchedSourceRevisionId?: string;
}

export interface CharacterExport {
  /** The imported file byte for byte, or a V3 card that was built from the revision. */
  mode: "original" | "canonical_v3";
  fileName: string;
  bytes: number;
  maintenanceWarnings: readonly string[];
  omittedExecutable: readonly string[];
  lossReport: {
    lossy: boolean;
    /** JSON Pointers into the imported card. */
    unpreserved: readonly string[];
    entries: readonly { kind: string; lossy: boolean; path?: string }[];
  };
}

/** The page offers such a file as an attachment instead. */
type NotACard = Refusal<"NOT_A_CHARACTER_CARD"> & { fallback: "ordinary_attachment" };

/** Personas and world books cross the connection as summaries, never with their content. */
export interface ContextSummary {
  id: string;
  name: string;
  [field: string]: unknown;
}

/** Official personas and world books are switched off. */
type SwitchedOff = Refusal<"FEATURE_DISABLED" | "UNTRUSTED_SENDER" | "INVALID_INPUT">;

const packOfficialId = (officialId: string) => [{ officialId }] as const;
const packRevisionId = (revisionId: string) => [{ revisionId }] as const;

export const characterLibraryMembers = {
  listCharacters: call<IpcResult<{ characters: CharacterEntity[] }>>("character:list"),
  getCharacter: callPacked<[characterId: string], IpcResult<{ character: CharacterEntity }>>(
    "character:get",
  ).as((characterId) => [{ characterId }]),
  /** Without a path the user is asked for the card. */
  previewCharacterImport: callPacked<
    [options?: { sourcePath?: string } | null],
    IpcResult<CharacterImportPreview> | NotACard | Canceled
  >("character:import-preview").as((options) =>
    options?.sourcePath ? [{ sourcePath: options.sourcePath }] : [],
  ),
  commitCharacterImport: callPacked<
    [request: { previewToken: string; duplicateResolution?: "create_copy" | "update_existing" }],
    IpcResult<CharacterImport>
  >("character:import-commit").as(only("previewToken", "duplicateResolution")),
  exportCharacter: callPacked<[revisionId: string], IpcResult<CharacterExport> | Canceled>(
    "character:export",
  ).as(packRevisionId),
  listOfficialCharacters: call<IpcResult<{ characters: OfficialCharacter[] }>>("character:list-official"),
  getOfficialCharacter: callPacked<[officialId: string], IpcResult<{ character: OfficialCharacterDetail }>>(
    "character:get-official",
  ).as(packOfficialId),
  /** Also brings an installed one up to date. */
  installOfficialCharacter: callPacked<[officialId: string], IpcResult<OfficialInstallation>>(
    "character:install-official",
  ).as(packOfficialId),
  getGreetings: callPacked<[revisionId: string], IpcResult<{ greetings: string[] }>>(
    "character:greetings",
  ).as(packRevisionId),

  listPersonas: call<IpcResult<{ personas: ContextSummary[] }>>("persona:list"),
  getPersona: callPacked<[personaId: string], IpcResult<{ persona: ContextSummary }>>("persona:get").as(
    (personaId) => [{ personaId }],
  ),
  listOfficialPersonas: call<SwitchedOff>("persona:list-official"),
  getOfficialPersona: callPacked<[officialId: string], SwitchedOff>("persona:get-official").as(
    packOfficialId,
  ),
  installOfficialPersona: callPacked<[officialId: string], SwitchedOff>("persona:install-official").as(
    packOfficialId,
  ),

  listWorldBooks: call<IpcResult<{ worldBooks: ContextSummary[] }>>("world-book:list"),
  getWorldBook: callPacked<[worldBookId: string], IpcResult<{ worldBook: ContextSummary }>>(
    "world-book:get",
  ).as((worldBookId) => [{ worldBookId }]),
  getWorldBookRevision: callPacked<[revisionId: string], IpcResult<{ revision: LooseRecord }>>(
    "world-book:get-revision",
  ).as(packRevisionId),
  listOfficialWorldBooks: call<SwitchedOff>("world-book:list-official"),
  getOfficialWorldBook: callPacked<[officialId: string], SwitchedOff>("world-book:get-official").as(
    packOfficialId,
  ),
  installOfficialWorldBook: callPacked<[officialId: string], SwitchedOff>("world-book:install-official").as(
    packOfficialId,
  ),
};
