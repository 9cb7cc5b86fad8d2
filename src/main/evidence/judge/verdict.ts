import { fieldsOf, listOf, parseJson, recordsOf, textOf } from "../../../shared/values/index.ts";

export interface Ruling {
  readonly isSupported: boolean;
  /** The part of the sentence that is wrong, where the judge names it. */
  readonly wrong: string;
}

/** In the order of asking. Null where the judge said nothing of a claim. */
export type Rulings = readonly (Ruling | null)[];

/** An object with at most one level of objects inside. The reasoning before a verdict holds braces of its own. */
const SHALLOW_OBJECT = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}/g;

/** Null for a reply that holds no verdict. What it says of claims that were not asked about is ignored. */
export function parseRulings(reply: string, claimCount: number): Rulings | null {
  const verdict = (reply.match(SHALLOW_OBJECT) ?? [])
    .map((candidate) => fieldsOf(parseJson(candidate)))
    .findLast(({ claims }) => listOf(claims).length > 0);
  if (!verdict) return null;
  const entries = recordsOf(verdict.claims);
  return Array.from({ length: claimCount }, (_, index) => {
    const { supported, wrong } = entries.find(({ claim }) => Number(claim) === index + 1) ?? {};
    return typeof supported === "boolean" ? { isSupported: supported, wrong: textOf(wrong).trim() } : null;
  });
}
