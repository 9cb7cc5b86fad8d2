import { isPlainRecord, redactSecrets } from "../base/index.ts";
import type { ProductEnvironment } from "../config/index.ts";

const SECRET_FIELD = /key|token|secret|authorization|signature|password|cookie|credential/i;
const SECRET_SETTING = /(?:KEY|TOKEN|SECRET|PASSWORD)$/;
const PROVIDER_KEY = /\bsk-[\w.-]{5,}\w/g;
const GATEWAY_TOKEN = /\btovixgw\.[\w-]+\.[\w-]+/g;
const MAIL_ADDRESS = /[\w.+-]{1,64}(?:@|%40)(?:[\w-]{1,63}\.){1,8}[a-z]{2,24}\b/gi;
/** A shorter one stands in for a key at a local model, and is part of ordinary words. */
const SHORTEST_KEY = 6;

/** The keys to blank, also as an address or JSON spells them. An endpoint may echo one whose form no pattern knows. */
export function keysOf(env: ProductEnvironment, otherKeys: readonly string[] = []): string[] {
  return Object.entries(env)
    .flatMap(([name, value]) => (SECRET_SETTING.test(name) && value ? [value.trim()] : []))
    .concat(otherKeys)
    .filter((key) => key.length >= SHORTEST_KEY)
    .flatMap((key) => [key, encodeURIComponent(key), key.replaceAll("/", "\\/")])
    .sort((left, right) => right.length - left.length);
}

export function redactText(text: string, keys: readonly string[]): string {
  const withoutTokens = text.replace(GATEWAY_TOKEN, "[redacted-token]");
  const withoutKeys = keys.reduce((rest, key) => rest.replaceAll(key, "[redacted-key]"), withoutTokens);
  const withoutSecrets = redactSecrets(withoutKeys.replace(PROVIDER_KEY, "[redacted-key]"));
  return withoutSecrets.replace(MAIL_ADDRESS, "[redacted-address]");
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
