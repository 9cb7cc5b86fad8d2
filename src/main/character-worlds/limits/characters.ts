import { KIB, MIB } from "./units.ts";

export const CHARACTER_SCHEMA_VERSION = 1;
export const CHARACTER_COMPATIBILITY_PROFILE_VERSION = 1;

export const MAX_CHARACTER_CANONICAL_BYTES = 8 * MIB;
export const MAX_CHARACTER_SOURCE_BYTES = 32 * MIB;
export const MAX_CHARACTER_TEXT_FIELD_BYTES = MIB;
export const MAX_CHARACTER_WORKER_RESULT_BYTES = 64 * MIB;

export const CHARACTER_ASSET_LIMITS_VERSION = 1;
export const MAX_CHARACTER_ASSET_COUNT = 1000;
export const MAX_CHARACTER_ASSET_BYTES = 32 * MIB;
export const MAX_CHARACTER_ASSET_TOTAL_BYTES = 128 * MIB;
/** This and the next are also checks on the columns of the asset link tables. */
export const MAX_CHARACTER_ASSET_PURPOSE_BYTES = 256;
export const MAX_CHARACTER_ASSET_MIME_BYTES = 255;

/** The key in `schema_meta` under which the sweep for orphaned blobs keeps its place. */
export const CHARACTER_BLOB_RECONCILE_CURSOR_KEY = "character_worlds.blob_reconcile_cursor.v1";
export const MAX_CHARACTER_RECONCILE_FILES = 1000;
export const MAX_CHARACTER_RECONCILE_FILE_BYTES = 128 * MIB;
export const DEFAULT_CHARACTER_ORPHAN_GRACE_MS = 24 * 60 * 60 * 1000;

export const PERSONA_SCHEMA_VERSION = 1;
/** Goes up when any persona limit is loosened. */
export const MAX_PERSONA_LIMITS_VERSION = 1;
export const MAX_PERSONA_CANONICAL_BYTES = MIB;
export const MAX_PERSONA_SOURCE_BYTES = 8 * MIB;
export const MAX_PERSONA_NAME_CHARS = 1024;
export const MAX_PERSONA_DESCRIPTION_CHARS = 256 * KIB;
export const MAX_PERSONA_FIELD_CHARS = 32 * KIB;
export const MAX_PERSONA_LIST_ITEMS = 32;
export const MAX_PERSONA_LIST_ITEM_CHARS = 1024;
export const MAX_PERSONA_DATA_DEPTH = 32;
export const MAX_PERSONA_DATA_NODES = 100_000;
export const MAX_PERSONA_DATA_ARRAY_LENGTH = 10_000;
export const MAX_PERSONA_STRING_CHARS = 512 * KIB;
