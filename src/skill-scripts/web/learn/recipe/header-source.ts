import { unescape as percentDecode } from "node:querystring";
import { isPlainRecord, parseJson } from "../../../../shared/values/index.ts";
import type { HeaderRule, StorageState } from "../../../../shared/web-systems/index.ts";

/** `domain` only records where a cookie was seen: the executor looks it up for the address of each request. */
export type LearnedHeaderRule = HeaderRule & { readonly domain?: string };

/** One value of the session, with the way to it. */
export interface StoredValue {
  readonly place: Omit<LearnedHeaderRule, "name" | "format">;
  readonly value: string;
}

const MAX_JSON_DEPTH = 4;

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
  ]);
  return [...whole, ...inside].filter(({ value }) => value);
}

/** Only two formats are known, so that no other part of a header's text can reach the recipe. */
export function resolveHeaderSource(
  name: string,
  headerValue: string,
  stored: readonly StoredValue[],
): LearnedHeaderRule | null {
  for (const prefix of ["", "Bearer "]) {
    const found = stored.find(({ value }) => prefix + value === headerValue);
    if (found) return { name, ...found.place, format: `${prefix}{{value}}` };
  }
  return null;
}
