import path from "node:path";
import type { CodedMessage } from "../../shared/values/index.ts";
import { readJsonFile } from "../base/index.ts";
import { agentConfigDir, loadSettingsEnv } from "../config/index.ts";

const MODEL_SETTINGS = ["TOVIX_API_BASE_URL", "TOVIX_API_KEY", "TOVIX_MODEL"];

/** What keeps a message from reaching a model, or null. */
export function modelSetupHint(): CodedMessage | null {
  const file = path.join(agentConfigDir(), "settings.json");
  const read = readJsonFile(file);
  if (read.state === "damaged")
    return { code: "SETTINGS_DAMAGED", params: { file, detail: faultOf(read.reason) } };
  const env = loadSettingsEnv();
  const missing = MODEL_SETTINGS.filter((key) => !env[key]).join(", ");
  return missing ? { code: "NO_MODEL", params: { file, missing } } : null;
}

/** The parser may quote the text around the fault, and this file holds a key. */
const faultOf = (reason: string): string => reason.replace(/, (?:\.\.\.)?".*$/s, "");
