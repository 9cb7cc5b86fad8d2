/** Of the words of the other part. The text part of a whole mail may leave out the foot that its HTML shows. */
const MOST_LACKING = 0.1;

/** Chinese goes on right behind it, and some programs write it as <https://…>. */
const ADDRESS = /\w+:\/\/(?:(?![<>])[\x21-\x7e])+/g;

/** Of Chinese each sign. */
export const WORD = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu;

/**
 * The words of a mail as its reader sees them. Its text part may be a stub ("your program shows no HTML"), or lack what the
 * HTML says; the HTML may be no more than the note that a virus scanner adds to a letter. `readHtml` takes a while.
 * `pictures` are words by which the text part may name what `readHtml` puts in its place.
 */
export async function wordsOfMail(
  text: string | undefined,
  html: string,
  readHtml: (html: string) => Promise<string>,
  pictures = "",
): Promise<string> {
  if (!html) return text ?? "";
  const shown = await readHtml(html);
  if (!text?.trim()) return shown;
  const plain = wordsOf(text);
  const isAllShown = holds(wordsOf(`${shown} ${pictures}`), plain);
  if (holds(plain, wordsOf(shown)) && !(pictures && isAllShown)) return text;
  if (!isAllShown) return `${text.trim()}\n\n${shown}`;
  // A button shows no address.
  const addresses = (text.match(ADDRESS) ?? []).filter((one) => !shown.includes(one));
  return [shown, ...new Set(addresses)].join("\n");
}

/** Whether the HTML is no more than a note that was added to the letter, which only the text part has. */
export function isLetterInText(text: string, shown: string, pictures: string): boolean {
  const plain = wordsOf(text);
  return !holds(wordsOf(`${shown} ${pictures}`), plain) && plain.size > wordsOf(shown).size;
}

const wordsOf = (part: string) => new Set(part.replace(ADDRESS, "").toLowerCase().match(WORD));

const holds = (all: ReadonlySet<string>, some: ReadonlySet<string>) =>
  [...some].filter((word) => !all.has(word)).length <= some.size * MOST_LACKING;
