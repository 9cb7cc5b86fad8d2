import path from "node:path";
import { agentBinDir, agentConfigDir, opencodeDbPath, userDataPath } from "../config/index.ts";
import {
  LEGACY_BIN_DIR,
  LEGACY_CONFIG_DIR,
  migrateLegacyCliBinaries,
  moveClinicalKey,
  renameDirIfNeeded,
} from "./engine-folders.ts";
import { scrubInjectedOpencodeGuidanceParts } from "./engine-guidance.ts";
import { migrateEngineSessionCompatibility } from "./engine-identity.ts";
import { migrateLegacyGuideFile } from "./guide-file.ts";
import { migrateLegacyUserDataRoot } from "./merge-earlier-folders.ts";
import { recoverOrphanLegacyMessageSessions } from "./orphan-transcripts.ts";
import {
  migrateInstalledSkillDir,
  migrateSessionsResumeId,
  migrateSettingsEnvKeys,
  migrateSkillsState,
} from "./renamed-entries.ts";
import { reportFailure } from "./report.ts";

export interface MigrationNeighbours {
  /** Forgets what the engine kept for one conversation. */
  resetSessionEngineCache(sessionId: string): void;
}

/**
 * Brings whatever earlier versions left on disk into today's layout. Runs at every start, before anything reads
 * the data folder, and keeps no list of what has run: each step sees from the disk whether it has work.
 *
 * The order matters: the first step fetches old folders that the later ones rename and tidy. A step that fails
 * is reported and tried again at the next start; the others run, and so does the application.
 */
export function runDataMigrations({ resetSessionEngineCache }: MigrationNeighbours): void {
  /** Guidance was pasted by earlier versions only: with the same version as last time there is none to find. */
  let mayHoldGuidance = true;
  const steps: [what: string, run: () => unknown][] = [
    ["merge earlier data folders", migrateLegacyUserDataRoot],
    ["recover orphan transcripts", recoverOrphanLegacyMessageSessions],
    ["move the key of clinical cases", moveClinicalKey],
    ["rename the engine's folder", () => renameDirIfNeeded(LEGACY_BIN_DIR, path.basename(agentBinDir()))],
    [
      "rename the settings folder",
      () => renameDirIfNeeded(LEGACY_CONFIG_DIR, path.basename(agentConfigDir())),
    ],
    ["rename the installed engine", migrateLegacyCliBinaries],
    [
      "compare the engine",
      () => {
        mayHoldGuidance = migrateEngineSessionCompatibility(resetSessionEngineCache);
      },
    ],
    ["rename the installed skill", migrateInstalledSkillDir],
    ["rename the skill's state", migrateSkillsState],
    ["rename resume ids", migrateSessionsResumeId],
    ["rename engine settings", migrateSettingsEnvKeys],
    ["rename the agent guide", migrateLegacyGuideFile],
    [
      "clean the engine's database",
      () => scrubInjectedOpencodeGuidanceParts(opencodeDbPath(), mayHoldGuidance ? undefined : []),
    ],
  ];
  for (const [what, run] of steps) {
    try {
      run();
    } catch (error) {
      reportFailure(`could not ${what}, trying again at the next start`, error, userDataPath());
    }
  }
}
