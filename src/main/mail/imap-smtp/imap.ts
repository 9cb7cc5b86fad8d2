import { type FetchMessageObject, ImapFlow, type MessageAddressObject, type SearchObject } from "imapflow";
import type { MailQuery } from "../types.ts";
import { type ConnectionOptions, type Login, needsUpgrade, throughProxy, whyRefused } from "./connection.ts";

/** Large enough for few round trips, small enough to be parsed without a pause that the page would feel. */
const DOWNLOAD_PIECE_BYTES = 128 * 1024;
const MAX_NAMED_FOLDERS = 100;

export const testImapConnection = (login: Login, options: ConnectionOptions) =>
  inMailbox(login, "INBOX", options, async () => ({ mailbox: "INBOX" }));

/** Newest first. Fetches no bodies. */
export function searchImapMessages(login: Login, query: MailQuery, options: ConnectionOptions) {
  const { mailbox, limit } = query;
  return inMailbox(login, mailbox, options, async (client) => {
    const found = await client.search(buildSearchQuery(query), { uid: true });
    // The library answers false for a search that failed, which must not read as "no such mail".
    if (!Array.isArray(found)) throw new Error("the mail server did not carry out the search");
    const uids = found.slice(-limit);
    const fetched = uids.length
      ? await client.fetchAll(uids, { envelope: true, size: true }, { uid: true })
      : [];
    return { mailbox, messages: fetched.sort((one, other) => other.uid - one.uid).map(envelopeOf) };
  });
}

export async function readImapMessage(login: Login, query: MailQuery, options: ConnectionOptions) {
  const { mailbox } = query;
  const uid = Number(query.uid);
  if (!Number.isSafeInteger(uid) || uid < 1) throw new Error("message uid is required");
  const { parseMessage } = await import("./parse-message.ts");
  return inMailbox(login, mailbox, options, async (client) => {
    const source = await client.download(String(uid), undefined, {
      uid: true,
      chunkSize: DOWNLOAD_PIECE_BYTES,
    });
    if (!source.content) throw new Error(`message not found: ${uid}`);
    const size = source.meta.expectedSize ?? 0;
    return { mailbox, message: { uid, size, ...(await parseMessage(source.content)) } };
  });
}

/** Each operation has a connection of its own. The mailbox is opened for reading, so no message is marked as seen. */
const inMailbox = <Result>(
  login: Login,
  mailbox: string,
  options: ConnectionOptions,
  work: (client: ImapFlow) => Promise<Result>,
): Promise<Result> =>
  throughProxy(login.imap, options, async (way) => {
    const client = createClient(login, way);
    // The library tells of a broken socket by an event. Without a listener that would end the process.
    const broken = new Promise<never>((_resolve, reject) => client.on("error", reject));
    const operate = async () => {
      await client.connect();
      await client.mailboxOpen(mailbox, { readOnly: true }).catch((error) => nameFolders(client, error));
      return work(client);
    };
    try {
      return await Promise.race([broken, operate()]);
    } finally {
      const close = () => client.close();
      if (client.usable) client.logout().then(close, close);
      else close();
    }
  });

/** Servers call their folders by names of their own, in many languages. Only from here can the agent learn them. */
async function nameFolders(client: ImapFlow, error: unknown): Promise<never> {
  const folders = await client.list().catch(() => []);
  if (folders.length === 0) throw error;
  const names = folders.slice(0, MAX_NAMED_FOLDERS).map(({ path, specialUse }) => {
    return specialUse ? `${path} (${specialUse})` : path;
  });
  throw new Error(`${whyRefused(error)} The folders are: ${names.join(", ")}`);
}

function createClient({ account, secret, imap }: Login, { timeoutMs, ca, proxy }: ConnectionOptions) {
  return new ImapFlow({
    ...{ host: imap.host, port: imap.port, secure: imap.secure, proxy },
    ...(needsUpgrade(imap) && { doSTARTTLS: true }),
    ...(ca && { tls: { ca } }),
    auth: { user: account, pass: secret },
    ...{ logger: false, disableAutoIdle: true },
    ...{ connectionTimeout: timeoutMs, greetingTimeout: timeoutMs, socketTimeout: timeoutMs },
  });
}

function buildSearchQuery({ unread, since, from, subject, text }: MailQuery): SearchObject {
  const criteria = {
    ...(unread && { seen: false }),
    ...(since && { since }),
    ...(from && { from }),
    ...(subject && { subject }),
    ...(text && { text }),
  };
  return Object.keys(criteria).length ? criteria : { all: true };
}

function envelopeOf({ uid, size = 0, envelope }: FetchMessageObject) {
  return {
    uid,
    size,
    date: new Date(envelope?.date ?? Number.NaN).toJSON() ?? "",
    subject: envelope?.subject ?? "",
    from: spell(envelope?.from),
    to: spell(envelope?.to),
    messageId: envelope?.messageId ?? "",
  };
}

const spell = (addresses: readonly MessageAddressObject[] = []): string =>
  addresses
    .map(({ name, address = "" }) => (name ? `${name} <${address}>` : address))
    .filter(Boolean)
    .join(", ");
