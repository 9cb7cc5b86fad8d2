import { isJsonArray, isJsonObject, type JsonValue } from "./json-value.ts";

const EXECUTABLE_KEYS: ReadonlySet<string> = new Set([
  "executable",
  "script",
  "scripts",
  "plugin",
  "plugins",
  "regexscript",
  "regexscripts",
  "stscript",
  "quickreply",
  "quickreplies",
]);

/** Whether a key names content that other programs run. Case, white space, "_" and "-" make no difference. */
export function executableKey(key: string): boolean {
  return EXECUTABLE_KEYS.has(key.replace(/[\s_-]/g, "").toLowerCase());
}

/** The value without its executable keys, at any depth. Whatever holds none is shared, not copied. */
export function stripExecutableKeys(value: JsonValue): JsonValue {
  if (isJsonArray(value)) {
    const items = value.map(stripExecutableKeys);
    return items.every((item, index) => item === value[index]) ? value : items;
  }
  if (!isJsonObject(value)) return value;
  const members = Object.entries(value);
  const kept = members
    .filter(([key]) => !executableKey(key))
    .map(([key, member]) => [key, stripExecutableKeys(member)] as const);
  const unchanged = kept.length === members.length && kept.every(([key, member]) => member === value[key]);
  return unchanged ? value : Object.fromEntries(kept);
}
