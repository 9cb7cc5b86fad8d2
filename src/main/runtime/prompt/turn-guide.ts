import { readFileSync } from "node:fs";
import path from "node:path";
import { TURN_GUIDE_MARK } from "../../../shared/engine-plugins/index.ts";
import { discard, errorMessage, getLogger, OWNER_ONLY, writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

const log = getLogger("opencode-server");

/** The engine's plug-in `turn-guide` reads this folder. Its files are named after engine sessions. */
export const turnGuidesDir = (): string => userDataPath("opencode-turn-guides");

const guideFile = (engineSessionId: string) =>
  /^[\w-]+$/.test(engineSessionId) ? path.join(turnGuidesDir(), `${engineSessionId}.md`) : "";

/**
 * What a prompt carries in place of its guide. The engine keeps a guide of many pages with every message, announces
 * it several times, and reads all of them again at each step.
 */
export function keepTurnGuide(engineSessionId: string, guide: string): string {
  const file = guideFile(engineSessionId);
  if (!file) return guide;
  try {
    if (textIn(file) !== guide) writeFileAtomic(file, guide, { mode: OWNER_ONLY, isExpendable: true });
    return TURN_GUIDE_MARK;
  } catch (error) {
    log.warn("the guide goes with the prompt: %s", errorMessage(error));
    return guide;
  }
}

function textIn(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/** They hold what the conversation's workspace remembers. Never throws. */
export function removeTurnGuides(engineSessionIds: readonly string[]): void {
  for (const file of engineSessionIds.map(guideFile)) if (file) discard(file);
}
