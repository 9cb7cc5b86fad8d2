export const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/** The texts among the values that say something, one a line. */
export const joinLines = (...values: readonly unknown[]): string => values.filter(isText).join("\n");

export function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? "";
  } catch {
    // A value that refers to itself has no text.
    return "";
  }
}
