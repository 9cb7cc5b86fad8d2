import type { ToolRecord } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { readRecipients } from "../../mail/index.ts";
import { ranOffline } from "../ledger/attempts.ts";
import { hasSucceeded, toolResultText } from "../ledger/tool-outcome.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import { type Doubt, wronglyTold } from "./doubts.ts";

const SEND_TOOL = "mail_send_mail";
const MAX_ASKED = 8;

/** Mails that did not go, or may not have, each by whom it was to reach. What ran after the try may have sent it another way. */
export function unsentMails(tools: readonly ToolRecord[]): Doubt[] {
  const isOpen = (index: number) => (recipients: string) => {
    const { people, rejected } = readRecipients(recipients);
    // The next try may spell the same person another way.
    const named = [...people.map(({ address }) => address), ...rejected];
    const reached = (later: ToolRecord) =>
      isSend(later)
        ? hasSucceeded(later) &&
          named.every((one) => everybodyOf(later).includes(one) && !missedBy(later).includes(one))
        : mayWriteElsewhere(later) && !ranOffline(later);
    return !tools.slice(index + 1).some(reached);
  };
  const unsent = tools.flatMap((tool, index) => missedBy(tool).filter(isOpen(index)));
  const unconfirmed = tools.flatMap((tool, index) =>
    isUnconfirmed(tool) ? [recipientsOf(tool)].filter(isOpen(index)) : [],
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

export const isSend = ({ name }: ToolRecord): boolean => name === SEND_TOOL;

/** The server may have taken it. Called unsent, it would be sent again and arrive twice. */
const isUnconfirmed = (tool: ToolRecord): boolean =>
  isSend(tool) && fieldsOf(parseJson(toolResultText(tool.result))).error === "SEND_UNCONFIRMED";

const recipientsOf = ({ input }: ToolRecord): string => textOf(fieldsOf(input).to).trim();

/** The user may have wished them in copy, so that they don't see each other. */
const everybodyOf = ({ input }: ToolRecord): string => {
  const { to, cc, bcc } = fieldsOf(input);
  return [to, cc, bcc].flat().map(textOf).join(", ");
};

/** Whom a mail did not reach. A server may refuse one address and take the others, and the call then succeeds. */
function missedBy(tool: ToolRecord): string[] {
  if (!isSend(tool)) return [];
  if (!hasSucceeded(tool)) return [recipientsOf(tool)].filter(Boolean);
  const { rejected } = fieldsOf(parseJson(toolResultText(tool.result)));
  return Array.isArray(rejected) ? rejected.map(textOf).filter(Boolean) : [];
}
