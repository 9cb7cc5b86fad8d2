import type { ConversationMessage } from "../../../shared/records/index.ts";
import { tellOfMail } from "../../../shared/turn/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { getLocale } from "../../preferences/index.ts";
import type { TurnServices } from "../model/index.ts";
import { noticeSink, type StartingTurn } from "./starting-turn.ts";

type OwnMail = ReturnType<TurnServices["mail"]["sentFrom"]>[number];

const TITLE =
  "These mails were sent from this conversation, although what is left of it does not show that. If one of them has done already what is asked for now, tell the user so instead of sending it once more, unless they want a second one:";

/**
 * Tells user and model of the mails that the conversation hides: their turn was taken back or answered anew, or came
 * after the point at which this copy was made, or a stop left it open whether they went out.
 */
export function tellHiddenMails(turn: StartingTurn, recent: readonly ConversationMessage[]): string {
  const { core, session, turnId, options } = turn;
  const mails = core.services.mail.sentFrom(session.id);
  if (mails.length === 0) return "";
  const answers = recent.filter(
    ({ id, role, turnId: its }) =>
      role === "assistant" && its !== turnId && !options.replacedMessageIds?.includes(id ?? ""),
  );
  const since = Date.parse(recent[0]?.timestamp ?? "") || 0;
  const standsFurtherUp = (mail: OwnMail) =>
    mail.at < since && core.services.sessionManager.hasTurnMessage(session.id, mail.turnId, "assistant");
  const hidden = mails.filter((mail) => !isShown(mail, answers) && !standsFurtherUp(mail));
  const show = noticeSink(turn);
  // Of a mailing one sentence tells, or the answer would stand below dozens.
  const matterOf = ({ subject, isConfirmed }: OwnMail) => JSON.stringify([subject, isConfirmed]);
  for (const matter of distinct(hidden.map(matterOf))) {
    const mails = hidden.filter((mail) => matterOf(mail) === matter);
    const to = distinct(mails.flatMap((mail) => mail.to));
    const at = mails.map((mail) => mail.at).join(" ");
    for (const last of mails.slice(-1)) {
      const { code, params } = tellOfMail({ ...last, to }, getLocale());
      show({ code, params: { ...params, at }, level: "info", panel: true, done: true });
    }
  }
  const lines = hidden.map(({ subject, to, at, isConfirmed }) => {
    const outcome = isConfirmed ? "" : " Nobody has confirmed that it went out.";
    return `- ${JSON.stringify(subject)} to ${to.join(", ")}, ${new Date(at).toLocaleString("sv")}.${outcome}`;
  });
  return lines.length > 0 ? [TITLE, ...lines].join("\n") : "";
}

/** A second pass shows the steps of the answer that it adds to. An answer that did not end well may not have told of it. */
function isShown(mail: OwnMail, answers: readonly ConversationMessage[]): boolean {
  const { code } = tellOfMail(mail, getLocale());
  return answers.some(
    ({ turnId, record, meta }) =>
      (!mail.isLate && [turnId, meta?.addsTo].includes(mail.turnId)) ||
      (record?.terminal === "turn.completed" &&
        record.timeline?.some(
          (entry) =>
            entry.kind === "notice" &&
            entry.code === code &&
            `${entry.params?.at}`.split(" ").includes(`${mail.at}`),
        )),
  );
}
