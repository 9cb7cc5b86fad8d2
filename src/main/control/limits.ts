import { listOf } from "../../shared/values/index.ts";
import { DEFAULT_MODE, isValidMode } from "../preferences/index.ts";

export function toolNamesOf(value: unknown): string[] {
  return listOf(value)
    .map((name) => String(name).trim())
    .filter(Boolean);
}

/** Without one the conversation's own mode holds. A misspelt "plan" must not fall back to that: it may be "full". */
export function permissionModeOf(value: unknown): { permissionMode?: string } {
  return value ? { permissionMode: isValidMode(value) ? value : DEFAULT_MODE } : {};
}
