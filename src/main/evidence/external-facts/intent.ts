import type { ExternalFactIntent } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { requestEdges } from "../../words/index.ts";
import { emptyVerificationPlan, mergeExternalClaimPlans } from "../plan/verification-plan.ts";
import { WORDS } from "./words/index.ts";

/** Task categories whose work stays on this machine. */
const LOCAL_ONLY_CATEGORIES: ReadonlySet<string> = new Set([
  "agent_quality",
  "architecture_audit",
  "bugfix",
  "code",
  "config",
  "document",
  "media",
  "runtime",
  "server",
  "ui",
]);

export function inactiveExternalFactIntent(): ExternalFactIntent {
  return {
    detected: false,
    active: false,
    explicitResearch: false,
    researchProhibited: false,
    operationalRequest: false,
    reasonCodes: [],
    requiresFreshness: false,
    requiresSourceLinks: false,
    scopeClarificationRecommended: false,
    scopeClarificationRequired: false,
    scopeDisclosureRequired: false,
    verificationPlan: emptyVerificationPlan(),
  };
}

/** Whether the answer to a message must be researched and cited, judged from the message alone. */
export function classifyExternalFactIntent(message: string): ExternalFactIntent {
  const text = requestEdges(message.trim());
  const has = (words: keyof typeof WORDS) => WORDS[words].occursIn(text);
  const request = has("request");
  const highStakes = WORDS.highStakes.occursIn(WORDS.carriers.replaceIn(text, " "));
  const explains = has("needsNoSource") && !has("dosage");
  const link = has("link") && !(has("drafting") && has("carriedLink"));
  // A word of rank or time alone proves little: "top 5 tips", "what should I cook today?". Where a request is
  // misread as plain, a turn that goes to the web is checked all the same, and one that doesn't is never "verified".
  const changes = has("newest") || has("changing");
  const ranking = has("ranking") && (has("ranked") || changes);
  const superlative = has("superlative") && (changes || !has("geography"));
  const freshness = WORDS.freshness.occursIn(WORDS.idleTimeWords.replaceIn(text, " "));
  const creative = has("creative");
  const compares = ranking || superlative;
  const researchProhibited = has("researchProhibited");
  const looksUp = has("lookUp") && (compares || freshness || link || highStakes);
  const explicitResearch = !researchProhibited && (has("researchAllowed") || has("explicitWeb") || looksUp);

  const reasons = {
    ranking,
    superlative_comparison: superlative,
    explicit_web_research: explicitResearch,
    user_url: link,
    freshness: freshness && changes && request && !creative && !has("aboutAssistant"),
    high_stakes: highStakes && ((request && !explains) || compares || explicitResearch),
  };
  const pointsOutside = explicitResearch || link;
  const isOnlyCreative = creative && !pointsOutside && !reasons.high_stakes;
  const isOnlyRewording = (has("rewording") || (has("drafting") && !has("newest"))) && !pointsOutside;
  const isOnlyInternal = has("internalData") && !has("externalScope") && !explicitResearch;
  if (isOnlyCreative || isOnlyRewording || isOnlyInternal) return inactiveExternalFactIntent();

  const reasonCodes = Object.entries(reasons).flatMap(([code, holds]) => (holds ? [code] : []));
  const detected = reasonCodes.length > 0;
  return {
    ...inactiveExternalFactIntent(),
    detected,
    active: detected,
    explicitResearch,
    researchProhibited,
    operationalRequest: has("operational"),
    reasonCodes,
    requiresFreshness: detected,
    requiresSourceLinks: detected,
  };
}

/** "Fix the current build" holds a time word, and is work on the workspace all the same. */
export function shouldActivateExternalFact(
  intent: ExternalFactIntent,
  categories: readonly string[],
): boolean {
  if (!intent.detected) return false;
  if (!intent.operationalRequest) return true;
  if (categories.includes("release")) return false;
  return intent.explicitResearch || !categories.some((category) => LOCAL_ONLY_CATEGORIES.has(category));
}

/** What the previous turn of a task left of its contract. */
export interface PreviousExternalFacts {
  readonly externalFact?: {
    readonly reasonCodes?: readonly string[];
    readonly researchProhibited?: boolean;
    readonly verificationPlan?: unknown;
  } | null;
  readonly intentContract?: { readonly constraints?: readonly string[] } | null;
}

/** A turn that continues research keeps its reasons and its plan, and a ban on searching unless it says otherwise. */
export function inheritExternalFactIntent(
  taskType: string,
  current: ExternalFactIntent,
  previous: PreviousExternalFacts | null,
): ExternalFactIntent {
  if (taskType !== "external_fact") return current;
  const earlier = previous?.externalFact;
  const constraints = previous?.intentContract?.constraints ?? [];
  const wasProhibited =
    earlier?.researchProhibited === true || WORDS.researchProhibited.occursIn(constraints.join("\n"));
  const speaksForItself = current.detected || current.explicitResearch || current.researchProhibited;
  const reasonCodes = distinct([...(earlier?.reasonCodes ?? []), ...current.reasonCodes]);
  const plan = mergeExternalClaimPlans(current.verificationPlan, earlier?.verificationPlan);
  return {
    ...current,
    active: true,
    detected: true,
    reasonCodes: reasonCodes.length > 0 ? reasonCodes : ["inherited_external_fact"],
    requiresFreshness: true,
    requiresSourceLinks: true,
    researchProhibited: speaksForItself ? current.researchProhibited : wasProhibited,
    scopeClarificationRecommended: plan.clarificationRequired,
    scopeClarificationRequired: plan.clarificationRequired,
    scopeDisclosureRequired: plan.scopeDisclosureRequired,
    verificationPlan: plan,
    suppressedByOperationalTask: false,
  };
}
