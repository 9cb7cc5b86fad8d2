/* Finds what identifies a person in a raw case, so that it can be removed wherever else it stands. */
import { firstText, isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";
import KEYS from "./personal-keys.json" with { type: "json" };

const KINDS = ["person", "identity", "recordNumber", "detail"] as const;
export type PersonalKind = (typeof KINDS)[number];

export interface PersonalValue {
  readonly kind: PersonalKind;
  readonly text: string;
}

/** "Patient Name", "patient_name" and "patientName" are one key. */
export const plainKey = (key: string) =>
  key
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[\s_:-]/g, "");

export const kindOfKey = (key: string) => KINDS.find((kind) => KEYS[kind].includes(plainKey(key)));

/** What a form holds where the value is not known, or a role in place of a name. It identifies nobody. */
export const isFiller = (text: string) =>
  !/[\p{L}\p{N}]/u.test(text) || KEYS.fillers.includes(text.trim().toLowerCase());

const CHINESE_LABELS = KINDS.flatMap((kind) => KEYS[kind])
  .filter((key) => /\p{Script=Han}/u.test(key))
  .join("|");

/** Up to the next field. A bracket begins what is scrubbed already. */
const FIELD_VALUE = String.raw`(?:(?!${CHINESE_LABELS}|性别|年龄)[^\s,;:，。；：、[])+`;

/** A field of the paper form that was copied into prose, such as "联系人：李四". */
const LABELLED = new RegExp(String.raw`(${CHINESE_LABELS})\s*[:：]\s*(${FIELD_VALUE})`, "g");

function labelledValuesIn(text: string): PersonalValue[] {
  return [...text.matchAll(LABELLED)].flatMap(([, label = "", value = ""]) => {
    const kind = kindOfKey(label);
    // An identity number in prose may be a relative's, and must not become the patient's link.
    return kind ? [{ kind: kind === "identity" ? "detail" : kind, text: value }] : [];
  });
}

interface Place {
  /** Of the nearest personal key above. */
  readonly kind?: PersonalKind | undefined;
  /** A bare `name` here is a person's; elsewhere it names a diagnosis, a lab or a drug. */
  readonly describesPerson: boolean;
}

function placeOf(key: string, record: LooseRecord, outer: Place): Place {
  const plain = plainKey(key);
  if (KEYS.holders.includes(plain))
    return { kind: typeof record[key] === "string" ? "person" : outer.kind, describesPerson: true };
  if (plain === "name" && outer.describesPerson) return { kind: "person", describesPerson: false };
  // A row of a table, such as {"name": "联系人", "value": "李四"}, has its label beside the value.
  const label = plain === "value" ? firstText(record.name, record.label, record.key) : key;
  return { kind: kindOfKey(label) ?? outer.kind, describesPerson: false };
}

/** Depth first, in the order of the keys. */
export function personalValuesIn(value: unknown, place: Place = { describesPerson: true }): PersonalValue[] {
  if (Array.isArray(value)) return value.flatMap((item) => personalValuesIn(item, place));
  if (isPlainRecord(value))
    return Object.keys(value).flatMap((key) => personalValuesIn(value[key], placeOf(key, value, place)));
  if (typeof value !== "string" && typeof value !== "number") return [];
  const text = String(value).trim();
  // An identity number given as a JSON number has lost its last digits, and could link two patients.
  const kind = place.kind === "identity" && typeof value === "number" ? "detail" : place.kind;
  return [...(kind ? [{ kind, text }] : []), ...labelledValuesIn(text)].filter(({ text }) => !isFiller(text));
}

/** The structural check reports a bare `name` of the patient, so it is removed only after that has run. */
export function withoutBareNames(record: LooseRecord): LooseRecord {
  const clean = (holder: unknown): unknown =>
    Array.isArray(holder) ? holder.map(clean) : isPlainRecord(holder) ? withoutBareNames(holder) : holder;
  return Object.fromEntries(
    Object.entries(record)
      .filter(([key]) => plainKey(key) !== "name")
      .map(([key, value]) => [key, KEYS.holders.includes(plainKey(key)) ? clean(value) : value]),
  );
}
