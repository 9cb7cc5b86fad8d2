import { readFileSync } from "node:fs";
import { TURN_GUIDE_MARK } from "../../../shared/engine-plugins/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, writeFileAtomic } from "../../base/index.ts";
import { turnGuides } from "../../config/index.ts";

const log = getLogger("opencode-server");

/**
 * What a prompt carries in place of its guide. The engine keeps a guide of many pages with every message, announces
 * it several times, and reads all of them again at each step.
 */
export function keepTurnGuide(engineSessionId: string, guide: string): string {
  const file = turnGuides.fileOf(engineSessionId);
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
