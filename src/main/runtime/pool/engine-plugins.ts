import { existsSync } from "node:fs";
import path from "node:path";
import { PROJECT_ROOT } from "../../config/index.ts";

/** In load order: the first ones refuse or allow a call, the last ones shape what the model reads. */
const ENGINE_PLUGINS = [
  "runtime-identity",
  // Before all that ask somebody, and so lose the order in which the model made its calls.
  "write-order",
  "public-hooks-bridge",
  "verify-edit",
  "compaction-memory",
  "loop-detector",
  "subtask-guard",
  "every-file",
  "large-output-guard",
  "filepart-text-coercion",
  "empty-assistant-history-guard",
  "context-window-guard",
  "live-file-history-guard",
  "completion-tokens",
  "turn-guide",
  "scratch-folder",
  "prompt-cache",
  "answer-end",
  "steady-clock",
  "key-redirects",
  "used-up-account",
  "tool-server-restart",
  "shown-data",
];

/** Plug-ins lie in a folder of their own, since the engine would load the `main` of a `package.json` beside them. */
export function enginePluginPath(name: string): string {
  return path.join(PROJECT_ROOT, "dist", "engine-plugins", `${name}.js`);
}

/** The engine plug-ins that the build holds. */
export function enginePluginPaths(): string[] {
  return ENGINE_PLUGINS.map(enginePluginPath).filter((file) => existsSync(file));
}
