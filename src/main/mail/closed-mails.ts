import { fieldsOf, type LooseRecord, recordsOf } from "../../shared/values/index.ts";

/** For the model. */
export const CLOSED_MAIL =
  "This mail tells something that the user keeps private, or answers or returns a mail that does. The conversation that has sent the private " +
  "words reads it by `read_mail`, and all others only get its date and people. If the user's request can't be answered without it, tell them " +
  "in a sentence which mail you mean, and call `read_mail` for it with `withPrivate`: a card asks them, and if they agree, this " +
  "conversation can read it. They can also look it up in their own mail program.";

/** What a conversation gets of mails that were found, where it can't read some. */
export function withoutClosed(result: object, isClosed: ((mail: LooseRecord) => boolean) | null): object {
  const { message, messages } = fieldsOf(result);
  const found = message ? [fieldsOf(message)] : recordsOf(messages);
  if (found.length === 0) return result;
  const closed = isClosed ? found.filter(isClosed) : [];
  const shown = found.map((mail) => (closed.includes(mail) ? withoutWords(mail) : withoutReferences(mail)));
  return {
    ...result,
    ...(message ? { message: shown[0] } : { messages: shown }),
    ...(closed.length > 0 && { aboutClosed: CLOSED_MAIL }),
  };
}

/** They only tell whether it is closed, and are long. */
const withoutReferences = ({ references: _, ...mail }: LooseRecord) => mail;

const withoutWords = ({ uid, id, date, from, to }: LooseRecord) => ({
  uid,
  id,
  date,
  from,
  to,
  isClosed: true,
});
