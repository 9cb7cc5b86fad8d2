/** How many characters of each kind of text are kept in a stored event. */
export const DEFAULT_STRING_LIMIT = 2_000;
export const ASSISTANT_LIMIT = 16_000;
export const TOOL_RESULT_LIMIT = 4_000;
export const PROCESS_TEXT_LIMIT = 500;
export const SUBAGENT_TEXT_LIMIT = 1_200;
export const SUBAGENT_TOOL_RESULT_LIMIT = 800;

const MAX_ITEMS = 20;
const MAX_FIELDS = 30;
const MAX_DEPTH = 3;
const BULKY_FIELD = /thumbnail|dataurl|base64/i;

export function asText(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}

/** The first of the values that has a text, as text. */
export function firstAsText(...values: unknown[]): string {
  return values.map(asText).find(Boolean) ?? "";
}

/** Cuts a text and says in it how much is gone, so that nobody takes the rest for the whole. */
export function cutText(value: unknown, limit: number): string {
  const text = asText(value);
  if (text.length <= limit) return text;
  return `${text.slice(0, limit)}\n…[truncated ${text.length - limit} chars]`;
}

export function cutTextOrNull(value: unknown, limit: number): string | null {
  return value === undefined || value === null ? null : cutText(value, limit);
}

/** Bounds any value: its texts, the length of its lists, its fields and its nesting. */
export function compactValue(value: unknown, textLimit: number, depth = 0): unknown {
  if (value === undefined || value === null) return value;
  if (typeof value === "number" || typeof value === "boolean") return value;
  if (typeof value === "string") return cutText(value, textLimit);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ITEMS).map((item) => compactValue(item, textLimit, depth + 1));
  }
  if (typeof value !== "object") return null;
  if (depth >= MAX_DEPTH) return "[object]";
  const fields = Object.entries(value).slice(0, MAX_FIELDS);
  return Object.fromEntries(
    fields.map(([name, field]) => [name, compactField(name, field, textLimit, depth)]),
  );
}

function compactField(name: string, value: unknown, textLimit: number, depth: number): unknown {
  if (typeof value === "string" && BULKY_FIELD.test(name)) return `[omitted ${value.length} chars]`;
  return compactValue(value, textLimit, depth + 1);
}

export function compactOrNull(value: unknown, textLimit: number): unknown {
  return compactValue(value, textLimit) ?? null;
}
