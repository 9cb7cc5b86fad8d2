export interface ByteRange {
  start: number;
  /** Inclusive, as the header counts. */
  end: number;
}

/**
 * Reads a `Range` header. Null means the whole body: there was no range, or one that a server may ignore
 * (several ranges, another unit). "unsatisfiable" lies outside the body.
 */
export function parseRange(header: string | undefined, size: number): ByteRange | null | "unsatisfiable" {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header ?? "");
  if (!match || (!match[1] && !match[2])) return null;
  const [first, last] = [match[1], match[2]].map((digits) => (digits ? Number(digits) : null));
  if (first === null || first === undefined) {
    const length = Math.min(last ?? 0, size);
    return length === 0 ? "unsatisfiable" : { start: size - length, end: size - 1 };
  }
  if (last !== null && last !== undefined && last < first) return null;
  if (first >= size) return "unsatisfiable";
  return { start: first, end: Math.min(last ?? size - 1, size - 1) };
}
