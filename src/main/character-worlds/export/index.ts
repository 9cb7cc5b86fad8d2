export * from "./export-card.ts";
export type { ExportedRevision } from "./imported-card.ts";
export * from "./loss-report.ts";
