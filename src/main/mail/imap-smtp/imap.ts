import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import {
  type FetchMessageObject,
  ImapFlow,
  type MessageAddressObject,
  type MessageStructureObject,
  type SearchObject,
} from "imapflow";
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import { mailTime } from "../../../shared/calendar/index.ts";
import { createAttachmentNames, isSameName } from "../attachments.ts";
import { threadAfter } from "../composition.ts";
import { type FetchedAttachment, holdsWords, type MailQuery, MORE_FOUND, type Thread } from "../types.ts";
import { type ConnectionOptions, type Login, needsUpgrade, throughProxy, whyRefused } from "./connection.ts";
import { fewAtOnce } from "./few-at-once.ts";
import type { SentCopy } from "./unfiled-copies.ts";

/** Large enough for few round trips, small enough to be parsed without a pause that the page would feel. */
const DOWNLOAD_PIECE_BYTES = 128 * 1024;
const MAX_NAMED_FOLDERS = 100;
/** Farther from the first and last moment that is searched, no time zone matters. */
const EDGE_MS = 2 * 24 * 60 * 60_000;
/** Servers refuse longer commands. */
const NAMED_AT_ONCE = 500;
/** Servers take a mail without a date for one of the year 1970. */
const FIRST_DATE = new Date("1971-01-02");
const ANSWERED = "\\Answered";
/** How long a provider may take to file a sent message itself. */
const PROVIDER_FILING_MS = 2_000;

export const testImapConnection = (login: Login, options: ConnectionOptions) =>
  inMailbox(login, "INBOX", options, async () => ({ mailbox: "INBOX" }));

/** Newest first. Fetches no bodies. */
export function searchImapMessages(login: Login, query: MailQuery, options: ConnectionOptions) {
  const { mailbox, limit } = query;
  return inMailbox(login, mailbox, options, async (client) => {
    const found = await withOtherSpellings(client, query, await findUids(client, query));
    const fetched = await client.fetchAll(
      found.slice(-limit),
      {
        ...{ envelope: true, size: true, flags: true, internalDate: true, bodyStructure: true },
        headers: ["date"],
      },
      { uid: true },
    );
    const messages: ReturnType<typeof envelopeOf>[] = [];
    for (const message of fetched.sort((one, other) => other.uid - one.uid))
      messages.push(await readable(client, envelopeOf(message)));
    return {
      ...{ mailbox, total: found.length, messages },
      ...(found.length > limit && { more: MORE_FOUND }),
      // A search covers one folder, and many people file their mail: what was found here may not be what is looked for.
      folders: (await listFolders(client)).map(({ path }) => path),
    };
  });
}

/**
 * By when it was sent too: a mailbox that was copied from another provider may have got all of its mail today. And by when it came, since
 * a sender's clock may be wrong.
 */
async function findUids(client: ImapFlow, query: MailQuery): Promise<number[]> {
  if (!query.since && !query.before) return search(client, buildSearchQuery(query));
  const received = await findBetween(client, query, {
    criteria: (since, before) => ({ ...(since && { since }), ...(before && { before }) }),
    dateOf: ({ internalDate }) => internalDate,
  });
  const sent = await findBetween(client, query, {
    criteria: (sentSince, sentBefore) => ({
      sentSince: sentSince ?? FIRST_DATE,
      ...(sentBefore && { sentBefore }),
    }),
    dateOf: ({ envelope }) => envelope?.date ?? FIRST_DATE,
  });
  return [...new Set([...received, ...sent])].sort((one, other) => one - other);
}

/**
 * Servers compare letter by letter, and many people leave out accents and hamzas. So where there is room for more, the newest messages
 * are looked through here too, by what a list shows of them.
 */
