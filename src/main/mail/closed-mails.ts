import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { withoutQuoted } from "./quoted-words.ts";

const IF_NEEDED =
  "first read the private files that it needs anyway: a mail opens to whoever may read those that it tells of. If it stays closed, tell them in a " +
  "sentence which mail you mean, and call `read_mail` for it with `withPrivate`: a card asks them, and if they agree, this conversation can " +
  "read it. They can also look it up in their own mail program.";

/** For the model. */
export const CLOSED_MAIL =
  "This mail tells something that the user keeps private, or answers or returns a mail that does. The conversation that has sent the private " +
  "words reads it by `read_mail`. All others get its date and people, and by `read_mail` also what an answer says itself, if that tells " +
  `nothing private. If the user's request can't be answered without the rest, ${IF_NEEDED}`;

/** For the model, with an answer that it gets without what that quotes. */
export const CUT_MAIL =
  "This mail answers or passes on one that tells something which the user keeps private. Here is what it says itself, with … for what it " +
  `quotes. Its files stay closed too. If the user's request can't be answered without these, ${IF_NEEDED}`;

/** What a conversation gets of mails that were found, where it can't read some. */
export function withoutClosed(result: object, isClosed: ((mail: LooseRecord) => boolean) | null): object {
  const { message, messages } = fieldsOf(result);
  const found = message ? [fieldsOf(message)] : recordsOf(messages);
  if (found.length === 0) return result;
  const closed = isClosed ? found.filter(isClosed) : [];
  const shown = found.map((mail) =>
    closed.includes(mail) ? { ...headOf(mail), isClosed: true } : withoutReferences(mail),
  );
  return {
    ...result,
    ...(message ? { message: shown[0] } : { messages: shown }),
    ...(closed.length > 0 && { aboutClosed: CLOSED_MAIL }),
  };
}

/** They only tell whether it is closed, and are long. */
const withoutReferences = ({ references: _, ...mail }: LooseRecord) => mail;

const headOf = ({ uid, id, date, from, to }: LooseRecord) => ({ uid, id, date, from, to });

const TELLS_QUOTED =
  "`answer` itself tells something of what `mail` says and its sender keeps private, as a sum, somebody's health or a dispute, or lets others " +
  "guess it. (It stands here without what it quotes. False for thanks, a yes or no, and questions or news about something else.)";

/** Which statements on some texts the conversation's model takes for true. Null without a clear answer. */
export type AskReader = (
  reader: string,
  question: { readonly texts: Readonly<Record<string, string>>; readonly statements: readonly string[] },
) => Promise<readonly boolean[] | null>;

/** An answer without what it `quoted`, or null where its own words tell that too. */
export async function withOwnWords(
  answer: LooseRecord,
  quoted: string,
  ask: (question: Parameters<AskReader>[1]) => ReturnType<AskReader>,
): Promise<LooseRecord | null> {
  const { cc, ccForAll, replyTo, subject, attachments } = answer;
  const names = recordsOf(attachments).map(({ filename }) => ({ filename }));
  const text = withoutQuoted(textOf(answer.text), quoted);
  const words = [subject, text, ...names.map(({ filename }) => filename)].map(textOf).join("\n");
  const [tellsQuoted = true] =
    (await ask({ texts: { mail: quoted, answer: words }, statements: [TELLS_QUOTED] })) ?? [];
  return tellsQuoted ? null : { ...headOf(answer), cc, ccForAll, replyTo, subject, text, attachments: names };
}
