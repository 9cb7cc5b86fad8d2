/*
 * Turns an unknown value into the canonical book. The whole input is first checked as bounded
 * plain data, then each level is read by its own function, which builds the known fields with
 * defaults and clamps and lastly adds the unknown keys of its source. Wrong kinds of value mostly
 * fall back to a default, while a broken structure, a repeated id or an exceeded size throws.
 * Decorators are resolved per entry before activation and insertion are read, because their
 * overrides go through the same readers.
 */
import { fieldsOf, isPlainRecord, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  MAX_WORLD_BOOK_CONTENT_CHARS,
  MAX_WORLD_BOOK_DEPTH,
  MAX_WORLD_BOOK_ENTRIES,
  MAX_WORLD_BOOK_ENTRY_ID_CHARS,
  MAX_WORLD_BOOK_FILTER_ITEMS,
  MAX_WORLD_BOOK_GENERATION_TRIGGERS,
  MAX_WORLD_BOOK_GROUP_WEIGHT,
  MAX_WORLD_BOOK_INCLUSION_GROUPS,
  MAX_WORLD_BOOK_KEYS_PER_ENTRY,
  MAX_WORLD_BOOK_MATCH_SOURCES,
  MAX_WORLD_BOOK_MESSAGE_COUNT,
  MAX_WORLD_BOOK_NAME_CHARS,
  MAX_WORLD_BOOK_ORDER,
  MAX_WORLD_BOOK_RECURSION_STEPS,
  MAX_WORLD_BOOK_TOKEN_BUDGET,
  WORLD_BOOK_SCHEMA_VERSION,
} from "../limits/index.ts";
import { requiredString } from "../plain-data/index.ts";
import { resolveEntryDecorators } from "./entry-decorators.ts";
import { assertAtMost, invalidData } from "./errors.ts";
import {
  boundedText,
  readBoolean,
  readChoice,
  readMergedTexts,
  readNumber,
  readTexts,
  readWholeNumber,
  withExtraKeys,
} from "./fields.ts";
import { assertWorldBookData } from "./guard.ts";
import {
  type CharacterFilter,
  type EntryActivation,
  type EntryInsertion,
  type EntryRecursion,
  POSITION_ORDER,
  ROLE_VALUES,
  type ScanPolicy,
  SELECTIVE_LOGICS,
  type WorldBookCanonical,
  type WorldBookEntry,
} from "./records.ts";

/**
 * Holds when a book gives no readable number. An explicit 0 stays 0, and a negative depth is
 * clamped to 0.
 */
export const DEFAULT_SCAN_DEPTH_MESSAGES = 8;

/** Any incoming book in the stored shape. Normalizing the result again changes nothing, so its hashes are stable. */
export function normalizeWorldBookCanonical(input: unknown): WorldBookCanonical {
  // Must come before any field is read: it refuses getters, proxies and cycles, so the readers
  // below meet only plain values.
  assertWorldBookData(input);
  if (!isPlainRecord(input))
    throw invalidData("World book canonical data must be a plain object", { path: "" });
  // With `||` an empty name also gives way to `displayName`; `??` would keep the empty text.
  const name = requiredString(input.name || input.displayName, "world book name");
  const book: WorldBookCanonical = {
    schemaVersion: WORLD_BOOK_SCHEMA_VERSION,
    name: boundedText(name, "nameChars", MAX_WORLD_BOOK_NAME_CHARS),
    entries: readEntries(input.entries ?? []),
    scanPolicy: readScanPolicy(fieldsOf(input.scanPolicy)),
  };
  // `displayName` counts as consumed even when `name` won, so it never returns as an extra key.
  return withExtraKeys(book, input, ["displayName"]);
}

