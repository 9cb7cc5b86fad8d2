import { type LooseRecord, listOf } from "../../shared/values/index.ts";
import { DEFAULT_MODE, isValidMode } from "../preferences/index.ts";

/** Also of "bash,write" in place of a list: a limit that is not understood would be none. */
export function toolNamesOf(value: unknown): string[] {
  return (typeof value === "string" ? value.split(",") : listOf(value))
    .map((name) => String(name).trim())
    .filter(Boolean);
}

/** What a request to the desktop holds its turn to. */
export const limitsOf = (body: LooseRecord) => ({
  ...permissionModeOf(body.permissionMode),
  disallowedTools: toolNamesOf(body.deniedTools),
});

/** Without one the conversation's own mode holds. A misspelt "plan" must not fall back to that: it may be "full". */
export function permissionModeOf(value: unknown): { permissionMode?: string } {
  return value ? { permissionMode: isValidMode(value) ? value : DEFAULT_MODE } : {};
}
