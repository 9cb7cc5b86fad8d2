import { unescape as percentDecode } from "node:querystring";
import { isPlainRecord, parseJson } from "../../../../shared/values/index.ts";
import {
  basicCredentialOf,
  type HeaderRule,
  type StorageState,
} from "../../../../shared/web-systems/index.ts";
import { digestOf } from "../common/secrets.ts";

/** `domain` only records where a cookie was seen: the executor looks it up for the address of each request. */
export type LearnedHeaderRule = HeaderRule & { readonly domain?: string };

/** One value of the session, with the way to it. */
export interface StoredValue {
  readonly place: Omit<LearnedHeaderRule, "name" | "format">;
  readonly value: string;
}

interface HeaderSource {
  readonly rule: Omit<LearnedHeaderRule, "name">;
  /** Too long to equal a header by chance. */
  readonly isKey: boolean;
}

const looksLikeKey = (text: string) => /^(?!https?:)(?=.*\d).{16,}$/.test(text);

const MAX_JSON_DEPTH = 4;
const SCHEMES = ["", "Bearer ", "bearer ", "Token ", "JWT ", "Basic ", "Session "];

/** Applications often store one record that holds the token among other things. */
function textsInside(value: unknown, path: readonly string[] = []): [jsonPath: string, text: string][] {
  if (typeof value === "string") return [[path.join("."), value]];
  if (!isPlainRecord(value) || path.length >= MAX_JSON_DEPTH) return [];
  return Object.entries(value).flatMap(([name, member]) =>
    name.includes(".") ? [] : textsInside(member, [...path, name]),
  );
}

/** Whole items first: local storage, session storage, cookies. Then what lies encoded inside them. */
export function storageEntries({ origins, tovixSessionStorage = [], cookies }: StorageState): StoredValue[] {
  const whole: StoredValue[] = [
    ...origins.flatMap(({ origin, localStorage }) =>
      localStorage.map(({ name, value }) => ({
        place: { source: "localStorage", key: name, origin } as const,
        value,
      })),
    ),
    ...tovixSessionStorage.flatMap(({ origin, sessionStorage }) =>
      sessionStorage.map(({ name, value }) => ({
        place: { source: "sessionStorage", key: name, origin } as const,
        value,
      })),
    ),
    ...cookies.map(({ name, value, domain }) => ({
      place: { source: "cookie", key: name, domain } as const,
      value,
    })),
  ];
  const inside = whole.flatMap(({ place, value }): StoredValue[] => [
    ...textsInside(parseJson(value)).map(([jsonPath, text]) => ({
      place: { ...place, jsonPath },
      value: text,
    })),
    { place: { ...place, decode: true }, value: percentDecode(value) },
    { place: { ...place, joined: true }, value: basicCredentialOf(value) },
  ]);
  return [...whole, ...inside].filter(({ value }) => value);
}

/** Only fixed formats are known, so that no other part of a header's text can reach the recipe. */
export function headerSources(stored: readonly StoredValue[]): Map<string, HeaderSource> {
  const sources = SCHEMES.flatMap((scheme) =>
    stored.map(({ place, value }) => ({ text: scheme + value, place, format: `${scheme}{{value}}` })),
  );
  // By the header's text, and by the digest that our own recordings have for it. The first source wins.
  return new Map(
    sources.reverse().flatMap(({ text, place, format }) => {
      const source = { rule: { ...place, format }, isKey: looksLikeKey(text) };
      return [text, digestOf(text)].map((recorded) => [recorded, source] as const);
    }),
  );
}
