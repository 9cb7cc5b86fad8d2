export { openMessageDatabase, openOrReplaceMessageDatabase } from "./message-database.ts";
export { MIGRATIONS } from "./migrations.ts";