function readEntries(list: unknown): WorldBookEntry[] {
  if (!Array.isArray(list)) throw invalidData("World book entries must be an array", { path: "/entries" });
  // Checked before the entries are read, so an oversized list costs no work per entry.
  assertAtMost("entries", MAX_WORLD_BOOK_ENTRIES, list.length);
  const entries = list.map(readEntry);
  const ids = new Set<string>();
  // Runs over the finished ids, because a generated one can equal an explicit one: in a list of `{
  // id: "entry-1" }` and `{}`, the second entry becomes "entry-1" too and the book is refused.
  for (const { id } of entries) {
    if (ids.has(id)) throw invalidData("World book entry ids must be unique", { entryId: id });
    ids.add(id);
  }
  return entries;
}

function readEntry(source: unknown, index: number): WorldBookEntry {
  if (!isPlainRecord(source)) {
    throw invalidData("World book entries must be plain objects", { path: `/entries/${index}` });
  }
  // The size is that of the raw text, before applied decorator lines are taken out.
  const rawContent = boundedText(textOf(source.content), "entryContentChars", MAX_WORLD_BOOK_CONTENT_CHARS);
  // An entry without a text id is named by its place from 0. Once stored, that id is explicit and
  // no longer follows the place.
  const id = boundedText(
    textOf(source.id) || `entry-${index}`,
    "entryIdChars",
    MAX_WORLD_BOOK_ENTRY_ID_CHARS,
  );
  const title = boundedText(textOf(source.title).trim(), "entryTitleChars");
  // An entry that already carries a decorator record is not compiled again. This keeps a second
  // normalizing from changing the content or the preserved lines.
  const { content, record, preservedDecorators } = resolveEntryDecorators(source, rawContent);
  const entry: WorldBookEntry = {
    id,
    ...(title ? { title } : {}),
    enabled: readBoolean(source.enabled, true),
    content,
    activation: readActivation({ ...fieldsOf(source.activation), ...record.applied.activation }),
    insertion: readInsertion({ ...fieldsOf(source.insertion), ...record.applied.insertion }),
    recursion: readRecursion(fieldsOf(source.recursion)),
    decorators: record,
    preservedDecorators,
    preservedExtensions: fieldsOf(source.preservedExtensions),
  };
  // A blank title is left out of the fields, so without "title" here the raw blank text would come
  // back as an extra key.
  return withExtraKeys(entry, source, ["title"]);
}

/**
 * Gives null for an unreadable count, so that each caller picks its own default; `greetingIndex`
 * keeps the null.
 */
const readMessageCount = (value: unknown) => readWholeNumber(value, MAX_WORLD_BOOK_MESSAGE_COUNT);

function readActivation(source: LooseRecord): EntryActivation {
  // The defaults use `??`, since 0 is a real value: a probability of 0 must not become 100. An
  // unknown choice gives the first one listed, hence "and_any" and "none".
  const activation: EntryActivation = {
    constant: readBoolean(source.constant),
    primaryKeys: readTexts(source.primaryKeys, "activationKeys", MAX_WORLD_BOOK_KEYS_PER_ENTRY),
    secondaryKeys: readTexts(source.secondaryKeys, "activationKeys", MAX_WORLD_BOOK_KEYS_PER_ENTRY),
    selective: readBoolean(source.selective),
    selectiveLogic: readChoice(source.selectiveLogic, SELECTIVE_LOGICS),
    useRegex: readBoolean(source.useRegex),
    vectorized: readBoolean(source.vectorized),
    caseSensitive: readBoolean(source.caseSensitive),
    matchWholeWords: readBoolean(source.matchWholeWords),
    probability: readNumber(source.probability, 100) ?? 100,
    inclusionGroups: readTexts(source.inclusionGroups, "inclusionGroups", MAX_WORLD_BOOK_INCLUSION_GROUPS),
    groupWeight: readWholeNumber(source.groupWeight, MAX_WORLD_BOOK_GROUP_WEIGHT) ?? 100,
    prioritizeInclusion: readBoolean(source.prioritizeInclusion),
    useGroupScoring: readBoolean(source.useGroupScoring),
    characterFilter: readCharacterFilter(fieldsOf(source.characterFilter)),
    generationTriggers: readTexts(
      source.generationTriggers,
      "generationTriggers",
      MAX_WORLD_BOOK_GENERATION_TRIGGERS,
    ),
    matchSources: readTexts(source.matchSources, "matchSources", MAX_WORLD_BOOK_MATCH_SOURCES),
    delayMessages: readMessageCount(source.delayMessages) ?? 0,
    stickyMessages: readMessageCount(source.stickyMessages) ?? 0,
    cooldownMessages: readMessageCount(source.cooldownMessages) ?? 0,
    forceState: readChoice(source.forceState, ["none", "activate", "suppress"]),
    activateOnlyAfter: readMessageCount(source.activateOnlyAfter) ?? 0,
    greetingIndex: readMessageCount(source.greetingIndex),
    scanDepthMessages: readMessageCount(source.scanDepthMessages) ?? 0,
    statefulMatch: readChoice(source.statefulMatch, ["none", "keep", "suppress"]),
  };
  return withExtraKeys(activation, source);
}

