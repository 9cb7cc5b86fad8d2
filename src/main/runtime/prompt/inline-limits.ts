/** A limit from the environment; what is no number above 0 leaves the default. */
function limitFrom(name: string, fallback: number): number {
  const value = Number(process.env[name]);
  return value > 0 ? value : fallback;
}

const DEFAULT_MAX_INLINE_FILE_BYTES = limitFrom("TOVIX_OPENCODE_MAX_INLINE_FILE_BYTES", 8 * 1024 * 1024);

export const DEFAULT_MAX_TEXT_ATTACHMENT_CHARS = limitFrom(
  "TOVIX_OPENCODE_MAX_TEXT_ATTACHMENT_CHARS",
  80_000,
);

/** How large a file may be to travel inside a prompt, as text or as it is. */
export function inlineByteLimit(wanted: number | undefined): number {
  return wanted !== undefined && Number.isFinite(wanted) && wanted >= 0
    ? wanted
    : DEFAULT_MAX_INLINE_FILE_BYTES;
}
