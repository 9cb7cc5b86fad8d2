import { isPlainRecord, parseJson } from "../values/index.ts";

/** Some pages keep the login as a record, such as name, id and key, and send it like this. Empty for any other text. */
export function basicCredentialOf(stored: string): string {
  const record = parseJson(stored);
  const members = isPlainRecord(record) ? Object.values(record) : [];
  const isSimple = members.every((member) => ["string", "number"].includes(typeof member));
  return members.length > 1 && isSimple
    ? btoa(String.fromCodePoint(...new TextEncoder().encode(members.join(":"))))
    : "";
}
