import { MIB } from "./units.ts";

export const WORLD_BOOK_SCHEMA_VERSION = 1;
/** Goes up when any limit of a stored book is loosened. */
export const MAX_WORLD_BOOK_LIMITS_VERSION = 1;

export const MAX_WORLD_BOOK_CANONICAL_BYTES = 8 * MIB;
export const MAX_WORLD_BOOK_SOURCE_BYTES = 32 * MIB;
export const MAX_WORLD_BOOK_NAME_CHARS = 1024;
export const MAX_WORLD_BOOK_ENTRIES = 10_000;
export const MAX_WORLD_BOOK_ENTRY_ID_CHARS = 1024;
export const MAX_WORLD_BOOK_CONTENT_CHARS = MIB;
/** A title, an outlet name, and each item of an entry's lists. */
export const MAX_WORLD_BOOK_SHORT_STRING_CHARS = 1024;
export const MAX_WORLD_BOOK_KEYS_PER_ENTRY = 1024;
export const MAX_WORLD_BOOK_INCLUSION_GROUPS = 1024;
export const MAX_WORLD_BOOK_FILTER_ITEMS = 1024;
export const MAX_WORLD_BOOK_GENERATION_TRIGGERS = 64;
export const MAX_WORLD_BOOK_MATCH_SOURCES = 16;
/** Every count of messages: timed effects, scan depths, the greeting index. */
export const MAX_WORLD_BOOK_MESSAGE_COUNT = 100_000;
export const MAX_WORLD_BOOK_RECURSION_STEPS = 1000;
export const MAX_WORLD_BOOK_DEPTH = 10_000;
export const MAX_WORLD_BOOK_TOKEN_BUDGET = 1_000_000;
export const MAX_WORLD_BOOK_ORDER = 1_000_000;
export const MAX_WORLD_BOOK_GROUP_WEIGHT = 1_000_000;

export const MAX_WORLD_BOOK_PRESERVED_DECORATORS = 1024;
export const MAX_WORLD_BOOK_DECORATOR_LINES = 64;
/** The V3 card format asks for at least 5. */
export const MAX_WORLD_BOOK_DECORATOR_CHAIN_DEPTH = 8;
/** This and the next count UTF-16 code units. */
export const MAX_WORLD_BOOK_DECORATOR_VALUE_CHARS = 256;
export const MAX_WORLD_BOOK_DECORATOR_NAME_CHARS = 64;

export const MAX_WORLD_BOOK_DATA_DEPTH = 32;
export const MAX_WORLD_BOOK_DATA_NODES = 100_000;
export const MAX_WORLD_BOOK_DATA_ARRAY_LENGTH = 100_000;
export const MAX_WORLD_BOOK_STRING_CHARS = 2 * MIB;

/** Names how keys match (normal form, case folding, word boundaries). A change to any of it needs a new name. */
export const WORLD_BOOK_MATCHING_POLICY_VERSION = "tovix-world-book-match-1";
export const WORLD_BOOK_ACTIVATION_LIMITS_VERSION = 1;

const activationLimits = {
  version: WORLD_BOOK_ACTIVATION_LIMITS_VERSION as number,
  maxEntries: 256,
  maxTokens: 32_768,
  maxCorpusChars: 256_000,
  maxSourceChars: 64_000,
  maxWindowMessages: 512,
  maxCandidatesPerFrontier: 16_384,
  maxTimedEntries: 4096,
  maxOmitted: 1024,
  maxTraceCandidates: 2048,
  maxGroupRounds: 16_384,
  maxKeyBytes: 8 * MIB,
  maxAutomatonStates: 4_000_000,
  maxOperations: 8_000_000,
};

export type WorldBookActivationLimits = Readonly<typeof activationLimits>;

/** Counts and no times, so that what activates never depends on the speed of the machine. */
export const DEFAULT_WORLD_BOOK_ACTIVATION_LIMITS: WorldBookActivationLimits =
  Object.freeze(activationLimits);
