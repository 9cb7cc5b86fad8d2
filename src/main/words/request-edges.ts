const HEAD_CHARS = 14_000;
const TAIL_CHARS = 5_000;

/**
 * The part of a message in which keywords are looked for. People put their request before or after what they
 * paste, so the middle of a very long message costs time and says nothing about what is asked.
 */
export function requestEdges(text: string): string {
  if (text.length <= HEAD_CHARS + TAIL_CHARS + 1) return text;
  return `${text.slice(0, HEAD_CHARS)}\n${text.slice(-TAIL_CHARS)}`;
}
