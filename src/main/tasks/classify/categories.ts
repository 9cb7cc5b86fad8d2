/*
 * Matches a request against the term lists of the registry's categories, and recognises messages
 * that merely ask to continue. Each category is compiled into a matcher once and reused as long as
 * its object lives.
 */
import { Vocabulary } from "../../words/index.ts";
import { hasScheduledTaskNegation } from "./negations.ts";
import type { Category, TaskIntelligenceRegistry } from "./registry.ts";
import { REQUEST_WORDS } from "./words/index.ts";

/**
 * Keyed by the category object, so a registry with new objects gets new matchers and the old ones
 * can be collected.
 */
const matchers = new WeakMap<Category, (text: string) => boolean>();

/**
 * One strong term is enough, while weak ones count only from two upwards. A weak term must also
 * stand in the category's terms to have an effect.
 */
function compile({ terms, weakTerms }: Category): (text: string) => boolean {
  const isWeak = (term: string) => weakTerms.some((weak) => weak.toLowerCase() === term.toLowerCase());
  const strong = new Vocabulary(terms.filter((term) => !isWeak(term)));
  const weak = terms.filter(isWeak).map((term) => new Vocabulary([term]));
  return (text) => strong.occursIn(text) || weak.filter((term) => term.occursIn(text)).length >= 2;
}

function categoryMatches(category: Category, text: string): boolean {
  const matches = matchers.get(category) ?? compile(category);
  matchers.set(category, matches);
  return matches(text);
}

/** The registry's categories whose terms the request holds, in the registry's order. */
export function matchedCategories(text: string, { categories }: TaskIntelligenceRegistry): string[] {
  // "Don't make a scheduled task of it" does not speak of tasks.
  const meant = hasScheduledTaskNegation(text) ? REQUEST_WORDS.scheduledTask.replaceIn(text, " ") : text;
  return [...categories].filter(([, category]) => categoryMatches(category, meant)).map(([id]) => id);
}

const squeezed = (text: string) => text.toLowerCase().replace(/[\s，。！？!?.,;；:]/g, "");

/** Whether a message says "go on" and nothing else. */
export function isLowInformationContinuation(text: string, registry: TaskIntelligenceRegistry): boolean {
  const { terms, genericObjects } = registry.lowInformationContinuation;
  const message = squeezed(text);
  // The check for an empty term is needed because every string includes the empty one. At least
  // one continuation term must occur: generic objects alone would also leave nothing below, yet
  // ask for no continuation.
  if (!terms.map(squeezed).some((term) => term && message.includes(term))) return false;
  return (
    [...terms, ...genericObjects].reduce((rest, term) => rest.replaceAll(squeezed(term), ""), message) === ""
  );
}
