/*
 * Moves what is stored under former names to the present ones: a skill's folder, its state, the
 * resume id of conversations and the env keys of the settings. Each function stands alone, works
 * on one place and does nothing when the former name isn't there. Where both names hold a value,
 * the present one is kept.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";
import {
  isPlainRecord,
  moveIntoPlaceSync,
  OWNER_ONLY,
  rmDirWithRetry,
  writeJsonFileAtomic,
} from "../base/index.ts";
import { agentConfigDir, LEGACY_TO_TOVIX, userDataPath } from "../config/index.ts";
import { persistedSessions } from "../sessions/index.ts";
import { bestEffort } from "./engine-folders.ts";
import { readRecord, sessionStorePath } from "./session-store.ts";

const LEGACY_SKILL_ID = "claude-vision";
const CURRENT_SKILL_ID = "tovix-vision";

export function migrateInstalledSkillDir(): void {
  const earlier = path.join(agentConfigDir(), "skills", LEGACY_SKILL_ID);
  const current = path.join(agentConfigDir(), "skills", CURRENT_SKILL_ID);
  if (!existsSync(earlier)) return;
  // The present folder wins whole; nothing from the former one is merged into it.
  if (existsSync(current)) bestEffort(() => rmDirWithRetry(earlier));
  else moveIntoPlaceSync(earlier, current);
}

export function migrateSkillsState(): void {
  const file = userDataPath("skills-state.json");
  const state = readRecord(file);
  if (!state || !isPlainRecord(state.skills) || !(LEGACY_SKILL_ID in state.skills)) return;
  const { [LEGACY_SKILL_ID]: earlier, ...skills } = state.skills;
  if (!(CURRENT_SKILL_ID in skills)) {
    // The new id comes after the spread, since the record carries the old one: {id:
    // "claude-vision", enabled: true} becomes {id: "tovix-vision", enabled: true}.
    skills[CURRENT_SKILL_ID] = { ...fieldsOf(earlier), id: CURRENT_SKILL_ID };
  }
  writeJsonFileAtomic(file, { ...state, skills });
}

export function migrateSessionsResumeId(): void {
  const file = sessionStorePath();
  const store = readRecord(file);
  if (!store) return;
  // A conversation that has both ids is left as it is. The write below stores these edits only
  // because persistedSessions hands out the store's own records.
  const renamed = persistedSessions(store).filter(
    (session) => session.claudeSessionId && !session.agentResumeId,
  );
  for (const session of renamed) {
    session.agentResumeId = session.claudeSessionId;
    delete session.claudeSessionId;
  }
  if (renamed.length > 0) writeJsonFileAtomic(file, store);
}

/** A setting that already has a value under its current name wins over the earlier one. */
export function migrateSettingsEnvKeys(): void {
  const file = path.join(agentConfigDir(), "settings.json");
  const settings = readRecord(file);
  if (!settings || !isPlainRecord(settings.env)) return;
  const env = { ...settings.env };
  const earlierKeys = LEGACY_TO_TOVIX.filter(([earlier]) => earlier in env);
  // The order of the pairs decides when two former keys lead to the same present one: the first
  // that is set fills it, and later ones are only deleted.
  for (const [earlier, current] of earlierKeys) {
    if (isSet(env[earlier]) && !isSet(env[current])) env[current] = env[earlier];
    delete env[earlier];
  }
  if (earlierKeys.length > 0) writeJsonFileAtomic(file, { ...settings, env }, { mode: OWNER_ONLY });
}

/**
 * Only undefined, null and the empty string count as unset, so false and 0 are kept as values.
 */
function isSet(value: unknown): boolean {
  return value !== undefined && value !== null && value !== "";
}
