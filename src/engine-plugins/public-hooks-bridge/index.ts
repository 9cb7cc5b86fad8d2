import type { Plugin } from "@opencode-ai/plugin";
import { CALL_WAS_MADE, HOOK_DENIED, MAX_HOOK_TEXT } from "../../shared/engine-plugins/index.ts";
import { failOpen } from "../fail-open.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { hasFailed } from "../tool-result.ts";
import { askHooks } from "./ask-hooks.ts";

/** Lets the user's hooks, which live in the main process, watch and refuse tool calls, and add to compactions. */
export const PublicHooksBridgePlugin: Plugin = async () => {
  /** By tool part: the engine may report a part more than once. */
  const failures = new RecentlyUsed(1000, () => ({ isTold: false }));
  const tellHooks = failOpen(askHooks);

  return {
    async "tool.execute.before"({ tool, sessionID }, { args }) {
      const { denial } = await askHooks("tool.before", sessionID, { tool, args });
      if (denial) throw new Error(HOOK_DENIED + denial);
    },

    // The call has been carried out. Were it failed for a lost bridge, the model would make it again.
    async "tool.execute.after"({ tool, sessionID, args }, output) {
      const event = hasFailed(output) ? "tool.failed" : "tool.after";
      let denial = "";
      await failOpen(async () => {
        ({ denial } = await askHooks(event, sessionID, { tool, args, output }));
      })();
      if (denial) throw new Error(HOOK_DENIED + denial + CALL_WAS_MADE);
    },

    // The engine calls the handler above only for calls that succeeded.
    async event({ event }) {
      if (event.type !== "message.part.updated") return;
      const { part } = event.properties;
      if (part.type !== "tool" || part.state.status !== "error") return;
      const failure = failures.use(part.id);
      if (failure.isTold) return;
      failure.isTold = true;
      const { input: args, status, error } = part.state;
      void tellHooks("tool.failed", part.sessionID, { tool: part.tool, args, output: { status, error } });
    },

    // A conversation that can't compact can't go on at all, so not even a denial stops this.
    "experimental.session.compacting": failOpen(async ({ sessionID }, output) => {
      const { contextAppend } = await askHooks("compaction.before", sessionID, { tool: "" });
      if (contextAppend) output.context = [contextAppend.slice(0, MAX_HOOK_TEXT), ...(output.context ?? [])];
    }),
  };
};
