/** The text's first `length` UTF-16 units, one fewer where the cut would split a character. */
export function firstUnits(text: string, length: number): string {
  if (length >= text.length) return text;
  const splitsPair =
    /[\ud800-\udbff]/.test(text.charAt(length - 1)) && /[\udc00-\udfff]/.test(text.charAt(length));
  return text.slice(0, Math.max(0, splitsPair ? length - 1 : length));
}
