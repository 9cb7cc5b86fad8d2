/*
 * Asks the user whether the assistant may send a message, and gives true only for the send button.
 * The dialog text is built from the top down: warnings first, then sender, recipients, the
 * answered mail, files and subject, and last the bodies. Warnings come as codes with parameters
 * and are turned into sentences in the user's language, while the row names and buttons come from
 * the table here.
 */
import { spellCorrespondents } from "../../shared/addresses/index.ts";
import type { PublicMailAccount } from "../../shared/channels/index.ts";
import type {
  AnsweredMail,
  BlackenedFile,
  EarlierMail,
  OutdatedFile,
  ToldPrivate,
} from "../../shared/records/index.ts";
import { withOrderSigns, withoutOrderSigns } from "../../shared/text-direction/index.ts";
import { showHiddenSigns, tellOfMail, timeOfMail } from "../../shared/turn/index.ts";
import { firstNames } from "../../shared/values/index.ts";
import type { ShellDialogs } from "../../shell/index.ts";
import type { findUnseen } from "../documents/index.ts";
import type { OutgoingMail } from "../mail/index.ts";
import { getLocale, inUserLanguage } from "../preferences/index.ts";

/**
 * Each language keeps sending as the first button and refusing as the second. The answer is judged
 * by that position alone, so swapping two labels would turn a refusal into consent.
 */
const TEXTS = {
  en: {
    title: "The assistant wants to send this email",
    names: {
      from: "From",
      to: "To",
      cc: "Cc",
      bcc: "Bcc",
      answers: "Answers",
      notAnswered: "Had it too, but won’t get this",
      file: "File",
      subject: "Subject",
    },
    buttons: ["Send", "Don't send"],
  },
  "zh-CN": {
    title: "助手要发送这封邮件",
    names: {
      from: "发件人",
      to: "收件人",
      cc: "抄送",
      bcc: "密送",
      answers: "所回复的邮件",
      notAnswered: "也收到过原邮件，但不会收到这封",
      file: "附件",
      subject: "主题",
    },
    buttons: ["发送", "不发送"],
  },
  ar: {
    title: "يريد المساعد إرسال هذه الرسالة",
    names: {
      from: "من",
      to: "إلى",
      cc: "نسخة",
      bcc: "نسخة مخفية",
      answers: "ردًا على",
      notAnswered: "وصلتهم أيضًا ولن تصلهم هذه",
      file: "مرفق",
      subject: "الموضوع",
    },
    buttons: ["إرسال", "عدم الإرسال"],
  },
};

