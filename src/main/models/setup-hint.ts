import type { CodedMessage } from "../../shared/values/index.ts";
import { readJsonFile } from "../base/index.ts";
import { agentSettingsFile, loadSettingsEnv } from "../config/index.ts";
import type { PresetState } from "./presets/preset-store.ts";
import type { ModelConnectionStatus } from "./types.ts";

const MODEL_SETTINGS = ["TOVIX_API_BASE_URL", "TOVIX_API_KEY", "TOVIX_MODEL"];

/** What the user has to do before a message can reach a model, or null. */
export function modelSetupHint(
  status: ModelConnectionStatus,
  { catalogStatus, active, presets }: PresetState,
  hasSignInEnded: boolean,
): CodedMessage | null {
  if (status.ok) return null;
  if (status.error === "API_KEY_LOCKED") return { code: status.error };
  // The service has models: the next send fetches their settings anew.
  if (status.managed && catalogStatus !== "unavailable") return null;
  const file = agentSettingsFile();
  const read = readJsonFile(file);
  if (read.state === "damaged")
    return { code: "SETTINGS_DAMAGED", params: { file, detail: faultOf(read.reason) } };
  if (hasSignInEnded) return { code: "SIGN_IN_ENDED" };
  if (!active && presets.some(({ custom }) => custom)) return { code: "NO_MODEL_CHOSEN" };
  const env = loadSettingsEnv();
  return {
    code: "NO_MODEL",
    params: { file, missing: MODEL_SETTINGS.filter((key) => !env[key]).join(", ") },
  };
}

/** The parser may quote the text around the fault, and this file holds a key. */
const faultOf = (reason: string): string => reason.replace(/, (?:\.\.\.)?".*$/s, "");
