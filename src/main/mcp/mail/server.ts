import {
  bridgeRequestOf,
  MAIL_ROUTES,
  type MailRoute,
  unconfirmedSend,
} from "../../../shared/connector-bridge/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";
import { MAIL_TOOL_FORMS } from "../mail-tools.ts";
import { createToolServer } from "../tool-server.ts";

/** Answers a result record, also for a failure. */
type RunMailAction = (action: MailRoute, payload: object, signal: AbortSignal) => Promise<unknown>;

export function createMailMcpServer(ask: RunMailAction) {
  /** A failure fails the call, or the conversation would show a tick for a mail that did not go. */
  const run: RunMailAction = async (...request) => {
    const result = await ask(...request);
    const { ok, error } = fieldsOf(result);
    if (ok === false && error !== "SEND_UNCONFIRMED") throw new Error(JSON.stringify(result));
    return result;
  };
  const { accounts, search, read, send } = MAIL_TOOL_FORMS;
  return createToolServer("tovix-mail", [
    { ...accounts, handler: (_none, { signal }) => run("accounts", {}, signal) },
    {
      ...search,
      handler: ({ accountId, ...query }, { signal }) => run("search", { accountId, query }, signal),
    },
    { ...read, handler: ({ accountId, ...query }, { signal }) => run("read", { accountId, query }, signal) },
    {
      ...send,
      // The bridge does not rely on this word: it knows itself what the user has approved.
      handler: ({ accountId, ...message }, { signal }) =>
        run("send", { accountId, confirmed: true, message }, signal),
    },
  ]);
}

export function bridgeRun(env: NodeJS.ProcessEnv): RunMailAction {
  const requestTo = bridgeRequestOf(env);
  return async (action, payload, signal) => {
    if (!requestTo) return { ok: false, error: "BRIDGE_UNAVAILABLE" };
    try {
      const [url, options] = requestTo(MAIL_ROUTES[action], payload);
      return await (await fetch(url, { ...options, signal })).json();
    } catch (error) {
      if (action === "send") return unconfirmedSend(errorMessage(error));
      return { ok: false, error: "BRIDGE_REQUEST_FAILED", message: errorMessage(error) };
    }
  };
}