/** Shows the message whole, recipients and files first. Whoever closes the dialog has refused. */
export async function askAboutMail(
  dialogs: Pick<ShellDialogs, "message">,
  { account }: PublicMailAccount,
  mail: OutgoingMail,
  {
    before,
    answered,
    onlyNamed,
    namesakes,
    introducesStrangers,
    toldPrivate,
    blackened,
    outdated,
    unseen,
  }: {
    before: readonly EarlierMail[];
    /**
     * Null when the message answers nothing. Both warnings about the answered mail and its two
     * rows are then left out.
     */
    answered: AnsweredMail | null;
    /**
     * Already put together as text, like the namesakes, and placed in the sentence as it is. When
     * it is empty the whole sentence is dropped.
     */
    onlyNamed: string;
    namesakes: string;
    introducesStrangers: boolean;
    toldPrivate: ToldPrivate | null;
    /**
     * The copy field decides the sentence: with it the whole record fills the blanks, without it
     * only the file's name does.
     */
    blackened: readonly BlackenedFile[];
    outdated: readonly OutdatedFile[];
    /**
     * The type follows the result of findUnseen, so a change there shows up here when the types
     * are checked.
     */
    unseen: Awaited<ReturnType<typeof findUnseen>>;
  },
): Promise<boolean> {
  const { title, names, buttons } = TEXTS[getLocale()];
  // Gives a list of one row or of none, so that spreading it leaves no trace of an empty value.
  // Without copies there is no "Cc" row at all, instead of a name with nothing after it.
  const line = (name: string, value: string) => (value ? [`${name}: ${value}`] : []);
  // Each warning ends with a line break of its own. Joined by another one, it stands apart from
  // what follows by an empty line, while the rows below stay close together.
  const head = [
    ...before.map((earlier) => `${toldOf(earlier)}\n`),
    ...(toldPrivate
      ? [
          `${sentenceOf("MAIL_TELLS_PRIVATE", { names: firstNames(toldPrivate.of), places: firstNames(toldPrivate.files) })}\n`,
        ]
      : []),
    ...blackened.map((file) =>
      file.copy
        ? `${sentenceOf("MAIL_BLACKENED", file)}\n`
        : `${sentenceOf("MAIL_BLACKENED_SCAN", { names: file.name })}\n`,
    ),
    ...outdated.map((file) => `${sentenceOf("MAIL_FILE_OUTDATED", file)}\n`),
    ...unseen.map((file) => {
      // One file gets one sentence, however much was found in it: two findings appear in it
      // separated by a semicolon.
      const parts = file.unseen.map(({ code, params }) => sentenceOf(code, params)).join("; ");
      return `${sentenceOf("MAIL_FILE_HOLDS", { name: file.name, parts })}\n`;
    }),
    ...(answered?.isOthers ? [`${sentenceOf("MAIL_ANSWERS_OTHERS")}\n`] : []),
    ...(answered?.wantedAt
      ? [`${sentenceOf("MAIL_WANTED_AT", { to: firstNames(answered.wantedAt) })}\n`]
      : []),
    ...(mail.rejected.length > 0
      ? [`${sentenceOf("MAIL_NO_ADDRESS", { to: firstNames(mail.rejected) })}\n`]
      : []),
    ...(onlyNamed ? [`${sentenceOf("MAIL_ADDRESS_NAMED", { to: onlyNamed })}\n`] : []),
    ...(namesakes ? [`${sentenceOf("MAIL_NAMESAKES", { names: namesakes })}\n`] : []),
    ...(introducesStrangers ? [`${sentenceOf("MAIL_SHOWS_RECIPIENTS")}\n`] : []),
    ...line(names.from, account),
    ...(["to", "cc", "bcc"] as const).flatMap((list) => line(names[list], spellCorrespondents(mail[list]))),
    ...(answered
      ? line(
          names.answers,
          [
            withoutOrderSigns(answered.subject),
            answered.from,
            answered.date && timeOfMail(answered.date, getLocale()),
          ]
            .filter(Boolean)
            .join(" · "),
        )
      : []),
    ...line(names.notAnswered, firstNames(answered?.notAnswered ?? [])),
    ...mail.attachments.flatMap(({ path }) => line(names.file, path)),
    ...line(names.subject, withoutOrderSigns(mail.subject)),
  ];
  // Both the plain and the HTML form are shown, as a recipient's program may display either. The
  // order matters: the message's own order signs go first, then hidden signs are made visible, and
  // withOrderSigns comes last so that the other two don't work on what it returns.
  const body = [mail.text, mail.html].map((text) => withOrderSigns(showHiddenSigns(withoutOrderSigns(text))));
  // The head is treated as a whole, so hidden signs in addresses and file names become visible
  // too. A body that comes out empty is dropped and leaves no gap.
  const detail = [showHiddenSigns(head.join("\n")), ...body].filter(Boolean).join("\n\n");
  // Both the default and the cancel button are number 1, the refusal: neither a hasty Enter nor
  // closing the dialog sends anything.
  const answer = await dialogs.message({
    kind: "question",
    title,
    detail,
    buttons,
    defaultButton: 1,
    cancelButton: 1,
  });
  return answer === 0;
}

function toldOf(mail: EarlierMail): string {
  const { code, params } = tellOfMail(mail, getLocale());
  return sentenceOf(code, params);
}

/**
 * The parameters may be left out for sentences without blanks, such as the one about answering
 * someone else's mail.
 */
const sentenceOf = (code: string, params = {}): string => inUserLanguage(code, { code, params });
