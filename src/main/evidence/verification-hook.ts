import { existsSync } from "node:fs";
import { fieldsOf, listOf } from "../../shared/values/index.ts";
import { OWNER_ONLY, recordDocument, StorageError } from "../base/index.ts";

/** The entry whose text holds it is ours; all others are the user's. */
const HOOK_MARKER = "verify-edit.js";
const TIMEOUT_SECONDS = 30;

/** Has an engine that reads command hooks from its settings check every edit. False when nothing was written. */
export function ensureVerificationHooks({
  settingsPath,
  nodePath,
  scriptPath,
}: Readonly<Record<"settingsPath" | "nodePath" | "scriptPath", string>>): boolean {
  if (!settingsPath || !nodePath || !existsSync(scriptPath)) return false;
  const document = recordDocument(() => settingsPath, { mode: OWNER_ONLY });
  const read = document.inspect();
  if (read.state === "unreadable") throw new StorageError(settingsPath, read.reason);
  // A file that the user is in the middle of editing holds their settings still.
  if (read.state === "damaged") return false;
  const settings = read.state === "ok" ? read.value : {};
  const hooks = fieldsOf(settings.hooks);
  const entries = listOf(hooks.PostToolUse);
  const wanted = buildHookEntry(nodePath, scriptPath);
  const position = entries.findIndex((entry) => JSON.stringify(entry).includes(HOOK_MARKER));
  if (JSON.stringify(entries[position]) === JSON.stringify(wanted)) return false;
  const PostToolUse = position < 0 ? [...entries, wanted] : entries.with(position, wanted);
  document.write({ ...settings, hooks: { ...hooks, PostToolUse } });
  return true;
}

function buildHookEntry(nodePath: string, scriptPath: string) {
  const command = `${quoted(nodePath)} ${quoted(scriptPath)}`;
  return {
    matcher: "Edit|Write|MultiEdit|Bash",
    hooks: [{ type: "command", command, timeout: TIMEOUT_SECONDS }],
  };
}

/** A POSIX shell runs `$(…)` and backquotes inside double quotes too. */
const quoted = (file: string): string =>
  `"${file.replace(process.platform === "win32" ? /"/g : /["\\$`]/g, "\\$&")}"`;
