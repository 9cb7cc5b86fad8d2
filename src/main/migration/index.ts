export { type MigrationNeighbours, runDataMigrations } from "./run-data-migrations.ts";
