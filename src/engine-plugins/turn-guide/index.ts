import type { Plugin } from "@opencode-ai/plugin";
import { RecentlyUsed } from "../recently-used.ts";
import { scratchFolderOf, WORK_FOLDER } from "../work-folder.ts";

/** Stands in a stored message for its guide. */
const MARK = "<!-- The guide of this conversation. -->";

/** Far more than have a turn at the same time. */
const CONVERSATIONS = 300;

/** By engine session, from its latest prompt. Only turns need one, and each begins with a prompt that brings it. */
const guides = new RecentlyUsed(CONVERSATIONS, () => ({ text: "" }));

/** Stands last: what comes before is the same in all conversations, and providers keep that. */
const scratchRule = (sessionID: string): string =>
  `\n\nThis conversation's scratch files go into \`${WORK_FOLDER}/${scratchFolderOf(sessionID)}/\`, also where this guide ` +
  `says \`${WORK_FOLDER}/\` or \`${WORK_FOLDER}/NAME\`: other conversations of this workspace use the same names.\n`;

/**
 * Takes a conversation's guide out of its messages, and puts it into each request instead. The engine would store its
 * many pages with every message, announce them several times, and read all of them again at each step.
 */
export const TurnGuidePlugin: Plugin = async () => ({
  async "chat.message"({ sessionID }, { message }) {
    if (!message.system) return;
    guides.use(sessionID).text = message.system;
    message.system = MARK;
  },

  // The engine takes its system text from the latest message. One by which a turn only goes on has none: the host's
  // corrections, and the engine's own "Continue" after a compaction.
  async "experimental.chat.messages.transform"(_input, { messages }) {
    for (const { info } of messages) {
      if (info.role === "user" && !info.system && guides.use(info.sessionID).text) info.system = MARK;
    }
  },

  async "experimental.chat.system.transform"({ sessionID = "" }, { system }) {
    for (const [index, text] of system.entries()) {
      // The message's text comes last. What stands before it, say a skill's description, may quote the mark.
      const start = text.lastIndexOf(MARK);
      if (start < 0) continue;
      const guide = guides.use(sessionID).text + scratchRule(sessionID);
      system[index] = text.slice(0, start) + guide + text.slice(start + MARK.length);
    }
  },
});
