/*
 * Checks a mail connector spec and builds the playbook object from it. checkSpec normalises the
 * values and throws at the first broken rule; buildMailPlaybook then places them beside the fixed
 * list of actions. The playbook takes named values only and never copies the spec whole, so
 * unknown members do not reach it.
 */
import { fieldsOf, isPlainRecord, listOf, plainText } from "../../shared/values/index.ts";

const SECRET_MEMBERS = ["password", "token", "apiKey", "api_key", "refreshToken", "accessToken"];
/**
 * The usual ports for TLS from the first byte, in line with `secure` being on by default.
 */
const DEFAULT_PORTS = { imap: 993, smtp: 465 };

const OAUTH_NOTES =
  "OAuth tokens are stored by the application/keychain. They are never written into this playbook.";
const MICROSOFT = {
  type: "oauth2",
  scopes: ["Mail.Read", "Mail.ReadWrite", "Mail.Send"],
  notes: OAUTH_NOTES,
};
/**
 * The keys are also the list of accepted providers: a name without an entry is refused.
 */
const AUTH_BY_PROVIDER = new Map([
  [
    "gmail",
    { type: "oauth2", scopes: ["gmail.readonly", "gmail.compose", "gmail.send"], notes: OAUTH_NOTES },
  ],
  ["outlook", MICROSOFT],
  ["microsoft-365", MICROSOFT],
  [
    "imap-smtp",
    {
      type: "password",
      scopes: ["imap.read", "smtp.send"],
      notes: "Use an app password/token stored outside the playbook.",
    },
  ],
]);

/**
 * Each row is widened to a full action record. Reading needs no confirmation, a draft needs
 * review, and sending, archiving and deleting need an explicit yes. The records are made once and
 * shared by all playbooks, so changing one changes it everywhere.
 */
const ACTIONS = [
  ["mail.search", "Search mail", "read", "none"],
  ["mail.read", "Read mail", "read", "none"],
  ["mail.summarize", "Summarize mail", "read", "none"],
  ["mail.find_attachments", "Find attachments", "read", "none"],
  ["mail.draft_reply", "Draft reply", "prepare", "review"],
  ["mail.send", "Send mail", "submit", "explicit"],
  ["mail.archive", "Archive mail", "destructive", "explicit"],
  ["mail.delete", "Delete mail", "destructive", "explicit"],
].map(([action, title, risk, confirmation]) => ({
  ...{ action, title, risk, confirmation, connectorKind: "mail" },
  ...{ intentExamples: [], steps: [], selectors: [], paramsSchema: {}, resultSchema: {} },
}));

/**
 * Folds line breaks and runs of spaces into single spaces, so that a value fits on one line.
 */
const line = (value: unknown) => plainText(value).replace(/\s+/g, " ").trim();

/** Throws for the first broken rule of the spec. */
export function buildMailPlaybook(spec: unknown, createdAt: string) {
  const { id, name, provider, account, auth, imap, smtp } = checkSpec(spec);
  // An address derived from the provider, such as `gmail.mail.local`, and the only allowed domain.
  const host = `${provider}.mail.local`;
  const connector = {
    ...{ schemaVersion: 1, id: `${id}-mail`, name: `${name} Mail`, kind: "mail" },
    description: `Mail connector for ${account}.`,
    capabilities: ACTIONS.map(({ action }) => action),
    auth,
    allowRemoteConfig: true,
    metadata: { provider, account, imap, smtp },
  };
  return {
    ...{ schemaVersion: 1, id, name, description: `${name} mail connector for ${account}.` },
    ...{ baseUrl: `https://${host}`, allowedDomains: [host], connector, actions: ACTIONS, createdAt },
  };
}

function checkSpec(value: unknown) {
  const spec = fieldsOf(value);
  // Comes first, so a spec with both a token and a bad id is refused for the token.
  const secret = SECRET_MEMBERS.find((member) => spec[member]);
  if (secret) throw new Error(`Do not store ${secret}; use secretRefs instead`);
  const id = line(spec.id).toLowerCase();
  // Two to 64 characters, beginning with a letter. "Work" has become "work" by now; "1" fails.
  if (!/^[a-z][a-z0-9-]{1,63}$/.test(id)) throw new Error("id is invalid");
  // A missing name falls back to the id, but one made of spaces does not and is refused below.
  const name = line(spec.name || id);
  if (!name) throw new Error("name is required");
  const provider = line(spec.provider || "imap-smtp").toLowerCase();
  const signIn = AUTH_BY_PROVIDER.get(provider);
  if (!signIn) throw new Error(`provider is invalid: ${provider}`);
  const account = line(spec.account);
  if (!account.includes("@")) throw new Error("account must be an email address");
  const secretRefs = listOf(spec.secretRefs).map(line).filter(Boolean);
  if (!secretRefs.length)
    throw new Error("secretRefs must contain at least one keychain/app secret reference");
  const imap = checkEndpoint("imap", spec.imap);
  const smtp = checkEndpoint("smtp", spec.smtp);
  // Other providers may leave these out and then carry null.
  if (provider === "imap-smtp" && !(imap && smtp))
    throw new Error("imap-smtp provider requires imap and smtp settings");
  const auth = { type: signIn.type, secretRefs, scopes: signIn.scopes, notes: signIn.notes };
  return { id, name, provider, account, auth, imap, smtp };
}

function checkEndpoint(name: keyof typeof DEFAULT_PORTS, endpoint: unknown) {
  if (!isPlainRecord(endpoint)) return null;
  const host = line(endpoint.host);
  if (!host) throw new Error(`${name}.host is required`);
  // A port of 0 or empty text takes the default, and "993" becomes a number; 70000 is refused.
  const port = Number(endpoint.port || DEFAULT_PORTS[name]);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error(`${name}.port is invalid`);
  return { host, port, secure: endpoint.secure !== false };
}
