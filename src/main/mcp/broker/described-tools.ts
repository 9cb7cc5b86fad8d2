/* Tools of other servers. They stand here so that the reports can say where each lives and why it is not there. */

import { z } from "zod";
import { TOOL_OPENING_SKILLS } from "../../tools/index.ts";
import type { BrokerToolDefinition } from "./definition.ts";

const unavailable = (code: string) => ({
  unavailableCode: code,
  handler: () => ({ ok: false, error: code }),
});
const optionalText = (description: string) => z.string().optional().describe(description);
const accountId = z.string().describe("account id from mail_list_accounts");
const mailbox = optionalText("mailbox/folder, default INBOX");

const mailTool = (name: string, description: string, inputSchema: z.ZodRawShape): BrokerToolDefinition => ({
  ...{ name, description, inputSchema, ...unavailable("MAIL_BRIDGE_UNAVAILABLE") },
  group: "mail",
  requiredSkillIds: [TOOL_OPENING_SKILLS.mail],
  executionSurface: "mail_mcp",
  mcpServerName: "mail",
  annotations: { readOnlyHint: true, openWorldHint: true },
  isAvailable: (context) => context.connectorStatus?.mailConnected === true,
});

export const MAIL_TOOLS: readonly BrokerToolDefinition[] = [
  mailTool("mail_list_accounts", "List connected mail accounts available in this session.", {}),
  mailTool("mail_search", "Search a connected mailbox and return recent message envelopes.", {
    accountId,
    subject: optionalText("filter: subject contains"),
    from: optionalText("filter: sender contains"),
    unread: z.boolean().optional().describe("only unread messages"),
    limit: z.int().min(1).max(50).optional().describe("max results"),
    mailbox,
  }),
  mailTool("mail_read", "Read a single message by uid from a connected mailbox.", {
    accountId,
    uid: z.int().describe("message uid from mail_search"),
    mailbox,
  }),
  {
    ...mailTool("mail_send", "Send an email from a connected account after host confirmation.", {
      accountId,
      to: z.string().describe("recipient(s), comma-separated"),
      cc: optionalText("cc recipient(s), comma-separated"),
      bcc: optionalText("bcc recipient(s), comma-separated"),
      subject: z.string(),
      text: z.string().describe("plain-text body"),
      html: optionalText("optional HTML body"),
      attachments: z
        .array(
          z.object({
            path: z.string().describe("absolute local file path to attach"),
            filename: optionalText("display name"),
          }),
        )
        .optional(),
    }),
    annotations: { destructiveHint: true, openWorldHint: true },
  },
];

export const BROWSER_TOOL: BrokerToolDefinition = {
  name: "browser_open",
  group: "browser",
  requiredSkillIds: [TOOL_OPENING_SKILLS.browser],
  executionSurface: "browser_runtime",
  mcpServerName: "playwright",
  description: "Open a URL in the broker-managed browser runtime.",
  inputSchema: { url: z.string().describe("URL to open") },
  annotations: { openWorldHint: true },
  isAvailable: (context) => context.runtime?.browserAvailable === true,
  ...unavailable("BROWSER_RUNTIME_UNAVAILABLE"),
};
