import { fieldsOf, type LooseRecord, recordsOf } from "../../shared/values/index.ts";

/** For the model. */
export const CLOSED_MAIL =
  "This mail tells something that the user keeps private. The conversation that has sent it reads it by `read_mail`, and all others only get when " +
  "it went, and to whom. If the user's request can't be answered without it, tell them in a sentence which mail you mean, and call `read_mail` " +
  "for it with `withPrivate`: a card asks them, and if they agree, this conversation can read it. They can also look it up in their own mail program.";

/** What a conversation gets of mails that were found, where it can't read some. */
export function withoutClosed(result: object, isClosed: (mail: LooseRecord) => boolean): object {
  const { message, messages } = fieldsOf(result);
  const found = message ? [fieldsOf(message)] : recordsOf(messages);
  const closed = found.filter(isClosed);
  if (closed.length === 0) return result;
  const shown = found.map((mail) => (closed.includes(mail) ? withoutWords(mail) : mail));
  return { ...result, ...(message ? { message: shown[0] } : { messages: shown }), aboutClosed: CLOSED_MAIL };
}

const withoutWords = ({ uid, id, date, from, to }: LooseRecord) => ({
  uid,
  id,
  date,
  from,
  to,
  isClosed: true,
});
