import type { LooseRecord } from "../values/index.ts";
import { call, plain } from "./member.ts";
import type { Refusal } from "./result.ts";

/** These channels say what went wrong in `message`. */
type ConnectorResult<Fields extends object, Code extends string = string> =
  ({ ok: true } & Fields) | (Refusal<Code> & { message?: string; reason?: MailFailureReason });

/** `ok` tells whether there was something to remove; the list is what is left either way. */
type RemovalAnswer<Fields extends object> = { ok: boolean } & Fields;

/** How the workbench may act on one outside system. */
export interface ConnectorPlaybook {
  id: string;
  name: string;
  [field: string]: unknown;
}

export interface MailEndpoint {
  host: string;
  port: number;
  secure: boolean;
}

export type MailProvider = "imap-smtp" | "gmail" | "outlook" | "microsoft-365";

interface MailAccountBasics {
  id: string;
  label: string;
  /** The address. */
  account: string;
  createdAt: string;
  updatedAt: string;
  /** The agent is not served by an account that is not. */
  enabled: boolean;
  metadata: LooseRecord;
  /** What recipients see beside the address; empty for nothing. */
  senderName: string;
  /** An account with a password is untested after each save; a test makes it "connected" or "failed". */
  status: "connected" | "untested" | "failed" | "configured" | "needs-config";
  secretSet: boolean;
}

/** Holds no secret and no token. */
export type PublicMailAccount =
  | (MailAccountBasics & {
      provider: "imap-smtp";
      authType: "password";
      imap: MailEndpoint;
      smtp: MailEndpoint;
    })
  | (MailAccountBasics & {
      provider: Exclude<MailProvider, "imap-smtp">;
      authType: "oauth2";
      oauth: { clientId: string; tenantId: string; redirectUri: string; scopes: string[] };
      /** When the last token was received. */
      connectedAt: string | null;
    });

/** What the user can mend. The page has a sentence for each. */
export type MailFailureReason =
  | "address"
  | "secret"
  | "host"
  | "port"
  | "keyStore"
  | "login"
  | "unreachable"
  | "certificate"
  | "tls"
  | "consent";

export interface MailAccountInput {
  /** Names the account to change; without it a new one is added. */
  id?: string;
  provider: MailProvider;
  label?: string;
  account: string;
  /** Empty keeps the stored one, as for the secrets. */
  senderName?: string;
  secret?: string;
  imap?: Partial<MailEndpoint>;
  smtp?: Partial<MailEndpoint>;
  oauth?: { clientId: string; clientSecret?: string; tenantId?: string };
}

export interface MailAutoconfig {
  provider: "imap-smtp";
  domain: string;
  source: "builtin" | "ispdb" | "guess";
  oauthProvider?: string | null;
  imap: MailEndpoint;
  smtp: MailEndpoint;
  secretKind: "password" | "app-password";
  guidance?: { id: string; text: string; url: string } | null;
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
  removeConnectorPlaybook: call<
    [id: string],
    RemovalAnswer<object> | ConnectorResult<object, "INVALID_PLAYBOOK">
  >("connectors:remove-playbook", plain),

  listMailAccounts: call<ConnectorResult<{ accounts: PublicMailAccount[] }>>("mail-accounts:list"),
  autodiscoverMailAccount: call<
    [email: string],
    ConnectorResult<{ config: MailAutoconfig }, "INVALID_EMAIL" | "AUTODISCOVER_FAILED">
  >("mail-accounts:autodiscover", plain),
  saveMailAccount: call<
    [account: MailAccountInput],
    ConnectorResult<{ account: PublicMailAccount }, "INVALID_ACCOUNT">
  >("mail-accounts:save", plain),
  removeMailAccount: call<[id: string], RemovalAnswer<{ accounts: PublicMailAccount[] }>>(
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
      { account: PublicMailAccount },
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
