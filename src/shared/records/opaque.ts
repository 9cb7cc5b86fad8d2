import type { LooseRecord } from "../values/index.ts";

/*
 * Records that turns carry and store for other areas without reading them. Each gets its fields from the area that
 * makes it.
 */

export type CapabilityReadiness = LooseRecord;
export type CapabilityContext = LooseRecord;
export type ModelRecipes = LooseRecord;
export type HookAudit = LooseRecord;
