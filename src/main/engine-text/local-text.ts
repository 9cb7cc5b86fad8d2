/** ASCII but not printable. The control characters above it can't break a line for the engine. */
const CONTROL_CHARACTERS = /[^ -~\u0080-\uffff]/g;

/**
 * Makes a local name or path safe inside a text for the engine: a crafted file name cannot begin a line of
 * its own. Nothing reads the escapes back.
 */
export function escapeLocalPathText(value: unknown): string {
  return String(value ?? "").replace(
    CONTROL_CHARACTERS,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}
