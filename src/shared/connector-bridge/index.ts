/* The way by which tool servers and skill scripts reach the main process, which alone holds the user's secrets. */

export const BRIDGE_URL_VARIABLE = "TOVIX_CONNECTOR_BRIDGE_URL";
export const BRIDGE_TOKEN_VARIABLE = "TOVIX_CONNECTOR_BRIDGE_TOKEN";

export const MAIL_ROUTES = {
  accounts: "/v1/mail/accounts",
  test: "/v1/mail/test",
  search: "/v1/mail/search",
  read: "/v1/mail/read",
  send: "/v1/mail/send",
} as const;

/** Answers the bytes of one attachment, or a record that says why not. */
export const ATTACHMENT_ROUTE = "/v1/mail/attachment";
/** Beside the bytes: the attachment's name, percent-encoded. */
export const ATTACHMENT_NAME_HEADER = "x-attachment-name";

export const RELOGIN_ROUTE = "/v1/web-system/relogin";
/** Answers where the guide lies by which the agent learns a web system. */
export const LEARNING_GUIDE_ROUTE = "/v1/web-system/learning-guide";

export type MailRoute = keyof typeof MAIL_ROUTES;

/** The address and the options of one request, as `fetch` takes them. */
export type BridgeRequest = (
  route: string,
  payload: object,
) => [url: string, options: { method: "POST"; headers: Record<string, string>; body: string }];

/** Null when the environment names no bridge. */
export function bridgeRequestOf(env: Readonly<Record<string, string | undefined>>): BridgeRequest | null {
  const url = env[BRIDGE_URL_VARIABLE];
  const token = env[BRIDGE_TOKEN_VARIABLE];
  if (!url || !token) return null;
  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  return (route, payload) => [`${url}${route}`, { method: "POST", headers, body: JSON.stringify(payload) }];
}

/** The answer to a send whose outcome nobody knows. It must not read as a failure, which invites a second copy. */
export const unconfirmedSend = (cause: string) =>
  ({
    ok: false,
    error: "SEND_UNCONFIRMED",
    message: `The message may have been sent: no confirmation came (${cause}). Tell the user so, and do not send it again unless they ask for that. It may have gone out even if the folder for sent mail has no copy.`,
  }) as const;
