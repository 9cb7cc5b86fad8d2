import type { ToolRecord } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, textOf } from "../../../shared/values/index.ts";
import { hasSucceeded } from "../ledger/tool-outcome.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import { type Doubt, isToldAsDone } from "./doubts.ts";

const SEND_TOOL = "mail_send_mail";
const MAX_ASKED = 8;

/** Mails that did not go, each by whom it was to reach. What ran after the try may have sent it another way. */
export function unsentMails(tools: readonly ToolRecord[]): Doubt[] {
  const recipientsOf = (tool: ToolRecord) => textOf(fieldsOf(tool.input).to).trim();
  const isSend = ({ name }: ToolRecord) => name === SEND_TOOL;
  const unsent = tools.filter((tool, index) => {
    if (!isSend(tool) || hasSucceeded(tool) || !recipientsOf(tool)) return false;
    return !tools
      .slice(index + 1)
      .some((later) =>
        isSend(later)
          ? hasSucceeded(later) && recipientsOf(later) === recipientsOf(tool)
          : mayWriteElsewhere(later),
      );
  });
  return distinct(unsent.map(recipientsOf))
    .slice(0, MAX_ASKED)
    .map((to) => ({
      note: "mailUnsent",
      subject: to,
      statement: isToldAsDone(`a mail to ${to} was sent, or that all of several were`),
    }));
}
