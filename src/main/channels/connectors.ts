/*
 * Serves the settings and actions for connector playbooks, mail accounts and web credentials. Each
 * request is declared with the shape of its arguments and handed to the matching store or to the
 * mail service. Expected failures come back as answers with a code: refusing turns what a save, a
 * removal of a playbook or an authorization throws into one, while lookups and state checks answer
 * before any work starts. Mail actions share one path, which looks the account up first.
 */
import { z } from "zod";
import { assistantMembers } from "../../shared/channels/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { storageFailureOf } from "../base/index.ts";
import type { ConnectorStore } from "../connectors/index.ts";
import { describeMailFailure, type Mail, type MailAction } from "../mail/index.ts";
import type { WebCredentialStore } from "../web-systems/index.ts";
import { fields, record, serve, text } from "./serve.ts";

export interface ConnectorChannelContext {
  readonly channels: Pick<ShellChannels, "handle">;
  readonly mail: Mail;
  readonly playbooks: ConnectorStore;
  readonly webCredentials: WebCredentialStore;
}

const NOT_FOUND = { ok: false, error: "NOT_FOUND" } as const;

/** A failure of the storage goes on to `serve`, which answers its code. */
async function refusing<const Code extends string, const Answer>(
  error: Code,
  work: () => Answer | Promise<Answer>,
) {
  // The await keeps a rejected promise inside this try; returned bare, it would pass the catch by.
  // Work that throws at once is caught as well, since it is called here.
  try {
    return await work();
  } catch (failure) {
    if (storageFailureOf(failure)) throw failure;
    // The description is spread last, so a field it shares with the answer would win over the one
    // set before it.
    return { ok: false as const, error, ...describeMailFailure(failure) };
  }
}

/** The page gets public views only: no password and no token crosses to it. */
export function registerConnectorHandlers(context: ConnectorChannelContext): void {
  servePlaybooks(context);
  serveAccounts(context);
  serveMailActions(context);
  serveWebCredentials(context);
}

function serveWebCredentials({ channels, webCredentials }: ConnectorChannelContext): void {
  const members = assistantMembers;
  const credentials = () => webCredentials.listCredentialsPublic();
  serve(channels, members.listWebCredentials, []).with(() => ({ ok: true, credentials: credentials() }));
  // The input is taken as unknown and left to the store to judge; what the store throws is
  // answered as INVALID_CREDENTIAL.
  serve(channels, members.saveWebCredential, [z.unknown()]).with((input) =>
    refusing("INVALID_CREDENTIAL", async () => ({
      ok: true,
      credential: await webCredentials.saveCredential(fieldsOf(input)),
    })),
  );
  // The order of the two fields matters: the deletion runs first, so the list already lacks the
  // removed credential. When nothing was removed, ok is false and the list still comes along.
  serve(channels, members.removeWebCredential, [text]).with((domainOrId) => ({
    ok: webCredentials.deleteCredential(domainOrId),
    credentials: credentials(),
  }));
}

function servePlaybooks({ channels, playbooks }: ConnectorChannelContext): void {
  const members = assistantMembers;
  serve(channels, members.listConnectors, []).with(async () => ({
    ok: true,
    playbooks: await playbooks.listPlaybooksPublic(),
  }));
  // A missing or null input becomes an empty object, so the store gets something to check.
  serve(channels, members.saveConnectorPlaybook, [z.unknown()]).with((input) =>
    refusing("INVALID_PLAYBOOK", () => ({ ok: true, playbook: playbooks.savePlaybook(input ?? {}) })),
  );
  serve(channels, members.removeConnectorPlaybook, [text]).with((id) =>
    refusing("INVALID_PLAYBOOK", () => ({ ok: playbooks.removePlaybook(id) })),
  );
}

function serveAccounts({ channels, mail }: ConnectorChannelContext): void {
  const members = assistantMembers;
  const { accounts } = mail;
  serve(channels, members.listMailAccounts, []).with(() => ({
    ok: true,
    accounts: accounts.listAccountsPublic(),
  }));
  serve(channels, members.autodiscoverMailAccount, [text]).with(async (address) => {
    const config = await mail.autodiscover(address);
    // No configuration is answered as a bad address; there is no separate code for a search
    // without a result.
    return config ? { ok: true, config } : { ok: false, error: "INVALID_EMAIL" };
  });
  serve(channels, members.saveMailAccount, [z.unknown()]).with((input) =>
    refusing("INVALID_ACCOUNT", async () => ({ ok: true, account: await accounts.saveAccount(input ?? {}) })),
  );
  // As with the credentials, the account is removed before the list is read.
  serve(channels, members.removeMailAccount, [text]).with((id) => ({
    ok: accounts.removeAccount(id),
    accounts: accounts.listAccountsPublic(),
  }));
  // The checks go from the account to its kind to its client id, so each refusal names the first
  // thing that is missing. They stand outside refusing, which covers only the authorization
  // itself.
  serve(channels, members.authorizeMailAccount, [text]).with((id) => {
    const account = accounts.getAccount(id);
    if (!account) return NOT_FOUND;
    if (account.authType !== "oauth2") return { ok: false, error: "NOT_OAUTH_ACCOUNT" };
    if (!account.oauth.clientId)
      return { ok: false, error: "OAUTH_NOT_CONFIGURED", message: "OAuth Client ID is required." };
    return refusing("OAUTH_FAILED", async () => ({ ok: true, account: await mail.authorize(account) }));
  });
}

function serveMailActions({ channels, mail }: ConnectorChannelContext): void {
  const members = assistantMembers;
  /** What the page confirms, the user has confirmed. */
  const run = async (action: MailAction, request: { id: string }) =>
    mail.accounts.getAccount(request.id) ? mail.runMailAction(action, request, async () => true) : NOT_FOUND;

  serve(channels, members.testMailAccount, [text]).with(async (id) => {
    const account = mail.accounts.getAccount(id);
    if (!account) return NOT_FOUND;
    // An OAuth account that is not connected is answered here, before any connection is tried,
    // with a message that says what to do about it.
    if (account.authType === "oauth2" && account.status !== "connected") {
      const message = "OAuth provider is configured but not connected yet.";
      return { ok: false, error: "OAUTH_NOT_CONNECTED", message };
    }
    const result = await run("test", { id });
    // The error is written after the spread, so whatever code the failed test brought is replaced
    // by CONNECTION_FAILED while its other fields stay.
    return result.ok ? { ok: true, result } : { ...result, error: "CONNECTION_FAILED" };
  });
  // Search and read take the same shape: the id is required, the query may be left out.
  const querying = fields({ id: text, query: record.optional() });
  serve(channels, members.searchMailAccount, [querying]).with((request) => run("search", request));
  serve(channels, members.readMailAccountMessage, [querying]).with((request) => run("read", request));
  // Only the id is required; confirmed may hold any value or be absent.
  const sending = fields({ id: text, message: record.optional(), confirmed: z.unknown().optional() });
  serve(channels, members.sendMailAccount, [sending]).with((request) => run("send", request));
}
