import { parseJson } from "../../../shared/values/index.ts";
import type { StorageState } from "../../../shared/web-systems/index.ts";

const SECRET_NAME = /token|auth|sess|sid|jwt|csrf|xsrf/i;
/** A shorter value, or one with blanks, may be an ordinary word of the answer. */
const SECRET_VALUE = /^[\w.~+/=%|:-]{16,}$/;

/** Also those inside a stored JSON text. */
function secretsIn(name: string, value: unknown): string[] {
  if (typeof value === "object") return Object.entries(value ?? {}).flatMap((member) => secretsIn(...member));
  if (typeof value !== "string") return [];
  if (/^[[{"]/.test(value)) return secretsIn(name, parseJson(value));
  return SECRET_NAME.test(name) && SECRET_VALUE.test(value) ? [value] : [];
}

export function secretsOf({ cookies, origins, tovixSessionStorage = [] }: StorageState): string[] {
  const items = [
    ...cookies,
    ...origins.flatMap(({ localStorage }) => localStorage),
    ...tovixSessionStorage.flatMap(({ sessionStorage }) => sessionStorage),
  ];
  return items.flatMap(({ name, value }) => secretsIn(name, value));
}

/** Systems repeat the session in their answers: as ";jsessionid=" in each address, or in the user's profile. */
export function withoutSecrets<Answer extends object>(answer: Answer, secrets: readonly string[]): Answer {
  const redact = (text: string) =>
    secrets.reduce((rest, secret) => rest.replaceAll(secret, "<redacted>"), text);
  return JSON.parse(
    JSON.stringify(answer, (_, value) => (typeof value === "string" ? redact(value) : value)),
  );
}
