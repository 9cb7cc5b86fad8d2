/*
 * Defines a tool that stores nothing itself: zod lets through a rule of 1 to 1000 characters, and
 * the handler returns a fixed answer without reading it.
 */
import { z } from "zod";
import { REMEMBER_TOOL } from "../../../shared/turn/index.ts";
import { brokerTool } from "./definition.ts";

/** Its call is what counts: the main process reads it when the turn has ended, and asks the user. */
export const rememberTool = brokerTool({
  name: REMEMBER_TOOL,
  group: "memory",
  description:
    'Offer the user to remember something for all later conversations of this workspace. Call it when they state a lasting rule or fact ("from now on", "always", "our company is called …") or ask you to remember one; not for what holds for the present task only. Other workspaces know nothing of it: what a character is to know wherever it answers belongs on its card. They are asked after your answer, so never say that it is stored. You cannot change or remove what is remembered: the user does that in Settings, Memory.',
  inputSchema: {
    rule: z
      .string()
      .min(1)
      .max(1000)
      .describe(
        'one rule in the user\'s language that is complete by itself: in place of "this format", say which',
      ),
  },
  // `ok` says that the call was taken, not that anything is remembered. The note tells the agent
  // that the user is still to be asked, so it has no ground to report the rule as stored.
  handler: () => ({
    ok: true,
    note: "After your answer a notice at the top of the window asks the user whether to remember it.",
  }),
});
