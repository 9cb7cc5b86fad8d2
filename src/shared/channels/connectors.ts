import type { LooseRecord } from "../values/index.ts";
import { call, plain } from "./member.ts";
import type { Refusal } from "./result.ts";

/** These channels say what went wrong in `message`. */
type ConnectorResult<Fields extends object, Code extends string = string> =
  ({ ok: true } & Fields) | (Refusal<Code> & { message?: string });

/** `ok` tells whether there was something to remove; the list is what is left either way. */
type RemovalAnswer<Fields extends object> = { ok: boolean } & Fields;

/** How to renew the login of a web system. */
export interface ConnectorPlaybook {
  id: string;
  name: string;
  [field: string]: unknown;
}

export interface MailServer {
  host: string;
  port: number;
  secure: boolean;
}

export type MailProvider = "imap-smtp" | "gmail" | "outlook" | "microsoft-365";

export interface MailAccount {
  id: string;
  provider: MailProvider;
  label: string;
  /** The address. */
  account: string;
  status: string;
  secretSet: boolean;
  imap?: MailServer;
  smtp?: MailServer;
  [field: string]: unknown;
}

export interface MailAccountInput {
  /** Names the account to change; without it a new one is added. */
  id?: string;
  provider: MailProvider;
  label?: string;
  account: string;
  /** Empty keeps the stored one. */
  secret?: string;
  imap?: Partial<MailServer>;
  smtp?: Partial<MailServer>;
  oauth?: { clientId: string; tenantId?: string };
}

export interface MailAutoconfig {
  provider: "imap-smtp";
  domain: string;
  source: "builtin" | "ispdb" | "guess";
  oauthProvider?: string | null;
  imap: MailServer;
  smtp: MailServer;
  secretKind: "password" | "app-password";
  guidance?: { text: string; url: string } | null;
}

/** A stored login of a web site; its password never leaves the main process. */
export interface WebCredential {
  id: string;
  domain: string;
  loginUrl: string;
  username: string;
  secretSet: boolean;
  updatedAt: string;
}

type MailRequest = { id: string; query?: LooseRecord };

export const connectorMembers = {
  listConnectors: call<ConnectorResult<{ playbooks: ConnectorPlaybook[] }>>("connectors:list-playbooks"),
  saveConnectorPlaybook: call<
    [playbook: LooseRecord],
    ConnectorResult<{ playbook: ConnectorPlaybook }, "INVALID_PLAYBOOK">
  >("connectors:save-playbook", plain),
  removeConnectorPlaybook: call<[id: string], RemovalAnswer<object>>("connectors:remove-playbook", plain),

  listMailAccounts: call<ConnectorResult<{ accounts: MailAccount[] }>>("mail-accounts:list"),
  autodiscoverMailAccount: call<
    [email: string],
    ConnectorResult<{ config: MailAutoconfig }, "INVALID_EMAIL" | "AUTODISCOVER_FAILED">
  >("mail-accounts:autodiscover", plain),
  saveMailAccount: call<
    [account: MailAccountInput],
    ConnectorResult<{ account: MailAccount }, "INVALID_ACCOUNT">
  >("mail-accounts:save", plain),
  removeMailAccount: call<[id: string], RemovalAnswer<{ accounts: MailAccount[] }>>(
    "mail-accounts:remove",
    plain,
  ),
  testMailAccount: call<
    [id: string],
    ConnectorResult<{ result: LooseRecord }, "NOT_FOUND" | "OAUTH_NOT_CONNECTED" | "CONNECTION_FAILED">
  >("mail-accounts:test", plain),
  /** Opens the provider's consent page and waits for the user's decision. */
  authorizeMailAccount: call<
    [id: string],
    ConnectorResult<
      { account: MailAccount },
      "NOT_FOUND" | "NOT_OAUTH_ACCOUNT" | "OAUTH_NOT_CONFIGURED" | "OAUTH_FAILED"
    >
  >("mail-accounts:oauth-start", plain),
  searchMailAccount: call<[request: MailRequest], ConnectorResult<LooseRecord>>(
    "mail-accounts:search",
    plain,
  ),
  readMailAccountMessage: call<[request: MailRequest], ConnectorResult<LooseRecord>>(
    "mail-accounts:read",
    plain,
  ),
  /** Refused unless `confirmed` is true. */
  sendMailAccount: call<
    [request: { id: string; message: LooseRecord; confirmed: boolean }],
    ConnectorResult<LooseRecord>
  >("mail-accounts:send", plain),

  listWebCredentials: call<ConnectorResult<{ credentials: WebCredential[] }>>("web-credentials:list"),
  /** An empty password keeps the stored one. */
  saveWebCredential: call<
    [credential: { domain: string; loginUrl?: string; username?: string; password?: string }],
    ConnectorResult<{ credential: WebCredential }, "INVALID_CREDENTIAL">
  >("web-credentials:save", plain),
  removeWebCredential: call<[domainOrId: string], RemovalAnswer<{ credentials: WebCredential[] }>>(
    "web-credentials:remove",
    plain,
  ),
};
