/* The mail tools as the model sees them. The mail server runs them, and the broker's catalogue describes them. */

import { z } from "zod";

/**
 * The description comes after optional(), so it belongs to the field as a whole, and a call may
 * leave the field out.
 */
const optionalText = (description: string) => z.string().optional().describe(description);
const accountId = z.string().describe("account id from list_mail_accounts");
/**
 * The default is told to the model only: the schema fills in nothing, and a handler gets undefined
 * when the field is missing.
 */
const mailbox = optionalText("mailbox/folder, default INBOX");
/**
 * A call carries paths, not the bytes of the files, so the model never has to repeat a file's
 * content.
 */
const attachment = z.object({
  path: z.string().describe("absolute local file path to attach"),
  filename: optionalText("display name; defaults to the file's basename"),
});

/**
 * Each inputSchema is a bare record of zod fields, not a z.object, so a server can spread further
 * fields into it before it registers the tool. An empty record means a tool without arguments.
 * Only the tool that sends has annotations here, for it alone changes something outside. The
 * descriptions lead from one tool to the next: the accounts give the accountId, the search gives
 * the uid, and reading needs both.
 */
export const MAIL_TOOL_FORMS = {
  accounts: {
    name: "list_mail_accounts",
    description:
      "List the user's connected mail accounts. Returns id, email, provider and status. Call this first to get an accountId.",
    inputSchema: {},
  },
  search: {
    name: "search_mail",
    description:
      "Search a connected mailbox and return recent message envelopes (uid, subject, from, date). Use the uid with read_mail.",
    inputSchema: {
      accountId,
      subject: optionalText("filter: subject contains"),
      from: optionalText("filter: sender contains"),
      unread: z.boolean().optional().describe("only unread messages"),
      limit: z.int().min(1).max(50).optional().describe("max results (default 10)"),
      mailbox,
    },
  },
  read: {
    name: "read_mail",
    description:
      "Read a single message by uid from a connected mailbox. Returns subject, from, to, date, text/HTML body and attachment list.",
    inputSchema: {
      accountId,
      // Gmail and Microsoft name a message by a text.
      uid: z
        .union([z.int(), z.string()])
        .describe("message uid from search_mail, or its id where it has no uid"),
      mailbox,
    },
  },
  send: {
    name: "send_mail",
    description:
      "Send an email from a connected account. This performs a real send — the user will be asked to confirm.",
    inputSchema: {
      accountId,
      to: z.string().describe("recipient(s), comma-separated"),
      cc: optionalText("cc recipient(s), comma-separated"),
      bcc: optionalText("bcc recipient(s), comma-separated"),
      subject: z.string(),
      text: z.string().describe("plain-text body"),
      html: optionalText("optional HTML body (text is kept as the plain-text fallback)"),
      attachments: z
        .array(attachment)
        .optional()
        .describe("files to attach, given by local path (read from disk at send time)"),
    },
    annotations: { destructiveHint: true, openWorldHint: true },
  },
};
