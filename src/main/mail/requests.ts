/* What a tool, a script or the page asks for is checked here, once for all providers. */

import { existsSync, lstatSync, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import type { MailProvider, PublicMailAccount } from "../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, plainText, textOf } from "../../shared/values/index.ts";
import { readCalendarFile } from "../documents/index.ts";
import { ownNameOf } from "../files/index.ts";
import { MAIL_TOOL_FORMS } from "../tools/index.ts";
import { readRecipients } from "./addresses.ts";
import { placePictures } from "./composition.ts";
import { readRecipientList } from "./recipient-list.ts";
import type { MailAttachment, MailQuery, OutgoingMail } from "./types.ts";

const SEARCH_DEFAULT = 10;
const SEARCH_MAX = 50;
const ATTACHMENT_MAX = 20;

export function readQuery(value: unknown): MailQuery {
  const query = fieldsOf(value);
  const since = dateIn(query, "since");
  const before = dateIn(query, "until");
  if (before && isDay(query.until)) before.setDate(before.getDate() + 1);
  return {
    limit: clampLimit(query.limit),
    mailbox: plainText(query.mailbox) || "INBOX",
    unread: query.unread === true,
    ...{ since, before },
    from: searchedSender(plainText(query.from)).slice(0, 160),
    subject: plainText(query.subject).slice(0, 160),
    text: plainText(query.text).slice(0, 240),
    uid: plainText(query.uid).trim(),
    id: plainText(query.id).trim(),
    filename: plainText(query.filename),
  };
}

const isDay = (value: unknown): boolean => /^\d{4}-\d\d-\d\d$/.test(plainText(value).trim());

/** A day begins at this machine's midnight: by that of UTC, this morning's mail would be missing. */
function dateIn(query: LooseRecord, name: "since" | "until"): Date | null {
  const text = plainText(query[name]).trim();
  if (!text) return null;
  const date = new Date(isDay(text) ? `${text}T00:00` : text);
  // Without the date the answer would hold more than was asked for, and look right.
  if (Number.isNaN(date.getTime())) throw new Error(`${name} is not a date`);
  return date;
}

/** Found messages spell a sender as `Li Wei <li@example.test>`, which providers do not find as a whole. */
function searchedSender(text: string): string {
  const [sender, another] = readRecipients(text).people;
  return sender && !another ? sender.address : text;
}

const clampLimit = (limit: unknown): number =>
  Math.max(1, Math.min(SEARCH_MAX, Math.trunc(Number(limit) || SEARCH_DEFAULT)));

/** All that decides what is sent. A caller's other fields change nothing, so no approval depends on them. */
export function sentFieldsOf(value: unknown) {
  const { to, cc, bcc, subject, text, html, attachments, replyToUid, mailbox } = fieldsOf(value);
  const files = attachments ? [attachments].flat() : [];
  return {
    ...{ to, cc, bcc: readRecipientList(bcc)?.recipients ?? bcc },
    ...{ subject, text, html, replyToUid, mailbox },
    attachments: files.map((entry) => {
      const { path: given, filename } = fieldsOf(entry);
      const file = textOf(entry) || textOf(given);
      return { path: file, filename: textOf(filename) || ownNameOf(file) };
    }),
  };
}

const MESSAGE = z.strictObject({
  ...MAIL_TOOL_FORMS.send.inputSchema,
  accountId: z.string().optional(),
  /** For the card: the file that its recipients come from. */
  bccList: z.unknown().optional(),
});

/** In bytes of files, which grow by a third in a mail: Gmail takes 35 MB, and Microsoft up to 150 MB, of which a firm may allow less. */
const MOST_ATTACHED: Partial<Record<MailProvider, number>> = { gmail: 26_000_000, outlook: 112_000_000 };

const isTooLarge = (provider: MailProvider, sizes: readonly number[]): boolean =>
  sizes.reduce((sum, size) => sum + size, 0) > (MOST_ATTACHED[provider] ?? Infinity);

export function assertNotTooLarge(
  { provider }: Pick<PublicMailAccount, "provider">,
  { attachments }: Pick<OutgoingMail, "attachments">,
): void {
  const sizes = attachments.map(({ size }) => size);
  if (!isTooLarge(provider, sizes)) return;
  const names = attachments.map(({ filename }) => filename).join(", ");
  const most = Math.floor((MOST_ATTACHED[provider] ?? 0) / 1_000_000);
  throw new Error(`attachments are too large for this account (max ${most} MB in all): ${names}`);
}

/** False for a message that nobody need be asked about: its tool can't read it, it has no recipient, or a file that is not there or too large. */
export function canBeSent(value: unknown, { provider }: Pick<PublicMailAccount, "provider">): boolean {
  if (!MESSAGE.safeParse(value).success) return false;
  const { to, cc, bcc, attachments } = sentFieldsOf(value);
  const areThere = attachments.every(({ path: file }) => path.isAbsolute(file) && existsSync(file));
  if (!areThere || readRecipients([to, cc, bcc]).people.length === 0) return false;
  return !isTooLarge(
    provider,
    attachments.map((file) => statSync(file.path).size),
  );
}

/** To whom a message goes, and which one it answers. */
export function addressingOf(value: unknown) {
  const message = sentFieldsOf(value);
  const to = readRecipients(message.to);
  const cc = readRecipients(message.cc);
  const bcc = readRecipients(message.bcc);
  const uid = plainText(message.replyToUid).trim();
  return {
    ...{ to: to.people, cc: cc.people, bcc: bcc.people },
    rejected: [...to.rejected, ...cc.rejected, ...bcc.rejected],
    repliesTo: uid ? { uid, mailbox: plainText(message.mailbox) || "INBOX" } : null,
  };
}

export async function readOutgoingMail(value: unknown): Promise<OutgoingMail> {
  const message = sentFieldsOf(value);
  const addressing = addressingOf(value);
  const { to, cc, bcc } = addressing;
  if (to.length + cc.length + bcc.length === 0) throw new Error("at least one recipient is required");
  const subject = plainText(message.subject).trim();
  if (!subject) throw new Error("subject is required");
  const text = plainText(message.text).trim();
  const html = textOf(message.html);
  if (!text && !html) throw new Error("message text is required");
  return {
    ...addressing,
    ...{ subject, text },
    ...placePictures(html, await buildAttachments(message.attachments)),
  };
}

async function buildAttachments(
  entries: readonly { path: string; filename: string }[],
): Promise<MailAttachment[]> {
  if (entries.length > ATTACHMENT_MAX) throw new Error(`too many attachments (max ${ATTACHMENT_MAX})`);
  const attachments: MailAttachment[] = [];
  for (const { path: file, filename } of entries) {
    if (!file) throw new Error("attachment path is required");
    // The caller's working folder is not this process's.
    if (!path.isAbsolute(file)) throw new Error(`attachment path must be absolute: ${file}`);
    const stats = await stat(file).catch(() => null);
    if (!stats) throw new Error(`attachment not found: ${file}`);
    if (!stats.isFile()) throw new Error(`attachment is not a file: ${file}`);
    const calendar = await readCalendarFile(file);
    attachments.push({
      ...{ path: file, filename: filename || path.basename(file), size: stats.size },
      ...(calendar && { calendar }),
    });
  }
  return attachments;
}

/** The user has approved the files as they were at `shownAt`. Throws for one that was written or replaced since. */
export function assertFilesUnchanged({ attachments }: OutgoingMail, shownAt: number): void {
  const [changed] = filesChangedSince(
    attachments.map((file) => file.path),
    shownAt,
  );
  if (changed)
    throw new Error(`attachment changed after the user was asked, so nothing was sent: ${changed}`);
}

/** With those that are gone. */
export const filesChangedSince = (files: readonly string[], shownAt: number): string[] =>
  files.filter((file) =>
    [statSync, lstatSync].some((look) => {
      const stats = look(file, { throwIfNoEntry: false });
      if (!stats) return true;
      const time = Math.floor(stats.ctimeMs);
      // A time that lies ahead comes from the clock of a file server, and says nothing.
      return time > shownAt && time <= Date.now();
    }),
  );
