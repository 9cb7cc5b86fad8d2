/*
 * The one shape in which a world book is stored and read. Every level may also hold keys of the source book that are
 * not named here: they are kept as they came and nothing reads them.
 */

/** In the order in which they stand in a prompt. */
export const POSITION_ORDER = [
  "before_character",
  "after_character",
  "before_examples",
  "after_examples",
  "author_note_top",
  "author_note_bottom",
  "at_depth",
  "outlet",
] as const;
export type InsertionPosition = (typeof POSITION_ORDER)[number];

export const ROLE_VALUES = ["system", "user", "assistant"] as const;
/** What the book's author asks for. It gives the text no authority: it stays card data in every role. */
export type InsertionRole = (typeof ROLE_VALUES)[number];

export const SELECTIVE_LOGICS = ["and_any", "and_all", "not_any", "not_all"] as const;
export type SelectiveLogic = (typeof SELECTIVE_LOGICS)[number];

export interface WorldBookCanonical {
  readonly schemaVersion: number;
  readonly name: string;
  readonly entries: readonly WorldBookEntry[];
  readonly scanPolicy: ScanPolicy;
}

export interface ScanPolicy {
  readonly scanDepthMessages: number;
  readonly includeParticipantNames: boolean;
  /** 0 means no budget of the book's own. */
  readonly tokenBudget: number;
  readonly recursive: boolean;
  readonly maxRecursionSteps: number;
  /** Above 0, older messages are swept in place of recursion. */
  readonly minActivations: number;
  readonly maxDepthMessages: number;
}

export interface WorldBookEntry {
  readonly id: string;
  readonly title?: string;
  readonly enabled: boolean;
  /** Without the decorator lines that took effect. */
  readonly content: string;
  readonly activation: EntryActivation;
  readonly insertion: EntryInsertion;
  readonly recursion: EntryRecursion;
  readonly decorators: CompiledDecorators;
  /** The lines that stayed text, after whatever the entry brought under this name, which is not checked. */
  readonly preservedDecorators: readonly unknown[];
  readonly preservedExtensions: Readonly<Record<string, unknown>>;
}

export interface EntryActivation {
  readonly constant: boolean;
  readonly primaryKeys: readonly string[];
  readonly secondaryKeys: readonly string[];
  readonly selective: boolean;
  readonly selectiveLogic: SelectiveLogic;
  readonly useRegex: boolean;
  readonly vectorized: boolean;
  readonly caseSensitive: boolean;
  readonly matchWholeWords: boolean;
  /** 0 to 100, with fractions. */
  readonly probability: number;
  readonly inclusionGroups: readonly string[];
  readonly groupWeight: number;
  readonly prioritizeInclusion: boolean;
  readonly useGroupScoring: boolean;
  readonly characterFilter: CharacterFilter;
  readonly generationTriggers: readonly string[];
  readonly matchSources: readonly string[];
  readonly delayMessages: number;
  readonly stickyMessages: number;
  readonly cooldownMessages: number;
  readonly forceState: "none" | "activate" | "suppress";
  readonly activateOnlyAfter: number;
  readonly greetingIndex: number | null;
  /** 0 means that the book's depth holds. */
  readonly scanDepthMessages: number;
  readonly statefulMatch: "none" | "keep" | "suppress";
}

export interface CharacterFilter {
  readonly mode: "include" | "exclude";
  readonly characterNames: readonly string[];
  readonly characterTags: readonly string[];
}

export interface EntryInsertion {
  readonly position: InsertionPosition;
  readonly depth: number;
  readonly role: InsertionRole;
  readonly outletName: string;
  readonly order: number;
  readonly priority: number | null;
  readonly reverseDepth: boolean;
}

export interface EntryRecursion {
  readonly preventFurtherRecursion: boolean;
  readonly excludeFromRecursion: boolean;
  /** The entry matches at `recursionLevel` and at no other level. */
  readonly delayUntilRecursion: boolean;
  readonly recursionLevel: number;
}

/** `kind` and `reason` are texts here, because a record that an entry brings along may hold any. */
export interface DecoratorDirective {
  readonly name: string;
  readonly kind: string;
  readonly value: string | number | null;
  readonly raw: string;
  readonly applied: boolean;
  readonly reason: string | null;
}

export interface InertDecoratorLine {
  readonly line: string;
  readonly reason: string;
}

export type OverriddenFields = Readonly<Record<string, string | number | boolean>>;

export interface DecoratorOverrides {
  readonly activation: OverriddenFields;
  readonly insertion: OverriddenFields;
}

export interface CompiledDecorators {
  readonly directives: readonly DecoratorDirective[];
  readonly inert: readonly InertDecoratorLine[];
  readonly applied: DecoratorOverrides;
}

/**
 * The timed effects of one conversation and book revision, carried from one completed turn to the next. Positions are
 * sequence numbers of messages. Each list is sorted by entry id and names an entry once.
 */
export interface WorldBookCheckpoint {
  /** Activates without a key up to and including `untilSeq`. */
  readonly sticky: readonly { readonly entryId: string; readonly untilSeq: number }[];
  /** Cannot activate up to and including `untilSeq`. */
  readonly cooldown: readonly { readonly entryId: string; readonly untilSeq: number }[];
  /** Matched at `matchedSeq` and waits for its delay. */
  readonly delay: readonly { readonly entryId: string; readonly matchedSeq: number }[];
  /** Has activated before, and its `statefulMatch` makes that matter. */
  readonly matched: readonly { readonly entryId: string }[];
}
