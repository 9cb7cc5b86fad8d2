/*
 * Turns mail operations into Microsoft Graph requests and Graph's answers into the program's own
 * message shapes. A search becomes OData parameters first; what Graph can't filter is then sifted
 * here from the single page that came back. Raw messages pass through shared converters for
 * envelopes, people and attachments, so search and read spell them alike. Sending takes one of two
 * routes by total attachment size, and a reply adds a lookup before the send and a mark after it.
 * Nothing is remembered between calls.
 */
import { readFile } from "node:fs/promises";
import { setImmediate as nextRound } from "node:timers/promises";
import { type Correspondent, spellCorrespondents } from "../../../shared/addresses/index.ts";
import { mailTime } from "../../../shared/calendar/index.ts";
import { fieldsOf, firstText, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { wayOutOf } from "../addresses.ts";
import { attachmentMissing, createAttachmentNames, isSameName } from "../attachments.ts";
import { threadAfter } from "../composition.ts";
import { invitationType } from "../invitation.ts";
import {
  type AttachmentEntry,
  type Fetch,
  holdsWords,
  type MailAttachment,
  type MailExecutor,
  type MailQuery,
  MORE_FOUND,
  type OAuthProvider,
} from "../types.ts";
import { type GraphFile, inRequest, MOST_AT_ONCE, sendAsDraft } from "./graph-draft.ts";
import { type CallApi, messageUrl } from "./request.ts";

const ME = "https://graph.microsoft.com/v1.0/me";
const ENVELOPE_FIELDS = "id,subject,from,toRecipients,receivedDateTime";
const READ_FIELDS = "ccRecipients,bccRecipients,replyTo,body,bodyPreview,internetMessageHeaders";
const WITH_ATTACHMENTS = "$expand=attachments($select=id,name,contentType,size)";
/** Graph cannot filter by a part of the sender or the text, so this many messages are looked through here. */
const SIFTED_MESSAGES = 200;
/**
 * Names until and subject because these go into the filter that Graph applies itself, while from
 * and text are matched only after the fetch.
 */
const EARLIER_MESSAGES = `messages before the newest ${SIFTED_MESSAGES}. Narrow the search by until or subject to reach them.`;
export function graphExecutor(
  provider: OAuthProvider,
  call: CallApi,
  fetch: Fetch,
  download: (url: string) => Promise<Buffer>,
): Omit<MailExecutor, "test"> {
  const messageAt = (query: { id: string; uid?: string }) => messageUrl(`${ME}/messages`, query);

  /** Graph takes no threading headers, but the properties from which Exchange writes them. */
  async function threadProperties(id: string) {
    const answered = await call(`${messageAt({ id })}?$select=internetMessageId,internetMessageHeaders`);
    // When no thread can be made of the two values, the reply goes out without threading
    // properties instead of failing.
    const thread = threadAfter(textOf(answered.internetMessageId), headerOf(answered, "references"));
    if (!thread) return [];
    // For a mail with the id <two@x> and the References <one@x>, the second value is "<one@x>
    // <two@x>": the whole chain, oldest first.
    return [
      { id: "String 0x1042", value: thread.inReplyTo },
      { id: "String 0x1039", value: thread.references.join(" ") },
    ];
  }

  /** With the properties by which Outlook shows it. The reply has left, whatever becomes of the mark. */
  async function markAnswered(uid: string) {
    const singleValueExtendedProperties = [
      { id: "Integer 0x1080", value: "261" },
      { id: "Integer 0x1081", value: "102" },
      { id: "SystemTime 0x1082", value: new Date().toISOString() },
    ];
    // Catching here keeps send from rejecting after delivery, which a caller could take for a mail
    // that never went and send it twice.
    await call(messageAt({ id: uid }), { isRead: true, singleValueExtendedProperties }, "PATCH").catch(
      (error: unknown) =>
        getLogger("mail").warn("a message was not marked as answered: %s", errorMessage(error)),
    );
  }

  return {
    async search(query) {
      // Only one page is fetched. The next link is never followed, it just tells that older
      // messages exist.
      const answer = await call(`${ME}/messages?${searchParameters(query)}`);
      const found: LooseRecord[] = [];
      for (const message of recordsOf(answer.value)) {
        if (fits(message, query)) found.push(message);
        // Long mails take milliseconds each.
        if (query.text) await nextRound();
      }
      // Say the limit is 10 and from is set. If 14 of the 200 fetched messages fit, 10 are
      // returned with `more`. If 4 fit and Graph has a next page, the 4 come with `notSearched`
      // instead. The two notices exclude each other through isFull.
      const messages = found.slice(0, query.limit).map(envelopeOf);
      const isFull = messages.length === query.limit;
      const hasEarlier = Boolean(answer["@odata.nextLink"]);
      return {
        ...{ provider, messages },
        ...(isFull && (hasEarlier || found.length > query.limit) && { more: MORE_FOUND }),
        ...(!isFull && hasEarlier && { notSearched: EARLIER_MESSAGES }),
      };
    },
    async read(query) {
      const address = messageAt(query);
      const message = await call(`${address}?$select=${ENVELOPE_FIELDS},${READ_FIELDS}&${WITH_ATTACHMENTS}`);
      const { content, contentType } = fieldsOf(message.body);
      const body = firstText(content, message.bodyPreview);
      // Anything but "text", a missing type included, goes through the HTML stripper, which is
      // loaded only when a mail needs it.
      const isPlain = textOf(contentType).toLowerCase() === "text";
      const text = isPlain ? body.trim() : await (await import("../strip-html.ts")).stripHtml(body);
      // Ids are dropped because a caller names an attachment by its filename, from which
      // `attachment` finds the id again.
      const attachments = attachmentsOf(message).map(({ id: _id, ...entry }) => entry);
      const [cc, bcc, replyTo] = [message.ccRecipients, message.bccRecipients, message.replyTo].map(spelled);
      const unsubscribe = wayOutOf(headerOf(message, "list-unsubscribe"));
      const found = { cc, ...(bcc && { bcc }), replyTo, text, attachments };
      return { provider, message: { ...envelopeOf(message), ...found, ...(unsubscribe && { unsubscribe }) } };
    },
    async attachment(query) {
      const address = messageAt(query);
      // Names are made by the same function as in `read`, so a name shown there leads to the same
      // entry as long as the list keeps its order.
      const listed = attachmentsOf(await call(`${address}?$select=id&${WITH_ATTACHMENTS}`));
      const found = listed.find(({ filename }) => isSameName(filename, query.filename));
      if (!found) throw attachmentMissing(query.filename, listed);
      // The id becomes a path segment, so a slash in it must not split the address.
      const { contentBytes } = await call(`${address}/attachments/${encodeURIComponent(found.id)}`);
      // A link to a file in the cloud has no bytes, nor has a message or an appointment that was attached.
      if (typeof contentBytes !== "string")
        throw new Error(`"${found.filename}" is no file that can be saved`);
      // Size is counted from the decoded bytes and may differ from the one in the listing.
      const content = Buffer.from(contentBytes, "base64");
      const { filename, contentType } = found;
      return { filename, contentType, size: content.length, content };
    },
    // Uses download and not call, since the answer is the raw mail and no JSON.
    source: (query) => download(`${messageAt(query)}/$value`),
    async send({ to, cc, bcc, subject, text, html, attachments, repliesTo }, messageId) {
      // All files are read before the first request, so an unreadable path rejects while nothing
      // has been sent.
      const files = await Promise.all(attachments.map(fileAttachment));
      // A Graph message has a single body: with html present, the plain text is not sent.
      const message = {
        subject,
        body: html ? { contentType: "HTML", content: html } : { contentType: "Text", content: text },
        toRecipients: recipients(to),
        ...(cc.length > 0 && { ccRecipients: recipients(cc) }),
        ...(bcc.length > 0 && { bccRecipients: recipients(bcc) }),
        ...(repliesTo && { singleValueExtendedProperties: await threadProperties(repliesTo.uid) }),
      };
      // Compares the sizes stated by the attachments. A sum of exactly MOST_AT_ONCE still goes in
      // one request, anything above it as a draft.
      if (attachments.reduce((sum, { size }) => sum + size, 0) > MOST_AT_ONCE)
        await sendAsDraft(`${ME}/messages`, { message, messageId, files }, { call, fetch });
      else {
        // The messageId is handed on by the draft route only.
        const whole = { ...message, ...(files.length > 0 && { attachments: files.map(inRequest) }) };
        await call(`${ME}/sendMail`, { message: whole, saveToSentItems: true });
      }
      // Comes last on both routes, so a send that fails leaves the message unmarked.
      if (repliesTo) await markAnswered(repliesTo.uid);
      // Repeats the addresses asked for; no answer is examined for refused recipients.
      return { provider, accepted: [...to, ...cc, ...bcc].map(({ address }) => address) };
    },
  };
}

/**
 * OData doubles a quote inside a literal: Ann's becomes Ann''s. A single one would end the literal
 * early.
 */
const escapeOData = (text: string) => text.replaceAll("'", "''");

function searchParameters({ limit, unread, since, before, from, subject, text }: MailQuery): URLSearchParams {
  // A filter loses the order by date, and Graph sorts only by what the filter names first.
  const isDated = unread || since !== null || before !== null || subject !== "";
  // As soon as there is one condition, the date leads the filter, from 1970 on if no since is
  // given. Unread alone yields "receivedDateTime ge 1970-01-01T00:00:00.000Z and isRead eq false".
  // The subject is cut before its quotes are doubled, so the cut can't split a pair.
  const conditions = [
    isDated && `receivedDateTime ge ${(since ?? new Date(0)).toISOString()}`,
    before && `receivedDateTime lt ${before.toISOString()}`,
    unread && "isRead eq false",
    subject && `contains(subject,'${escapeOData(subject.slice(0, 120))}')`,
  ].filter(Boolean);
  // Sifting needs the large page, otherwise the limit is enough. Bodies are requested only when
  // text is to be searched, which keeps other answers small.
  return new URLSearchParams({
    $top: String(from || text ? SIFTED_MESSAGES : limit),
    $select: `${ENVELOPE_FIELDS},hasAttachments,bodyPreview${text ? ",body" : ""}`,
    ...(conditions.length > 0 && { $filter: conditions.join(" and ") }),
    ...(isDated && { $orderby: "receivedDateTime desc" }),
  });
}

/**
 * The name must be passed in lower case or nothing matches. Of repeated headers the first counts.
 */
const headerOf = (message: LooseRecord, lowerCaseName: string): string =>
  textOf(
    recordsOf(message.internetMessageHeaders).find(({ name }) => textOf(name).toLowerCase() === lowerCaseName)
      ?.value,
  );

const personOf = (recipient: unknown) => fieldsOf(fieldsOf(recipient).emailAddress);

/**
 * Both conditions must hold. The body is there only if searchParameters selected it, so the two
 * must change together.
 */
function fits(message: LooseRecord, { from, text }: MailQuery): boolean {
  const { name, address } = personOf(message.from);
  const texts = [message.subject, message.bodyPreview, fieldsOf(message.body).content];
  return holdsWords(from, textOf(name), textOf(address)) && holdsWords(text, ...texts.map(textOf));
}

const spelled = (people: unknown): string =>
  spellCorrespondents(
    recordsOf(people)
      .map(personOf)
      .map(({ name, address }) => ({ name: textOf(name), address: textOf(address) })),
  );

/**
 * Only search selects hasAttachments; a message that was read carries the attachment list instead.
 */
function envelopeOf(message: LooseRecord) {
  return {
    ...{ id: textOf(message.id), subject: textOf(message.subject) },
    ...{ from: spelled([message.from]), to: spelled(message.toRecipients) },
    ...{ date: mailTime(textOf(message.receivedDateTime)), snippet: textOf(message.bodyPreview) },
    ...(message.hasAttachments === true && { hasAttachments: true }),
  };
}

/**
 * Each call starts a fresh namer, so names follow from this message's list alone. A size that is
 * no number becomes 0.
 */
function attachmentsOf(message: LooseRecord): (AttachmentEntry & { id: string })[] {
  const nameOf = createAttachmentNames();
  return recordsOf(message.attachments).map(({ id, name, contentType, size }) => {
    const filename = nameOf(textOf(name), textOf(contentType));
    return { id: textOf(id), filename, contentType: textOf(contentType), size: Number(size) || 0 };
  });
}

const recipients = (people: readonly Correspondent[]) =>
  people.map(({ name, address }) => ({ emailAddress: { ...(name && { name }), address } }));

/**
 * Content held in memory wins over the path, even when it is empty; only undefined leads to the
 * file. A contentId makes the file inline, so that HTML can show it by cid.
 */
const fileAttachment = async ({
  path,
  filename,
  contentId,
  calendar,
  content,
}: MailAttachment): Promise<GraphFile> => ({
  content: content === undefined ? await readFile(path) : Buffer.from(content),
  fields: {
    name: filename,
    ...(contentId && { contentId, isInline: true }),
    ...(calendar?.method && { contentType: invitationType(calendar) }),
  },
});
