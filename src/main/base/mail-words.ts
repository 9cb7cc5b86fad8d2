/** Of the words that the HTML shows. The text part of a whole mail may leave out its foot. */
const MOST_LACKING = 0.1;

/**
 * The words of a mail as its reader sees them. Its text part may be a stub ("your program shows no HTML"), or lack what the
 * HTML says. `readHtml` takes a while.
 */
export async function wordsOfMail(
  text: string | undefined,
  html: string,
  readHtml: (html: string) => Promise<string>,
): Promise<string> {
  if (!html) return text ?? "";
  const shown = await readHtml(html);
  const wordsOf = (part: string) =>
    new Set(
      part
        .replace(/\S+:\/\/\S+/g, "")
        .toLowerCase()
        .match(/\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu),
    );
  const [plain, seen] = [wordsOf(text ?? ""), wordsOf(shown)];
  const lacking = [...seen].filter((word) => !plain.has(word));
  return text?.trim() && lacking.length <= seen.size * MOST_LACKING ? text : shown;
}
