export {
  LEGACY_AMBIGUOUS_OWNER_SCOPE,
  TURN_INPUT_MIGRATION_AMBIGUOUS,
  TURN_INPUT_MIGRATION_CONFLICT,
  TURN_INPUT_MIGRATION_OWNED,
  type TurnInputMigrationStatus,
} from "./legacy-turn-inputs/ownership.ts";
export { openMessageDatabase, openOrReplaceMessageDatabase } from "./message-database.ts";
export { MIGRATIONS } from "./migrations.ts";