async function withOtherSpellings(client: ImapFlow, query: MailQuery, found: number[]): Promise<number[]> {
  const { from, subject, text, limit } = query;
  const hasWords = [from, subject, text].some((words) => /\p{L}/u.test(words) && !words.includes("@"));
  if (!hasWords || found.length >= limit) return found;
  const all = await findUids(client, { ...query, from: "", subject: "", text: "" });
  const newest = all.filter((uid) => !found.includes(uid)).slice(-NAMED_AT_ONCE);
  if (newest.length === 0) return found;
  const alike = (await client.fetchAll(newest, { envelope: true }, { uid: true })).filter(({ envelope }) => {
    const [title, sender, recipients] = [envelope?.subject ?? "", spell(envelope?.from), spell(envelope?.to)];
    return (
      holdsWords(from, sender) && holdsWords(subject, title) && holdsWords(text, title, sender, recipients)
    );
  });
  return [...found, ...alike.map(({ uid }) => uid)].sort((one, other) => one - other);
}

interface Dates {
  criteria(since: Date | null, before: Date | null): SearchObject;
  dateOf(message: FetchMessageObject): Date | string | undefined;
}

/** Many servers search by whole days of UTC, so mail of the days beside those that were asked for comes too. */
async function findBetween(client: ImapFlow, query: MailQuery, { criteria, dateOf }: Dates) {
  const { since, before } = query;
  const find = (from: Date | null, to: Date | null) =>
    search(client, { ...buildSearchQuery(query), ...criteria(from, to) });
  const found = await find(since, before);
  const moved = (date: Date | null, by: number) => date && new Date(date.getTime() + by);
  const inner = new Set(await find(moved(since, EDGE_MS), moved(before, -EDGE_MS)));
  const atEdges = found.filter((uid) => !inner.has(uid));
  const outside = new Set<number>();
  for (let start = 0; start < atEdges.length; start += NAMED_AT_ONCE) {
    const named = atEdges.slice(start, start + NAMED_AT_ONCE);
    const dates = { envelope: true, internalDate: true };
    for (const message of await client.fetchAll(named, dates, { uid: true })) {
      const date = dateOf(message);
      if (date && !isWithin(new Date(date), since, before)) outside.add(message.uid);
    }
  }
  return found.filter((uid) => !outside.has(uid));
}

async function search(client: ImapFlow, criteria: SearchObject): Promise<number[]> {
  const found = await client.search(criteria, { uid: true });
  // The library answers false for a search that failed, which must not read as "no such mail".
  if (!Array.isArray(found)) throw new Error("the mail server did not carry out the search");
  return found;
}

export async function readImapMessage(login: Login, query: MailQuery, options: ConnectionOptions) {
  const { mailbox } = query;
  const uid = uidOf(query);
  const { parseMessage } = await import("./parse-message.ts");
  return inMailbox(login, mailbox, options, async (client) => {
    const { content, size } = await download(client, uid);
    const message = await parseMessage(content);
    if (message.date) return { mailbox, message: { uid, size, ...message } };
    const received = (await client.fetchOne(String(uid), { internalDate: true }, { uid: true })) || null;
    return { mailbox, message: { uid, size, ...message, date: mailTime(received?.internalDate) } };
  });
}

/** Old programs write a header in their own charset without naming it. The bytes tell which it is. */
async function readable<Message extends { uid: number; subject: string; from: string; to: string }>(
  client: ImapFlow,
  message: Message,
): Promise<Message> {
  if (!`${message.subject}${message.from}${message.to}`.includes("\uFFFD")) return message;
  const query = { headers: ["subject", "from", "to", "content-type"] };
  const found = (await client.fetchOne(String(message.uid), query, { uid: true })) || null;
  if (!found?.headers) return message;
  const { parseMessage } = await import("./parse-message.ts");
  const { subject, from, to } = await parseMessage(Readable.from([found.headers]));
  return { ...message, subject, from, to };
}

export async function fetchImapAttachment(
  login: Login,
  query: MailQuery,
  options: ConnectionOptions,
): Promise<FetchedAttachment> {
  const uid = uidOf(query);
  const { attachmentIn } = await import("./parse-message.ts");
  return inMailbox(login, query.mailbox, options, async (client) => {
    const message = (await client.fetchOne(String(uid), { bodyStructure: true }, { uid: true })) || null;
    const part = message?.bodyStructure && partNamed(message.bodyStructure, query.filename);
    // Servers describe odd messages in odd ways. The whole message tells which file was meant.
    const found =
      part &&
      (await attachmentIn(Readable.from(piecesOf(client, uid, part)), query.filename).catch(() => null));
    return found || attachmentIn((await download(client, uid)).content, query.filename);
  });
}