function readCharacterFilter(source: LooseRecord): CharacterFilter {
  // The limit applies to the merged list without duplicates, so a name found under both keys
  // counts once.
  const merged = (...lists: unknown[]) =>
    readMergedTexts(lists, "characterFilterItems", MAX_WORLD_BOOK_FILTER_ITEMS);
  const filter: CharacterFilter = {
    mode: readChoice(source.mode, ["include", "exclude"]),
    characterNames: merged(source.characterNames, source.names),
    characterTags: merged(source.characterTags, source.tags),
  };
  // The short keys are already merged into the long ones, and keeping them would store the same
  // names twice.
  return withExtraKeys(filter, source, ["names", "tags"]);
}

function readInsertion(source: LooseRecord): EntryInsertion {
  // `priority` stays null when missing, which tells it apart from a priority of 0, while `order`
  // falls back to 100.
  const insertion: EntryInsertion = {
    position: readChoice(source.position, POSITION_ORDER),
    depth: readWholeNumber(source.depth, MAX_WORLD_BOOK_DEPTH) ?? 4,
    role: readChoice(source.role, ROLE_VALUES),
    outletName: boundedText(textOf(source.outletName), "outletNameChars"),
    order: readWholeNumber(source.order, MAX_WORLD_BOOK_ORDER) ?? 100,
    priority: readWholeNumber(source.priority, MAX_WORLD_BOOK_ORDER),
    reverseDepth: readBoolean(source.reverseDepth),
  };
  return withExtraKeys(insertion, source);
}

function readRecursion(source: LooseRecord): EntryRecursion {
  // The level is rounded down and clamped even when `delayUntilRecursion` is false.
  const recursion: EntryRecursion = {
    preventFurtherRecursion: readBoolean(source.preventFurtherRecursion),
    excludeFromRecursion: readBoolean(source.excludeFromRecursion),
    delayUntilRecursion: readBoolean(source.delayUntilRecursion),
    recursionLevel: readWholeNumber(source.recursionLevel, MAX_WORLD_BOOK_RECURSION_STEPS) ?? 0,
  };
  return withExtraKeys(recursion, source);
}

function readScanPolicy(source: LooseRecord): ScanPolicy {
  // The two booleans default to true here, so only an explicit false turns them off.
  // `minActivations` is capped by the number of entries a book may have.
  const policy: ScanPolicy = {
    scanDepthMessages: readMessageCount(source.scanDepthMessages) ?? DEFAULT_SCAN_DEPTH_MESSAGES,
    includeParticipantNames: readBoolean(source.includeParticipantNames, true),
    tokenBudget: readWholeNumber(source.tokenBudget, MAX_WORLD_BOOK_TOKEN_BUDGET) ?? 0,
    recursive: readBoolean(source.recursive, true),
    maxRecursionSteps: readWholeNumber(source.maxRecursionSteps, MAX_WORLD_BOOK_RECURSION_STEPS) ?? 4,
    minActivations: readWholeNumber(source.minActivations, MAX_WORLD_BOOK_ENTRIES) ?? 0,
    maxDepthMessages: readMessageCount(source.maxDepthMessages) ?? 0,
  };
  return withExtraKeys(policy, source);
}
