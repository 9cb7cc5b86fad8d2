/* Each rule answers the field's normal form, or throws with the field's name. */

import { isPlainRecord, type LooseRecord, plainText, uniqueStrings } from "../../../shared/values/index.ts";

export const ID_RE = /^[a-z][a-z0-9-]{1,63}$/;
const ACTION_RE = /^[a-z][a-z0-9-]{1,31}\.[a-z][a-z0-9_.-]{1,95}$/;

export const text = (value: unknown, limit = 300): string =>
  plainText(value).replace(/\s+/g, " ").trim().slice(0, limit);

export function requiredText(value: unknown, field: string): string {
  if (!text(value)) throw new Error(`${field} is required`);
  return text(value);
}

export function requiredTexts(value: unknown, field: string): string[] {
  if (!Array.isArray(value)) throw new Error(`${field} must be an array`);
  const entries = uniqueStrings(value);
  if (!entries.length) throw new Error(`${field} must be a non-empty array`);
  return entries;
}

export function requiredRecord(value: unknown, field: string): LooseRecord {
  if (!isPlainRecord(value)) throw new Error(`${field} must be an object`);
  return value;
}

export const record = (value: unknown, field: string): LooseRecord => requiredRecord(value || {}, field);

export function identifier(value: unknown): string {
  const id = plainText(value).trim().toLowerCase();
  if (!ID_RE.test(id))
    throw new Error(
      "id must start with a lowercase letter and contain only lowercase letters, digits, or hyphens",
    );
  return id;
}

export function actionName(name: string, field: string): string {
  if (!ACTION_RE.test(name)) throw new Error(`${field} is invalid: ${name}`);
  return name;
}

export function address(value: unknown, field: string): string {
  const url = plainText(value).trim();
  if (!/^https?:\/\//i.test(url)) throw new Error(`${field} must start with http:// or https://`);
  return url.replace(/#.*/s, "");
}

export function oneOf<Choice extends string>(
  choices: readonly Choice[],
  given: string,
  field: string,
): Choice {
  const choice = choices.find((each) => each === given);
  if (!choice) throw new Error(`${field} is invalid: ${given}`);
  return choice;
}
