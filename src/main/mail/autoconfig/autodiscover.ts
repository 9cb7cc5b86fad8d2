/*
 * Turns a mail address into the settings for reading and sending its mail. The domain alone
 * decides, and nothing else of the address goes into the request. A listed domain needs no request
 * at all, and a database that fails counts as one that knows nothing, so the lookup ends in a
 * guess and not in an error. No server is contacted here to see whether the settings work.
 */
import { domainOf } from "../../../shared/addresses/index.ts";
import type { MailAutoconfig, MailEndpoint } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { Fetch } from "../types.ts";
import TABLE from "./providers.json" with { type: "json" };

type Servers = Pick<MailAutoconfig, "imap" | "smtp">;

const ISPDB = "https://autoconfig.thunderbird.net/v1.1/";
const ISPDB_TIMEOUT_MS = 4000;

/** The servers of an address: from our table, else from the public database, else guessed. Null without a domain. */
export async function autodiscover(address: string, fetch: Fetch): Promise<MailAutoconfig | null> {
  const domain = domainOf(address);
  if (!domain.includes(".")) return null;
  const known = lookupBuiltin(domain);
  if (known) return known;
  const found = await fetchIspdb(domain, fetch);
  return {
    ...{ provider: "imap-smtp", domain, source: found ? "ispdb" : "guess", oauthProvider: null },
    ...(found ?? overTls(`imap.${domain}`, `smtp.${domain}`)),
    secretKind: "password",
    guidance: null,
  };
}

const overTls = (imap: string, smtp: string): Servers => ({
  imap: { host: imap, port: 993, secure: true },
  smtp: { host: smtp, port: 465, secure: true },
});

const rowOf = (domain: string) => TABLE.providers.find(({ domains }) => domains.includes(domain));

/** Whether the table knows it as one where anybody gets an address. */
export const isProvider = (domain: string): boolean => rowOf(domain) !== undefined;

/**
 * The order of the spreads matters: for a row with `startTls`, port 587 replaces the 465 that
 * `overTls` has just set. IMAP stays at 993.
 */
function lookupBuiltin(domain: string): MailAutoconfig | null {
  const row = rowOf(domain);
  if (!row) return null;
  const guidance = Object.values(TABLE.guidance).find(({ id }) => id === row.guidance) ?? null;
  return {
    ...{ provider: "imap-smtp", domain, source: "builtin", oauthProvider: row.oauthProvider ?? null },
    ...overTls(row.imap, row.smtp),
    ...(row.startTls && { smtp: { host: row.smtp, port: 587, secure: false } }),
    secretKind: guidance ? "app-password" : "password",
    guidance,
  };
}

async function fetchIspdb(domain: string, fetch: Fetch): Promise<Servers | null> {
  try {
    const signal = AbortSignal.timeout(ISPDB_TIMEOUT_MS);
    const answer = await fetch(`${ISPDB}${encodeURIComponent(domain)}`, { signal });
    // A status such as 404 gives null like a failed request, but without a line in the log.
    return answer.ok ? parseIspdbXml(await answer.text()) : null;
  } catch (error) {
    getLogger("mail").info("the database of mail servers did not answer: %s", errorMessage(error));
    return null;
  }
}

function parseIspdbXml(xml: string): Servers | null {
  const imap = serverIn(xml, "imap");
  const smtp = serverIn(xml, "smtp");
  // Half an answer is dropped, so found servers are never mixed with guessed ones.
  return imap && smtp ? { imap, smtp } : null;
}

function serverIn(xml: string, type: string): MailEndpoint | null {
  const element = "(?:incoming|outgoing)Server";
  // The first entry of the type wins. The `s` flag lets its content span lines, and the lazy group
  // ends at the nearest closing tag.
  const content = new RegExp(`<${element}[^>]*type="${type}"[^>]*>(.*?)</${element}>`, "is").exec(xml)?.[1];
  const field = (name: string) => new RegExp(`<${name}>([^<]*)<`, "i").exec(content ?? "")?.[1]?.trim() ?? "";
  const host = field("hostname");
  if (!host || !/^\d+$/.test(field("port"))) return null;
  // STARTTLS and plain both give false. For IMAP, `needsUpgrade` then demands STARTTLS, except on
  // the local machine.
  return { host, port: Number(field("port")), secure: field("socketType").toUpperCase() === "SSL" };
}
