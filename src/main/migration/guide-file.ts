import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { moveIntoPlaceSync, OWNER_ONLY, writeFileAtomic } from "../base/index.ts";
import { agentConfigDir, agentGuidePath } from "../config/index.ts";
import { bestEffort } from "./engine-folders.ts";

const LEGACY_GUIDE = "CLAUDE.md";
const COMMAND_TIMEOUT_MS = 5000;

/** Folds the agent guide's earlier file into the current one. What the user wrote there is kept. */
export function migrateLegacyGuideFile(): void {
  const earlier = path.join(agentConfigDir(), LEGACY_GUIDE);
  if (!existsSync(earlier)) return;
  if (!existsSync(agentGuidePath())) {
    clearLegacyGuideFileAttributes(earlier);
    moveIntoPlaceSync(earlier, agentGuidePath());
    return;
  }
  appendDistinctGuideContent(earlier, agentGuidePath());
  clearLegacyGuideFileAttributes(earlier);
  rmSync(earlier);
}

/** Throws when either file cannot be read or written: the earlier one must then stay. */
function appendDistinctGuideContent(earlier: string, guide: string): void {
  const text = readFileSync(earlier, "utf8").trim();
  const current = readFileSync(guide, "utf8");
  if (text === "" || current.includes(text)) return;
  writeFileAtomic(guide, `${current.trimEnd()}\n\n## Preserved Legacy Guide Content\n\n${text}\n`);
}

/** Earlier versions hid the file and made it read-only, which would stick to its new name. */
function clearLegacyGuideFileAttributes(file: string): void {
  bestEffort(() => chmodSync(file, OWNER_ONLY));
  if (process.platform === "win32") bestEffort(() => runQuietly("attrib", ["-H", "-R", "-S", file]));
  if (process.platform === "darwin") bestEffort(() => runQuietly("chflags", ["nohidden", file]));
}

function runQuietly(command: string, args: string[]): void {
  execFileSync(command, args, { stdio: "ignore", timeout: COMMAND_TIMEOUT_MS, windowsHide: true });
}
