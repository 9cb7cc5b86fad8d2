/* How much of each document a prompt holds. The rest stands in the document's saved text. */

/** In UTF-8 bytes, which follow the number of tokens better than characters do: some 30,000 in any language. */
const MAX_PROMPT_BYTES = 120_000;
/** A shown part ends with a whole line, unless that would cost more than this share of it. */
const MOST_CUT = 0.1;

/** The bytes that each of these sizes gets: small ones all of theirs, and the large ones equal parts of the rest. */
export function sharesOf(sizes: readonly number[], room = MAX_PROMPT_BYTES): number[] {
  const shares = sizes.map(() => 0);
  let left = room;
  const bySize = sizes
    .map((size, position) => ({ size, position }))
    .sort((one, other) => one.size - other.size);
  for (const [done, { size, position }] of bySize.entries()) {
    const share = Math.min(size, Math.floor(left / (bySize.length - done)));
    shares[position] = share;
    left -= share;
  }
  return shares;
}

/** Each then has room for a line or two. */
const MOST_PARTS = 60;

/**
 * Something of every part of a text, in so many bytes: short ones are whole, and of a long one there is the beginning, as of a table its
 * head and first rows.
 */
export function everyPartOf(text: string, bytes: number): string {
  const blocks = text.split("\n\n");
  const length = Math.ceil(blocks.length / MOST_PARTS);
  const parts = blocks.flatMap((_, at) =>
    at % length === 0 ? blocks.slice(at, at + length).join("\n\n") : [],
  );
  const shares = sharesOf(
    parts.map((part) => Buffer.byteLength(part)),
    bytes,
  );
  return parts
    .map((part, index) => beginningOf(part, shares[index] ?? 0))
    .map((shown, index) => (shown === parts[index] ? shown : `${shown} […]`))
    .join("\n\n");
}

/** The beginning of a text that fits into so many bytes. */
export function beginningOf(text: string, bytes: number): string {
  if (Buffer.byteLength(text) <= bytes) return text;
  const cut = new TextDecoder().decode(Buffer.from(text).subarray(0, bytes), { stream: true });
  const lineEnd = cut.lastIndexOf("\n");
  return lineEnd > cut.length * (1 - MOST_CUT) ? cut.slice(0, lineEnd) : cut;
}
