import type { ServerResponse } from "node:http";
import {
  ATTACHMENT_NAME_HEADER,
  ATTACHMENT_ROUTE,
  BRIDGE_TOKEN_VARIABLE,
  BRIDGE_URL_VARIABLE,
  LEARNING_GUIDE_ROUTE,
  MAIL_ROUTES,
  RELOGIN_ROUTE,
} from "../../shared/connector-bridge/index.ts";
import { fieldsOf, plainText, textOf } from "../../shared/values/index.ts";
import {
  errorMessage,
  type LoopbackRequest,
  type LoopbackServer,
  sendJson,
  startLoopbackServer,
} from "../base/index.ts";
import {
  type ApproveSend,
  assertFilesUnchanged,
  type Mail,
  type MailAction,
  sentFieldsOf,
} from "../mail/index.ts";
import type { SendApprovals } from "./send-approvals.ts";

export interface ConnectorBridgeOptions {
  readonly mail: Mail;
  /** Signs in to a learned web system again. */
  readonly relogin: (request: unknown) => Promise<object>;
  readonly provideLearningGuide: (sessionId: string) => Promise<object>;
  readonly approvals: SendApprovals;
  /** The one for whose turn the host has made out this token. Empty for any other text. */
  readonly conversationOf: (token: string) => string;
  /** For a message that comes without the approval of a card: from a script, for instance. */
  readonly askUser: ApproveSend;
}

/** Acts with the user's secrets for child processes, which hold only its address and a token that is new at each start. */
export interface ConnectorBridge {
  ensureConnectorBridgeStarted(): Promise<void>;
  /** Empty while no bridge runs. */
  getConnectorBridgeEnvSync(): Readonly<Record<string, string>>;
  stopConnectorBridge(): Promise<void>;
}

type Route = (request: LoopbackRequest) => unknown;

const MAX_BODY_BYTES = 1_000_000;
const BODY_FAULTS = { 400: "request body is not JSON", 413: "request body too large" };

const refusal = (error: string, message?: string) => ({ ok: false, error, message });

export function createConnectorBridge(options: ConnectorBridgeOptions): ConnectorBridge {
  const routes = routesOf(options);
  let starting: Promise<LoopbackServer> | null = null;
  let env: Record<string, string> = {};

  const listen = () =>
    startLoopbackServer({
      name: "connector-bridge",
      maxBodyBytes: MAX_BODY_BYTES,
      refuseCaller: (response) => sendJson(response, refusal("UNAUTHORIZED"), 401),
      refuseBody: (response, status) => sendJson(response, refusal("BRIDGE_ERROR", BODY_FAULTS[status]), 500),
      async answer(request, response) {
        if (request.method !== "POST") return sendJson(response, refusal("METHOD_NOT_ALLOWED"), 405);
        const route = routes.get(request.url.pathname);
        if (!route) return sendJson(response, refusal("NOT_FOUND"), 404);
        try {
          const result = fieldsOf(await route(request));
          if (Buffer.isBuffer(result.content)) sendFile(response, result.content, textOf(result.filename));
          else sendJson(response, result);
        } catch (error) {
          sendJson(response, refusal("BRIDGE_ERROR", errorMessage(error)), 500);
        }
      },
    });

  return {
    async ensureConnectorBridgeStarted() {
      starting ??= listen();
      const mine = starting;
      try {
        const { url, secret } = await mine;
        if (starting === mine) env = { [BRIDGE_URL_VARIABLE]: url, [BRIDGE_TOKEN_VARIABLE]: secret };
      } catch (error) {
        if (starting === mine) starting = null;
        throw error;
      }
    },
    getConnectorBridgeEnvSync: () => env,
    async stopConnectorBridge() {
      const ending = starting;
      starting = null;
      env = {};
      await (await ending)?.close();
    },
  };
}

function sendFile(response: ServerResponse, content: Buffer, name: string): void {
  response
    .writeHead(200, {
      "content-type": "application/octet-stream",
      // Half a character cannot be encoded.
      [ATTACHMENT_NAME_HEADER]: encodeURIComponent(name.replace(/\p{Cs}/gu, "_")),
    })
    .end(content);
}

function routesOf(options: ConnectorBridgeOptions): Map<string, Route> {
  const { mail, relogin, provideLearningGuide, approvals, conversationOf, askUser } = options;
  let isAsking = false;
  /** One question at a time, so that a loop cannot bury the user in them. A caller that has gone sends nothing. */
  const askOnce =
    (signal: AbortSignal): ApproveSend =>
    async (account, message) => {
      if (isAsking)
        throw new Error("not asked: another mail waits for the user's answer. Send one at a time");
      isAsking = true;
      try {
        return (await askUser(account, message)) && !signal.aborted;
      } finally {
        isAsking = false;
      }
    };

  const mailRoute =
    (action: MailAction): Route =>
    ({ body: given, signal }) => {
      const { accountId, id, message, reader } = fieldsOf(given);
      // A file that lists the recipients is read once, so that nobody gets what was approved for others.
      const body = {
        ...fieldsOf(given),
        ...(action === "send"
          ? { message: sentFieldsOf(message) }
          : { reader: conversationOf(textOf(reader)) }),
      };
      if (mail.accounts.getAccount(plainText(accountId ?? id))?.enabled === false)
        return refusal("ACCOUNT_DISABLED");
      const card = action === "send" ? approvals.take(body) : null;
      const approve: ApproveSend = async (account, message) => {
        const shownAt = card?.shownAt ?? Date.now();
        if (!card && !(await askOnce(signal)(account, message))) return false;
        assertFilesUnchanged(message, shownAt);
        return true;
      };
      return mail.runMailAction(action, body, approve, signal, card?.sender);
    };

  return new Map<string, Route>([
    [MAIL_ROUTES.accounts, () => ({ ok: true, accounts: mail.accounts.listAccountsPublic() })],
    ...(["test", "search", "read", "send"] as const).map(
      (action) => [MAIL_ROUTES[action], mailRoute(action)] as const,
    ),
    [ATTACHMENT_ROUTE, mailRoute("attachment")],
    [RELOGIN_ROUTE, ({ body }) => relogin(body)],
    [LEARNING_GUIDE_ROUTE, ({ body }) => provideLearningGuide(textOf(fieldsOf(body).sessionId))],
  ]);
}
