import { isPlainRecord, type LooseRecord } from "../../../../shared/values/index.ts";

/** Resolving a URL percent-encodes the braces in its path and in its query values. */
const PLACEHOLDERS = /\{\{\s*([\w.]+)\s*\}\}|%7B%7B([\w.]+)%7D%7D/gi;
const ONE_PLACEHOLDER = /^\{\{\s*([\w.]+)\s*\}\}$/;

export const textForm = (value: unknown) =>
  typeof value === "object" ? JSON.stringify(value) : String(value);

/** Undefined when a step leads nowhere. The empty path gives the whole value. */
export function valueAtPath(value: unknown, path: string): unknown {
  const step = (from: unknown, name: string): unknown =>
    typeof from === "object" && from !== null && Object.hasOwn(from, name)
      ? Reflect.get(from, name)
      : undefined;
  return path ? path.split(".").reduce(step, value) : value;
}

/** In one pass, so that a value that looks like a placeholder stays as it is. A placeholder without a value stays. */
export function bindText(text: string, bindings: LooseRecord, isUrl = false): string {
  return text.replace(PLACEHOLDERS, (written, plain?: string, encoded?: string) => {
    const value = valueAtPath(bindings, plain ?? encoded ?? "");
    if (value === undefined) return written;
    return isUrl || encoded ? encodeURIComponent(textForm(value)) : textForm(value);
  });
}

/** A text that is one placeholder becomes the bound value with its own type. */
export function applyBindings(template: unknown, bindings: LooseRecord): unknown {
  if (Array.isArray(template)) return template.map((item) => applyBindings(item, bindings));
  if (isPlainRecord(template))
    return Object.fromEntries(
      Object.entries(template).map(([name, item]) => [name, applyBindings(item, bindings)]),
    );
  if (typeof template !== "string") return template;
  const name = ONE_PLACEHOLDER.exec(template)?.[1];
  const value = name && valueAtPath(bindings, name);
  return value === undefined ? bindText(template, bindings) : value;
}

/** The name of the first placeholder anywhere in the template that has no value. */
export function firstUnbound(template: unknown, bindings: LooseRecord): string | undefined {
  const names = [...JSON.stringify(template).matchAll(PLACEHOLDERS)].map(
    ([, plain, encoded]) => plain ?? encoded,
  );
  return names.find((name = "") => valueAtPath(bindings, name) === undefined);
}
