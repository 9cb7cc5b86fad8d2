import { isJsonArray, type JsonValue } from "../../plain-data/index.ts";
import {
  type EntryActivation,
  type EntryInsertion,
  type EntryRecursion,
  type InsertionPosition,
  POSITION_STRINGS,
  ROLE_VALUES,
  type ScanPolicy,
  SELECTIVE_LOGICS,
  type SelectiveLogic,
} from "../../world-books/index.ts";

/** Answers `undefined` for a value that cannot be used; the field then keeps the model's default. */
export type Converter<Value extends JsonValue = JsonValue> = (
  value: JsonValue | undefined,
) => Value | undefined;

/** The numbers by which lorebooks name these, from 0. Neither is in the order of our own lists. */
const SELECTIVE_LOGIC_NUMBERS: readonly SelectiveLogic[] = ["and_any", "not_all", "not_any", "and_all"];
const POSITION_NUMBERS: readonly InsertionPosition[] = [
  "before_character",
  "after_character",
  "author_note_top",
  "author_note_bottom",
  "at_depth",
  "before_examples",
  "after_examples",
  "outlet",
];

export const bool: Converter<boolean> = (value) => (typeof value === "boolean" ? value : undefined);
/** The JSON reader hands on safe integers alone; any other number arrives as null. */
export const int: Converter<number> = (value) => (typeof value === "number" ? value : undefined);
export const anyString: Converter<string> = (value) => (typeof value === "string" ? value : undefined);
const string: Converter<string> = (value) => anyString(value) || undefined;
const stringArray: Converter<string[]> = (value) =>
  isJsonArray(value) ? value.filter((item) => typeof item === "string") : undefined;
const groupList: Converter = (value) =>
  typeof value === "string" ? [value].filter(Boolean) : stringArray(value);
/** Editors write 0 for the usual role. */
const role: Converter = (value) =>
  value === 0 ? ROLE_VALUES[0] : ROLE_VALUES.find((name) => name === value);
const selectiveLogic: Converter = (value) =>
  typeof value === "number"
    ? SELECTIVE_LOGIC_NUMBERS[value]
    : SELECTIVE_LOGICS.find((name) => name === value);
const position: Converter = (value) =>
  typeof value === "number" ? POSITION_NUMBERS[value] : POSITION_STRINGS.get(anyString(value) ?? "");
/** The recursion level that an entry waits for: true means the first. 0 means that it does not wait. */
const awaitedLevel: Converter = (value) =>
  typeof value === "boolean" || typeof value === "number" ? Math.max(0, Number(value)) : undefined;
export const entryId: Converter<string> = (value) =>
  typeof value === "number" ? String(value) : string(value);
/** The model refuses a name of white space alone, which would cost the whole card. */
export const bookName: Converter<string> = (value) =>
  anyString(value)?.trim() ? anyString(value) : undefined;

export const BOOK_FIELDS: readonly (readonly [key: string, target: keyof ScanPolicy, convert: Converter])[] =
  [
    ["scan_depth", "scanDepthMessages", int],
    ["token_budget", "tokenBudget", int],
    ["recursive_scanning", "recursive", bool],
  ];

/** A key of the entry itself, or of its `extensions`, where V3 cards keep most settings. */
export interface FieldSource {
  readonly scope: "entry" | "extensions";
  readonly key: string;
}

const own = (...keys: string[]): FieldSource[] => keys.map((key) => ({ scope: "entry", key }));
const extended = (...keys: string[]): FieldSource[] => keys.map((key) => ({ scope: "extensions", key }));
const either = (...keys: string[]): FieldSource[] => [...own(...keys), ...extended(...keys)];

/** The sources are tried in their order, and the first usable one wins. */
type Rows<Section> = readonly (readonly [
  target: keyof Section,
  convert: Converter,
  ...sources: FieldSource[][],
])[];

export const ENTRY_FIELDS: {
  readonly activation: Rows<EntryActivation>;
  readonly insertion: Rows<EntryInsertion>;
  readonly recursion: Rows<EntryRecursion>;
} = {
  activation: [
    ["constant", bool, either("constant")],
    ["primaryKeys", stringArray, own("keys", "key")],
    ["secondaryKeys", stringArray, own("secondary_keys", "keysecondary")],
    ["selective", bool, either("selective")],
    ["selectiveLogic", selectiveLogic, either("selectiveLogic")],
    ["useRegex", bool, either("use_regex", "useRegex")],
    ["vectorized", bool, either("vectorized")],
    ["caseSensitive", bool, either("case_sensitive", "caseSensitive")],
    [
      "matchWholeWords",
      bool,
      own("match_whole_words"),
      either("matchWholeWords"),
      extended("match_whole_words"),
    ],
    ["probability", int, either("probability")],
    ["inclusionGroups", groupList, either("group")],
    ["groupWeight", int, either("groupWeight"), extended("group_weight")],
    ["prioritizeInclusion", bool, own("group_override"), either("groupOverride"), extended("group_override")],
    ["useGroupScoring", bool, either("useGroupScoring"), extended("use_group_scoring")],
    ["generationTriggers", stringArray, either("triggers")],
    ["delayMessages", int, either("delay")],
    ["stickyMessages", int, either("sticky")],
    ["cooldownMessages", int, either("cooldown")],
  ],
  insertion: [
    // The entry's own `position` can only say before or after the character; the exact place is in `extensions`.
    ["position", position, extended("position"), own("position")],
    ["depth", int, either("depth")],
    ["role", role, either("role")],
    ["outletName", string, own("outlet_name"), either("outletName"), extended("outlet_name")],
    ["order", int, own("insertion_order", "order")],
    ["priority", int, either("priority")],
  ],
  recursion: [
    [
      "preventFurtherRecursion",
      bool,
      own("prevent_recursion"),
      either("preventRecursion"),
      extended("prevent_recursion"),
    ],
    ["excludeFromRecursion", bool, either("exclude_recursion", "excludeRecursion")],
    [
      "recursionLevel",
      awaitedLevel,
      own("delay_until_recursion"),
      either("delayUntilRecursion"),
      extended("delay_until_recursion"),
    ],
  ],
};

export const STRUCTURAL_ENTRY_KEYS: readonly string[] = ["id", "content", "enabled", "disable", "extensions"];

/** Keys that the import builds itself. A card's key of the same name would forge them, so it is not passed on. */
export const RESERVED_ENTRY_KEYS: ReadonlySet<string> = new Set([
  "id",
  "enabled",
  "content",
  "activation",
  "insertion",
  "recursion",
  "decorators",
  "preservedDecorators",
  "preservedExtensions",
]);
export const RESERVED_BOOK_KEYS: ReadonlySet<string> = new Set([
  "schemaVersion",
  "name",
  "displayName",
  "entries",
  "scanPolicy",
]);
