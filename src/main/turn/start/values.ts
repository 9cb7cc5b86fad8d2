import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../../base/index.ts";

/* Reads fields of records whose inside other areas own. */

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export const recordOf = (value: unknown): LooseRecord | null => (isPlainRecord(value) ? value : null);

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