export const fetchImapSource = (
  login: Login,
  query: MailQuery,
  options: ConnectionOptions,
): Promise<Buffer> =>
  inMailbox(login, query.mailbox, options, async (client) =>
    buffer((await download(client, uidOf(query))).content),
  );

/** The thread of the message that is answered; null when that has no id. */
export function findImapThread(
  login: Login,
  repliesTo: { uid: string; mailbox: string },
  options: ConnectionOptions,
): Promise<Thread | null> {
  const uid = uidOf(repliesTo);
  return inMailbox(login, repliesTo.mailbox, options, async (client) => {
    const found = await client.fetchOne(
      String(uid),
      { envelope: true, headers: ["references"] },
      { uid: true },
    );
    if (!found) throw new Error(`the message to answer was not found: ${uid}`);
    return threadAfter(found.envelope?.messageId ?? "", String(found.headers ?? ""));
  });
}

/**
 * As every mail program does, so that the answered message does not look as if it still waited. Whoever has answered it has
 * read it too.
 */
export const markAsAnswered = (
  login: Login,
  repliesTo: { uid: string; mailbox: string },
  options: ConnectionOptions,
): Promise<boolean> =>
  connected(login, options, async (client) => {
    await client.mailboxOpen(repliesTo.mailbox);
    return client.messageFlagsAdd(repliesTo.uid, [ANSWERED, "\\Seen"], { uid: true });
  });

/**
 * Puts a message that went out into the folder for sent mail, and answers that folder's name. Some providers file it
 * there themselves, within moments, for which no other mail has to wait. Null when the account has no such folder.
 */
export async function keepSentCopy(
  login: Login,
  { messageId, source }: Pick<SentCopy, "messageId" | "source">,
  options: ConnectionOptions,
): Promise<string | null> {
  await pause(options.filingMs ?? PROVIDER_FILING_MS);
  return connected(login, options, async (client) => {
    const folder = (await client.list()).find(({ specialUse }) => specialUse === "\\Sent")?.path;
    if (!folder) return null;
    await client.mailboxOpen(folder, { readOnly: true });
    const found = await client.search({ header: { "message-id": messageId } }, { uid: true });
    if (Array.isArray(found) && found.length > 0) return folder;
    if (!(await client.append(folder, source, ["\\Seen"])))
      throw new Error("the mail server did not take the copy");
    return folder;
  });
}

function uidOf(query: { uid: string }): number {
  const uid = Number(query.uid);
  if (!Number.isSafeInteger(uid) || uid < 1) throw new Error("message uid is required");
  return uid;
}

async function download(client: ImapFlow, uid: number) {
  const options = { uid: true, chunkSize: DOWNLOAD_PIECE_BYTES };
  const { content, meta } = await client.download(String(uid), undefined, options);
  if (!content) throw new Error(`message not found: ${uid}`);
  return { content, size: meta.expectedSize ?? 0 };
}

/** A part of a message with its own head, so that it reads like a message. */
async function* piecesOf(client: ImapFlow, uid: number, part: string): AsyncGenerator<Buffer> {
  const fetchPiece = async (key: string, start: number) => {
    const bodyParts = [{ key, start, maxLength: DOWNLOAD_PIECE_BYTES }];
    const message = (await client.fetchOne(String(uid), { bodyParts }, { uid: true })) || null;
    return message?.bodyParts?.get(key) ?? Buffer.alloc(0);
  };
  yield fetchPiece(`${part}.mime`, 0);
  for (let start = 0; ; start += DOWNLOAD_PIECE_BYTES) {
    const piece = await fetchPiece(part, start);
    yield piece;
    if (piece.length < DOWNLOAD_PIECE_BYTES) return;
  }
}

const filesIn = (node: MessageStructureObject): MessageStructureObject[] => {
  if (node.childNodes && node.type !== "message/rfc822") return node.childNodes.flatMap(filesIn);
  const isBody = /^text\/(?:plain|html)$/.test(node.type) && node.disposition !== "attachment";
  return isBody ? [] : [node];
};

