import type { SpecAction } from "../spec.ts";

const MAX_SLUG = 48;
const MAX_KEYWORDS = 24;

export const actionName = ({ id }: SpecAction) => `web.${id}`;

export const isHighRisk = ({ risk }: SpecAction) => risk === "submit" || risk === "destructive";

export const intentsOf = ({ name, intentExamples }: SpecAction) =>
  intentExamples.length > 0 ? intentExamples : [name];

/** Letters and digits of every script stay. */
export function slugify(text: string, fallback: string): string {
  const words = text.toLowerCase().replace(/["']/g, "");
  const hyphenated = words.replace(/[^\p{L}\p{N}]+/gu, "-").replace(/^-|-$/g, "");
  return hyphenated.slice(0, MAX_SLUG) || fallback;
}

export const slugOfUrl = (url: string) =>
  url
    .replace(/[^a-z0-9]+/gi, "-")
    .toLowerCase()
    .slice(0, MAX_SLUG);

export const wholeTextOf = ({ name, entry, intentExamples, steps }: SpecAction) =>
  [name, entry, ...intentExamples, ...steps].join(" ");

export const actionKeywords = (action: SpecAction) =>
  [...new Set(wholeTextOf(action).match(/[\p{L}\p{N}_-]{2,}/gu))].slice(0, MAX_KEYWORDS);

/** The last step of the way through the menus names what the action works on. */
export function objectNameOf({ entry, name }: SpecAction): string {
  const steps = entry.split(/[>/|｜,，]/).map((step) => step.trim());
  return steps.findLast(Boolean) ?? name;
}
