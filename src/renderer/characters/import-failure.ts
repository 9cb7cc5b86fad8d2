/** What the user is told of a card that was not imported. */
export type ImportFailure =
  | "unavailable"
  | "disk_full"
  | "not_stored"
  | "ordinary_attachment"
  | "import_too_large"
  | "import_damaged"
  | "import_changed"
  | "import_expired"
  | "import_failed";

/**
 * The first match wins, so the order matters: CARD_LIMIT_EXCEEDED also fits the last pattern and
 * would be told as damaged if that stood before the one for size.
 */
const FAILURES: readonly (readonly [RegExp, ImportFailure])[] = [
  [/^CHARACTER_WORLDS_UNAVAILABLE$/, "unavailable"],
  [/^DISK_FULL$/, "disk_full"],
  [/^STORAGE_UNAVAILABLE$/, "not_stored"],
  [/^NOT_A_CHARACTER_CARD$/, "ordinary_attachment"],
  [/^IMPORT_(PREVIEW_EXPIRED|OWNER_\w+)$/, "import_expired"],
  [/^IMPORT_SOURCE_/, "import_changed"],
  [/^(CARD|PNG|WORLD_BOOK)_\w*(TOO_LARGE|EXCEEDED|TIMEOUT)$/, "import_too_large"],
  [/^(CARD|PNG|WORLD_BOOK)_/, "import_damaged"],
];

/**
 * A code that fits no pattern, such as REQUEST_FAILED, becomes "import_failed".
 */
export const importFailureOf = (error: string): ImportFailure =>
  FAILURES.find(([pattern]) => pattern.test(error))?.[1] ?? "import_failed";
