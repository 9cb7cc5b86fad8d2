import type { Plugin } from "@opencode-ai/plugin";
import {
  BROWSER_ARGUMENT,
  IDENTITY_ARGUMENT,
  jobToolOf,
  SCOPE_ARGUMENT,
} from "../../shared/engine-plugins/index.ts";
import { isPlainRecord } from "../../shared/values/index.ts";
import { awaitLiveToken, awaitScopeToken } from "../live-identity.ts";

const UNAVAILABLE = "TOVIX_RUNTIME_IDENTITY_UNAVAILABLE";

const isTovixBrokerTool = (tool: string) =>
  tool.startsWith("tovix_tool_broker_") || tool.startsWith("tovix_tb_");

const isMailTool = (tool: string) => tool.startsWith("mail_");

const isBrowserTool = (tool: string) => tool.startsWith("playwright_");

function argumentFor(tool: string): string {
  if (isBrowserTool(tool)) return BROWSER_ARGUMENT;
  return jobToolOf(tool) ? SCOPE_ARGUMENT : IDENTITY_ARGUMENT;
}

const refusal = (reason: string) =>
  Object.assign(new Error(`${UNAVAILABLE}: ${reason}`), { code: UNAVAILABLE });

/** Without a token the call goes on as the model made it, and the tool server judges it. */
function addToken(tool: string, token: string, args: unknown): void {
  if (token && isPlainRecord(args)) Object.assign(args, { [argumentFor(tool)]: token });
}

/**
 * One tool broker, one server of background jobs, one of mails and one of browsers serve all conversations of a folder, and a
 * call says nothing of who makes it. So each call gets the live token of its engine session, or the session's name.
 */
export const RuntimeIdentityPlugin: Plugin = async () => ({
  async "tool.execute.before"({ tool, sessionID }, output) {
    if (isBrowserTool(tool) && isPlainRecord(output.args)) output.args[BROWSER_ARGUMENT] = sessionID;
    if (process.env.TOVIX_RUNTIME_IDENTITY_V1 === "0") return;
    if (jobToolOf(tool)) return addToken(tool, await awaitScopeToken(sessionID), output.args);
    if (isMailTool(tool)) return addToken(tool, await awaitLiveToken(sessionID), output.args);
    if (!isTovixBrokerTool(tool)) return;
    const token = await awaitLiveToken(sessionID);
    if (!token) throw refusal("no active identity for this engine session");
    if (!isPlainRecord(output)) throw refusal("tool argument envelope is missing");
    if (!isPlainRecord(output.args)) output.args = {};
    output.args[IDENTITY_ARGUMENT] = token;
  },

  // The engine keeps the arguments as they were sent, and would show them to the model's provider. Also while
  // identity is switched off: the history may be older than the switch.
  async "experimental.chat.messages.transform"(_input, { messages }) {
    for (const { parts } of messages) {
      for (const part of parts) {
        if (part.type !== "tool" || !isPlainRecord(part.state.input)) continue;
        const argument = argumentFor(part.tool);
        if (!(argument in part.state.input)) continue;
        const { [argument]: _token, ...input } = part.state.input;
        part.state.input = input;
      }
    }
  },
});
