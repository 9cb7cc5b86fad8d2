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

/** In bytes: a line. */
const LEAST_SHOWN = 60;
const MOST_BLOCKS = 60;

/** Each page, sheet or attached file, and else the chapters. */
const partsOf = (text: string): string[] => text.split(/\n\n(?=## )/);

/**
 * Something of every part of a text, in so many bytes: short ones are whole, and of a long one there is the beginning of each block, as of a
 * table its head and first rows, and its end, where people write their remarks.
 */
export const everyPartOf = (text: string, bytes: number): string =>
  shareOut(partsOf(text), bytes, bytes / LEAST_SHOWN, (part, share) =>
    shareOut(part.split("\n\n"), share, Math.min(MOST_BLOCKS, share / LEAST_SHOWN / 2), endsOf),
  );

function endsOf(block: string, room: number): string {
  if (Buffer.byteLength(block) <= room) return block;
  const half = Math.floor(room / 2);
  // Begins with a whole letter.
  const end = Buffer.from(block)
    .subarray(-half)
    .toString()
    .replace(/^\uFFFD+/, "");
  return `${beginningOf(block, half)} […] ${end}`;
}

function shareOut(
  texts: readonly string[],
  bytes: number,
  mostParts: number,
  shorten: (part: string, share: number) => string,
): string {
  const length = Math.ceil(texts.length / Math.max(1, Math.floor(mostParts))) || 1;
  const parts = texts.flatMap((_, at) =>
    at % length === 0 ? texts.slice(at, at + length).join("\n\n") : [],
  );
  const shares = sharesOf(
    parts.map((part) => Buffer.byteLength(part)),
    bytes,
  );
  return parts.map((part, index) => shorten(part, shares[index] ?? 0)).join("\n\n");
}

/** The beginning of a text that fits into so many bytes. */
export function beginningOf(text: string, bytes: number): string {
  if (Buffer.byteLength(text) <= bytes) return text;
  const cut = new TextDecoder().decode(Buffer.from(text).subarray(0, bytes), { stream: true });
  const lineEnd = cut.lastIndexOf("\n");
  return lineEnd > cut.length * (1 - MOST_CUT) ? cut.slice(0, lineEnd) : cut;
}
