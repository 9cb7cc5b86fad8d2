/** Owner of every turn input whose real owner is not proven. */
export const LEGACY_AMBIGUOUS_OWNER_SCOPE = "legacy_ambiguous";

/** The only turn inputs that are ever read or changed. The others stay, and block admissions under their keys. */
export const TURN_INPUT_MIGRATION_OWNED = "owned";
/** Nothing proves an owner. */
export const TURN_INPUT_MIGRATION_AMBIGUOUS = "legacy_ambiguous";
/** Proofs contradict each other, or several rows claim one admission key. */
export const TURN_INPUT_MIGRATION_CONFLICT = "quarantined_conflict";

export type TurnInputMigrationStatus =
  | typeof TURN_INPUT_MIGRATION_OWNED
  | typeof TURN_INPUT_MIGRATION_AMBIGUOUS
  | typeof TURN_INPUT_MIGRATION_CONFLICT;
