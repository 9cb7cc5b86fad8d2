export { runDataMigrations } from "./run-data-migrations.ts";
