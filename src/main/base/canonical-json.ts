import { compareCodeUnits, isPlainRecord } from "../../shared/values/index.ts";

/** Signer and verifier must agree whatever the machine's language is, so the order's locale is named. */
const keyOrder = new Intl.Collator("en", {
  sensitivity: "variant",
  caseFirst: "false",
  ignorePunctuation: false,
});

function compareKeys(left: string, right: string): number {
  return keyOrder.compare(left, right) || compareCodeUnits(left, right);
}

/** The one text of a JSON value, whatever the order of its members: what is hashed and signed. */
export function stableStringify(value: unknown, order = compareKeys): string {
  if (Array.isArray(value)) return `[${value.map((item) => stableStringify(item ?? null, order)).join(",")}]`;
  if (isPlainRecord(value)) {
    const members = Object.keys(value)
      .filter((key) => value[key] !== undefined)
      .sort(order)
      .map((key) => `${JSON.stringify(key)}:${stableStringify(value[key], order)}`);
    return `{${members.join(",")}}`;
  }
  const text = JSON.stringify(value);
  if (text === undefined) throw new TypeError(`A ${typeof value} has no JSON text.`);
  return text;
}
