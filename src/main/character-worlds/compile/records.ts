import type { LooseRecord } from "../../../shared/values/index.ts";
import type { ExpressionProfile, RoleActivationContract } from "../../engine-text/index.ts";
import type { TurnBinding } from "../../store/index.ts";
import type { InsertionPlanEntry, ScanCorpus, WorldBookActivationInput } from "../activation/index.ts";
import type { PersonaRevision, WorldBookRevision } from "../library/index.ts";
import type { MacroContext } from "../macros/index.ts";
import type { WorldBookCheckpoint } from "../world-books/index.ts";

/** A character revision as far as a turn reads it. Its fields are a stranger's, and are read one by one. */
export interface CardRevision {
  readonly id: string;
  readonly canonical: LooseRecord;
  /** Of which a turn tells nothing by itself. */
  readonly hasWorldBook?: boolean;
}

type BookRevision = Pick<WorldBookRevision, "id" | "canonical" | "revisionHash">;

export interface WorldBookInput
  extends Pick<WorldBookActivationInput, "checkpoint" | "seedIdentity" | "budget"> {
  /** With several books, the first of them. */
  readonly revision: BookRevision;
  /** The books that the conversation binds itself. They are merged into one book of constant entries. */
  readonly books?: readonly { scope: string; mergeStrategy: string; revision: BookRevision }[];
  readonly mergeStrategy?: string;
  readonly corpus: ScanCorpus;
  readonly greetingIndex?: number | null;
}

export interface SceneInput {
  readonly promptMode: string;
  readonly participants: readonly CardRevision[];
  /** Left out of the participants' list, since the rest of the context is about it. */
  readonly activeSpeakerRevisionId: string | null;
}

export interface ModelDescription {
  readonly providerID?: string;
  readonly modelID?: string;
  readonly contextWindowTokens?: number | null;
  readonly maxOutputTokens?: number | null;
}

export interface CompilerInput {
  readonly snapshot: TurnBinding | null;
  readonly revision?: CardRevision | null;
  /** The card as the library has it, when the conversation goes on with an earlier version. */
  readonly newerRevision?: CardRevision | null;
  /** All that the engine gets as the user's message; the context must fit beside it. */
  readonly userText?: string;
  readonly taskContract?: LooseRecord | null;
  readonly model?: ModelDescription | null;
  readonly modelBudget?: { readonly usableInputTokens?: number; readonly remainingInputTokens?: number };
  readonly macroContext?: MacroContext;
  readonly worldBook?: WorldBookInput | null;
  readonly persona?: { readonly revision: Pick<PersonaRevision, "id" | "canonical"> } | null;
  readonly sceneMemory?: { readonly text: string } | null;
  readonly scene?: SceneInput | null;
  readonly onDiagnostic?: (code: FatalDiagnostic | PartialDiagnostic) => void;
}

/** The turn runs without the character. */
export type FatalDiagnostic =
  | "snapshot_not_ready"
  | "revision_missing"
  | "budget_zero"
  | "identity_missing"
  | "identity_over_budget"
  | "all_facets_omitted"
  | "envelope_over_budget"
  | "activation_invalid"
  | "compiler_exception";

/** The character is compiled without its lore, or without the persona. */
export type PartialDiagnostic =
  "world_book_revision_invalid" | "world_book_resolver_failed" | "persona_revision_missing";

/** Codes, labels and counts; never a text of a card. */
export type ContextWarning =
  | { code: "CHARACTER_CONTEXT_DIRECTIVE_REDACTED"; field: string; count: number }
  | { code: "CHARACTER_MACRO_WARNINGS"; count: number; codes: string[] }
  | {
      code: "WORLD_BOOK_REVISION_INVALID" | "WORLD_BOOK_RESOLVER_FAILED" | "PERSONA_REVISION_MISSING";
      reason: string;
    };

export interface OmittedRow {
  readonly source: "character_field" | "persona_field" | "world_entry";
  readonly id: string;
  readonly reason: string;
}

export type BlockFields = Readonly<Record<string, string | number | boolean | readonly string[]>>;
export type Part = readonly [field: string, text: string];

/** A block that ships if the budget has room for it. */
export interface PackingCandidate {
  readonly type: string;
  readonly compatibility:
    | "tovix_native"
    | "narrative"
    | "imported_lower_authority"
    | "lossless_data"
    | "safe_behavior";
  /** What may be cut. A world entry is never cut. */
  readonly parts: readonly Part[];
  /** They go with every version of the block. */
  readonly extraFields?: BlockFields;
  readonly omittedSource?: OmittedRow["source"];
  /** When the block's source is not the character's revision. */
  readonly revisionId?: string;
  readonly worldUnit?: WorldUnit;
}

export interface ContextBlock extends Pick<PackingCandidate, "type" | "compatibility"> {
  readonly sourceRevision: string;
  readonly contentHash: string;
  readonly tokens: number;
  readonly fields: BlockFields;
}

export interface PackedBlock {
  readonly block: ContextBlock;
  readonly worldUnit?: WorldUnit | undefined;
}

/** An activated entry of a world book. */
export interface WorldUnit {
  readonly entry: InsertionPlanEntry;
  readonly planIndex: number;
  /** Redacted, with its macros not yet expanded. */
  readonly content: string;
  readonly revisionId: string;
}

export interface ActivatedWorldEntry
  extends Pick<InsertionPlanEntry, "entryId" | "recursionLevel" | "contentHash"> {
  readonly worldBookRevisionId: string;
  readonly reason: string;
}

/** An entry whose place the envelope cannot represent, and that stands at its end instead. */
export interface SafeBehavior extends Pick<InsertionPlanEntry, "entryId" | "position"> {
  readonly mappedTo: "envelope_tail";
  readonly behavior: "safe_behavior";
}

export type CompiledCharacterContext = {
  readonly schemaVersion: 1;
  readonly status: "compiled";
  readonly text: string;
  readonly fingerprint: string;
  /** Only with a character. A prompt takes no context without it. */
  readonly activationContract?: RoleActivationContract;
  readonly tokenEstimate: number;
  readonly omitted: readonly OmittedRow[];
  readonly warnings: readonly ContextWarning[];
  readonly activatedFields: readonly string[];
  readonly activatedWorldEntries: readonly ActivatedWorldEntry[];
  readonly safeBehaviors: readonly SafeBehavior[];
  readonly expressionProfile: ExpressionProfile;
  readonly persona: { readonly revisionId: string; readonly fingerprint: string } | null;
  readonly worldBook: {
    readonly revisionId: string;
    readonly revisionHash: string;
    readonly nextCheckpoint: WorldBookCheckpoint;
    readonly activationFingerprint: string;
  } | null;
};

export interface NativeContext {
  readonly status: "native";
  readonly text: "";
  readonly fingerprint: null;
  readonly warnings: readonly [];
}
