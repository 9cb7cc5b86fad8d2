/*
 * Turns the parsed JSON of a spec into the normalized form that the other steps build on, or
 * throws an error naming the broken rule. The top members are checked first, then the actions in
 * their order, which share one set of taken ids. Texts are trimmed before they are judged, so the
 * checks apply to the values that are returned.
 */
import { fieldsOf, firstText, listOf, plainText } from "../../../shared/values/index.ts";
import {
  isHostAllowed,
  normalizeAllowList,
  normalizeDomain,
  RISK_ORDER,
} from "../../../shared/web-systems/index.ts";
import { ID_RE, type SpecAction, type WebSystemSpec } from "../model/index.ts";

const CONFIRMATION_LEVELS = ["none", "review", "explicit"] as const;

const trimmed = (value: unknown) => plainText(value).trim();
const textsOf = (list: unknown) => listOf(list).map(trimmed).filter(Boolean);

/**
 * The assertion signature also narrows the type: after it, a risk or confirmation that was looked
 * up is no longer possibly undefined. An empty text fails as well.
 */
function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

function validateAction(given: unknown, index: number, takenIds: Set<string>): SpecAction {
  const action = fieldsOf(given);
  const at = `actions[${index}]`;
  // Lowercased before the comparison, so "query-orders" and "Query-Orders " are duplicates.
  const id = trimmed(action.id).toLowerCase();
  check(ID_RE.test(id), `${at}.id is invalid`);
  check(!takenIds.has(id), `duplicate action id: ${id}`);
  takenIds.add(id);
  const name = trimmed(action.name);
  check(name, `${at}.name is required`);
  // A missing risk means read, but the case is not folded: "Read" is refused.
  const risk = RISK_ORDER.find((level) => level === trimmed(action.risk || "read"));
  check(risk, `${at}.risk is invalid`);
  // The default depends on the risk: none for a read, review for the others. A destructive action
  // that leaves it out therefore gets review and fails the last check below, so it has to say
  // explicit itself.
  const wanted = trimmed(action.confirmation || (risk === "read" ? "none" : "review"));
  const confirmation = CONFIRMATION_LEVELS.find((level) => level === wanted);
  check(confirmation, `${at}.confirmation is invalid`);
  check(
    risk === "read" || confirmation !== "none",
    `${at} non-read actions require review or explicit confirmation`,
  );
  check(
    risk !== "destructive" || confirmation === "explicit",
    `${at} destructive actions require explicit confirmation`,
  );
  check(listOf(action.steps).length > 0, `${at}.steps must be a non-empty array`);
  // The given members are spread first so that the normalized ones replace them.
  return {
    ...action,
    ...{ id, name, risk, confirmation },
    entry: trimmed(action.entry),
    intentExamples: textsOf(action.intentExamples),
    steps: textsOf(action.steps),
    selectors: listOf(action.selectors).filter(Boolean),
  };
}

/** Throws at the first rule that fails. Members that it does not know stay. */
export function validateSpec(given: unknown): WebSystemSpec {
  const spec = fieldsOf(given);
  const id = trimmed(spec.id).toLowerCase();
  check(ID_RE.test(id), "id must be lowercase letters/digits/hyphens and start with a letter");
  // Either name stands in for the other when only one is given.
  const name = firstText(spec.name, spec.systemName).trim();
  const systemName = firstText(spec.systemName, name).trim();
  check(name && systemName, "name/systemName is required");
  const baseUrl = trimmed(spec.baseUrl);
  check(/^https?:\/\//i.test(baseUrl), "baseUrl must start with http:// or https://");
  check(listOf(spec.allowedDomains).length > 0, "allowedDomains must be a non-empty array");
  // A list like [" "] passes the length check, becomes empty here, and is refused by the host
  // check that follows.
  const allowedDomains = normalizeAllowList(textsOf(spec.allowedDomains));
  const host = normalizeDomain(baseUrl);
  check(
    isHostAllowed(host, allowedDomains),
    `allowedDomains must include baseUrl host or parent domain: ${host}`,
  );
  const summary = trimmed(spec.summary) || `${systemName} web system automation.`;
  check(listOf(spec.actions).length > 0, "actions must be a non-empty array");
  const takenIds = new Set<string>();
  const actions = listOf(spec.actions).map((action, index) => validateAction(action, index, takenIds));
  return { ...spec, id, name, systemName, baseUrl, allowedDomains, summary, actions };
}
