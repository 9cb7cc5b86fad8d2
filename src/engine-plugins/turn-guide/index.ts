import { readFileSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { TURN_GUIDE_MARK } from "../../shared/engine-plugins/index.ts";

/** Puts the conversation's guide into each request, where its message has only a mark. */
export const TurnGuidePlugin: Plugin = async () => ({
  async "experimental.chat.system.transform"({ sessionID }, { system }) {
    for (const [index, text] of system.entries()) {
      if (text.includes(TURN_GUIDE_MARK))
        system[index] = text.replace(TURN_GUIDE_MARK, () => guideOf(sessionID));
    }
  },
});

/** A copied conversation has none before its first prompt, and its compaction needs none. */
function guideOf(sessionID = ""): string {
  try {
    return readFileSync(path.join(process.env.TOVIX_TURN_GUIDES_DIR ?? "", `${sessionID}.md`), "utf8");
  } catch {
    return "";
  }
}
