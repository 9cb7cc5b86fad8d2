import type { ToolRecord } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { hasSucceeded, toolResultText } from "../ledger/tool-outcome.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import { type Doubt, wronglyTold } from "./doubts.ts";

const SEND_TOOL = "mail_send_mail";
const MAX_ASKED = 8;

/** Mails that did not go, or may not have, each by whom it was to reach. What ran after the try may have sent it another way. */
export function unsentMails(tools: readonly ToolRecord[]): Doubt[] {
  const reached = (recipients: string) => (later: ToolRecord) =>
    isSend(later)
      ? hasSucceeded(later) &&
        recipientsOf(later).includes(recipients) &&
        !missedBy(later).includes(recipients)
      : mayWriteElsewhere(later);
  const unsent = tools.flatMap((tool, index) =>
    missedBy(tool).filter((recipients) => !tools.slice(index + 1).some(reached(recipients))),
  );
  const unconfirmed = tools.flatMap((tool, index) =>
    isUnconfirmed(tool) && !tools.slice(index + 1).some(reached(recipientsOf(tool)))
      ? recipientsOf(tool)
      : [],
  );
  const doubt = (note: "mailUnsent" | "mailUnconfirmed") => (to: string) => ({
    ...{ note, subject: to },
    ...wronglyTold(`a mail to ${to} was sent, or that all of several were`),
  });
  return [
    ...distinct(unsent).map(doubt("mailUnsent")),
    ...distinct(unconfirmed).map(doubt("mailUnconfirmed")),
  ].slice(0, MAX_ASKED);
}

const isSend = ({ name }: ToolRecord): boolean => name === SEND_TOOL;

/** The server may have taken it. Called unsent, it would be sent again and arrive twice. */
const isUnconfirmed = (tool: ToolRecord): boolean =>
  isSend(tool) && fieldsOf(parseJson(toolResultText(tool.result))).error === "SEND_UNCONFIRMED";

const recipientsOf = ({ input }: ToolRecord): string => textOf(fieldsOf(input).to).trim();

/** Whom a mail did not reach. A server may refuse one address and take the others, and the call then succeeds. */
function missedBy(tool: ToolRecord): string[] {
  if (!isSend(tool)) return [];
  if (!hasSucceeded(tool)) return [recipientsOf(tool)].filter(Boolean);
  const { rejected } = fieldsOf(parseJson(toolResultText(tool.result)));
  return Array.isArray(rejected) ? rejected.map(textOf).filter(Boolean) : [];
}
