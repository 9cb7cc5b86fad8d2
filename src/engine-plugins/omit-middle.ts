/**
 * Shortens a text over the limit to its start (70 % of the limit) and its end, with a notice between them for which
 * `reserve` characters are left.
 */
export function omitMiddle(
  text: string,
  limit: number,
  reserve: number,
  notice: (omitted: number) => string,
): string {
  if (text.length <= limit) return text;
  const headLength = Math.floor(limit * 0.7);
  const tailLength = Math.max(0, limit - headLength - reserve);
  // Some model services refuse a request with half of a surrogate pair in it.
  const head = text.slice(0, headLength).replace(/[\ud800-\udbff]$/, "");
  const tail = text.slice(text.length - tailLength).replace(/^[\udc00-\udfff]/, "");
  return `${head}\n\n${notice(text.length - head.length - tail.length)}\n\n${tail}`;
}