const givenName = ({ dispositionParameters, parameters }: MessageStructureObject): string =>
  dispositionParameters?.filename || parameters?.name || "";

/** Null unless the sender gave that name to one file, and none to two. */
function partNamed(structure: MessageStructureObject, wanted: string): string | null {
  const files = filesIn(structure);
  const isClear = new Set(files.map(givenName)).size === files.length;
  return (isClear && files.find((file) => isSameName(givenName(file), wanted))?.part) || null;
}

/** Without the pictures that stand within the text, such as the logo in a signature. */
function attachmentNames(structure: MessageStructureObject): string[] {
  const nameOf = createAttachmentNames();
  return filesIn(structure)
    .map((file) => ({ file, name: nameOf(givenName(file), file.type) }))
    .filter(({ file }) => file.disposition === "attachment" || !(file.id && file.type.startsWith("image/")))
    .map(({ name }) => name);
}

/** The mailbox is opened for reading, so no message is marked as seen. */
const inMailbox = <Result>(
  login: Login,
  mailbox: string,
  options: ConnectionOptions,
  work: (client: ImapFlow) => Promise<Result>,
): Promise<Result> =>
  connected(login, options, async (client) => {
    await client.mailboxOpen(mailbox, { readOnly: true }).catch((error) => nameFolders(client, error));
    return work(client);
  });

/** Each operation has a connection of its own. */
const connected = <Result>(
  login: Login,
  options: ConnectionOptions,
  work: (client: ImapFlow) => Promise<Result>,
): Promise<Result> => fewAtOnce(`${login.account} ${login.imap.host}`, () => connect(login, options, work));

const connect = <Result>(
  login: Login,
  options: ConnectionOptions,
  work: (client: ImapFlow) => Promise<Result>,
): Promise<Result> =>
  throughProxy(login.imap, options, async (way) => {
    const client = createClient(login, way);
    // The library tells of a broken socket by an event. Without a listener that would end the process.
    const broken = new Promise<never>((_resolve, reject) => client.on("error", reject));
    const operate = async () => {
      await client.connect();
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
async function listFolders(client: ImapFlow) {
  const folders = await client.list().catch(() => []);
  return folders.slice(0, MAX_NAMED_FOLDERS);
}

async function nameFolders(client: ImapFlow, error: unknown): Promise<never> {
  const folders = await listFolders(client);
  if (folders.length === 0) throw error;
  const names = folders.map(({ path, specialUse }) => (specialUse ? `${path} (${specialUse})` : path));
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

const isWithin = (date: Date, since: Date | null, before: Date | null): boolean =>
  (!since || date >= since) && (!before || date < before);

function buildSearchQuery({ unread, from, subject, text }: MailQuery): SearchObject {
  const criteria = {
    ...(unread && { seen: false }),
    ...(from && { from }),
    ...(subject && { subject }),
    ...(text && { text }),
  };
  return Object.keys(criteria).length ? criteria : { all: true };
}

function envelopeOf(message: FetchMessageObject) {
  const { uid, size = 0, envelope, headers, internalDate, flags, bodyStructure } = message;
  const attachments = bodyStructure ? attachmentNames(bodyStructure) : [];
  const areReadable = !attachments.join("").includes("\uFFFD");
  return {
    uid,
    size,
    date: mailTime(String(headers ?? "").replace(/^date:/i, "")) || mailTime(internalDate),
    subject: envelope?.subject ?? "",
    from: spell(envelope?.from),
    to: spell(envelope?.to),
    messageId: envelope?.messageId ?? "",
    // A message may be answered and unread, since reading for the agent leaves it unread.
    ...(flags?.has(ANSWERED) && { answered: true }),
    ...(attachments.length > 0 && (areReadable ? { attachments } : { hasAttachments: true })),
  };
}

const spell = (people: readonly MessageAddressObject[] = []): string =>
  spellCorrespondents(people.map(({ name = "", address = "" }) => ({ name, address })));
