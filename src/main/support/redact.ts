import { isPlainRecord, redactSecrets } from "../base/index.ts";
import type { ProductEnvironment } from "../config/index.ts";

const SECRET_FIELD = /key|token|secret|authorization|signature/i;
const SECRET_SETTING = /(?:KEY|TOKEN|SECRET|PASSWORD)$/;
const PROVIDER_KEY = /\bsk-[\w.-]{5,}\w/g;
const GATEWAY_TOKEN = /\btovixgw\.[\w-]+\.[\w-]+/g;
/** A shorter one stands in for a key at a local model, and is part of ordinary words. */
const SHORTEST_KEY = 6;

/** The keys of these settings. An endpoint may echo one whose form no pattern knows. */
export function keysOf(env: ProductEnvironment): string[] {
  return Object.entries(env)
    .flatMap(([name, value]) => (SECRET_SETTING.test(name) && value ? [value.trim()] : []))
    .filter((key) => key.length >= SHORTEST_KEY)
    .sort((left, right) => right.length - left.length);
}

export function redactText(text: string, keys: readonly string[]): string {
  const withoutTokens = text.replace(GATEWAY_TOKEN, "[redacted-token]");
  const withoutKeys = keys.reduce((rest, key) => rest.replaceAll(key, "[redacted-key]"), withoutTokens);
  return redactSecrets(withoutKeys.replace(PROVIDER_KEY, "[redacted-key]"));
}

/** A copy without secrets. A field that is named like one becomes a text, so `Value` must declare no such field. */
export function redact<Value>(value: Value, keys: readonly string[]): Value {
  return redactTexts(value, keys, (name) => SECRET_FIELD.test(name));
}

/** A copy in whose texts no secret stands. */
export function redactTexts<Value>(
  value: Value,
  keys: readonly string[],
  isSecretField?: (name: string) => boolean,
): Value {
  const copy = (part: unknown): unknown => {
    if (typeof part === "string") return redactText(part, keys);
    if (Array.isArray(part)) return part.map(copy);
    if (!isPlainRecord(part)) return part;
    return Object.fromEntries(
      Object.entries(part).map(([name, field]) => [
        name,
        isSecretField?.(name) && field ? "[redacted]" : copy(field),
      ]),
    );
  };
  return copy(value) as Value;
}
