/* Every value and every key is examined, also under keys that nobody expected. In doubt, more is removed. */
import { createHmac } from "node:crypto";
import { isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";
import { isFiller, kindOfKey, personalValuesIn, plainKey } from "./personal-values.ts";
import { createScrubber } from "./scrub-text.ts";

const PSEUDONYM_FORM = /^P-[0-9a-f]{12}$/;

export interface Audit {
  dropped: number;
  pseudonymized: number;
  textScrubbed: number;
}

/** Empty for a value that identifies nobody: all who lack a number would otherwise share one pseudonym. */
function pseudonym(value: unknown, salt: string): string {
  const text = (typeof value === "object" && value ? JSON.stringify(value) : String(value ?? "")).trim();
  if (isFiller(text)) return "";
  if (PSEUDONYM_FORM.test(text)) return text;
  return `P-${createHmac("sha256", salt).update(text).digest("hex").slice(0, 12)}`;
}

/** Running it on its own result changes nothing, so a stored case can be corrected and stored again. */
export function deidentifyCase(raw: LooseRecord, salt: string): { deidentified: LooseRecord; audit: Audit } {
  if (!salt) throw new Error("The pseudonym key must not be empty.");
  const personal = personalValuesIn(raw);
  const scrub = createScrubber(personal.filter(({ text }) => !PSEUDONYM_FORM.test(text)));
  const audit: Audit = { dropped: 0, pseudonymized: 0, textScrubbed: 0 };

  const walk = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(walk);
    if (isPlainRecord(value)) return walkRecord(value);
    if (typeof value !== "string" && !Number.isInteger(value)) return value;
    const scrubbed = scrub(String(value));
    if (scrubbed === String(value)) return value;
    audit.textScrubbed++;
    return scrubbed;
  };
  const walkMember = ([key, value]: [string, unknown]): [string, unknown][] => {
    const kind = kindOfKey(key);
    if (!kind) return [[scrub(key), walk(value)]];
    if (kind === "recordNumber") {
      audit.pseudonymized++;
      return [[key, pseudonym(value, salt)]];
    }
    if (plainKey(key) !== "patientkey") audit.dropped++;
    return [];
  };
  const walkRecord = (record: LooseRecord) => Object.fromEntries(Object.entries(record).flatMap(walkMember));

  const deidentified = walkRecord(raw);
  const identity = personal.find(({ kind }) => kind === "identity");
  if (!identity) return { deidentified, audit };
  audit.pseudonymized++;
  return { deidentified: { ...deidentified, patientKey: pseudonym(identity.text, salt) }, audit };
}
