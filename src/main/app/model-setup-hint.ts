import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { agentConfigDir } from "../config/index.ts";

const settingsPath = () => path.join(agentConfigDir(), "settings.json");

function readModelEnv(): Record<string, string> {
  if (!existsSync(settingsPath())) return {};
  const parsed = JSON.parse(readFileSync(settingsPath(), "utf8")) as { env?: Record<string, string> };
  return parsed.env ?? {};
}

/** What the user has to do before a message can be answered, or null. */
export function modelSetupHint(): string | null {
  const env = readModelEnv();
  const missing = ["TOVIX_API_BASE_URL", "TOVIX_API_KEY", "TOVIX_MODEL"].filter((key) => !env[key]);
  if (!missing.length) return null;
  return `No model is set up yet. Put ${missing.join(", ")} into "env" of ${settingsPath()}, then start again.`;
}
