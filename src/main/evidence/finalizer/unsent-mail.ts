import type { ToolRecord } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { hasSucceeded } from "../ledger/tool-outcome.ts";
import { textsFor } from "../texts/index.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import type { AnswerRequest } from "./answer-request.ts";

const SEND_TOOL = "mail_send_mail";
const MAX_ASKED = 8;

/**
 * The note that is to stand under an answer which tells of a mail as sent, although the user or the server refused it:
 * or "". The model is asked only where a mail did not go.
 */
export async function noteOnUnsentMail(
  { assistant, tools, userText, stop }: AnswerRequest,
  askYesOrNo: AskYesOrNo,
): Promise<string> {
  const unsent = unsentRecipients(tools).slice(0, MAX_ASKED);
  if (unsent.length === 0) return "";
  const statements = unsent.map(
    (to) =>
      `The answer tells the user that a mail to ${to} has been sent, or that all of several were. (False when it says that this one was not sent, does not speak of it, only offers to send it, or tells of a mail that went out earlier.)`,
  );
  const rulings = await askYesOrNo(
    { texts: { user_request: userText, answer: assistant }, statements },
    stop,
  );
  const told = unsent.filter((_to, index) => rulings?.[index]);
  const texts = textsFor(userText, assistant);
  return told.length > 0
    ? texts.mailUnsent.replace("{recipients}", () => told.join(texts.listSeparator))
    : "";
}

/** To whom a mail was to go and did not. What ran after the try may have sent it another way. */
export function unsentRecipients(tools: readonly ToolRecord[]): string[] {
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
  return distinct(unsent.map(recipientsOf));
}
