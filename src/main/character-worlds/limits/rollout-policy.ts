import { fieldsOf, textOf } from "../../../shared/values/index.ts";

export const DEFAULT_COMPATIBILITY_PROFILE = "tovix-character-compat-1";
export const SUPPORTED_PROFILES: ReadonlySet<string> = new Set([DEFAULT_COMPATIBILITY_PROFILE]);

/** "policy_error" is for a caller that could not read the remote configuration. */
export type CharacterWorldsPolicyDecision =
  | { readonly enabled: true; readonly compatibilityProfile: string }
  | { readonly enabled: false; readonly reason: "kill_switch" | "remote_disabled" | "policy_error" };

/**
 * Whether the feature is available. The environment can only switch it off; the remote configuration can switch it
 * on and name a profile, and never changes a limit.
 */
export function characterWorldsPolicy(remoteConfig: unknown): CharacterWorldsPolicyDecision {
  if (process.env.TOVIX_CHARACTER_WORLDS === "0") return { enabled: false, reason: "kill_switch" };
  const block = fieldsOf(fieldsOf(remoteConfig).characterWorlds);
  if (block.enabled !== true) return { enabled: false, reason: "remote_disabled" };
  const named = textOf(block.compatibilityProfile);
  const compatibilityProfile = SUPPORTED_PROFILES.has(named) ? named : DEFAULT_COMPATIBILITY_PROFILE;
  return { enabled: true, compatibilityProfile };
}

/** The decision of this moment. `readRollout` answers the feature's block of the signed configuration. */
export function readPolicy(readRollout: () => unknown): CharacterWorldsPolicyDecision {
  try {
    return characterWorldsPolicy({ characterWorlds: readRollout() });
  } catch {
    return { enabled: false, reason: "policy_error" };
  }
}

/** The code with which personas and world books are refused: only character cards take part in turns. */
export const FEATURE_DISABLED = "FEATURE_DISABLED";
