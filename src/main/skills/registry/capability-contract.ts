/*
 * Fills up a loosely typed capability block until it is a whole contract, so that readers need no
 * defaults of their own. For most choices the candidates are lined up by preference, the block's
 * own value before the fallback's, and a constant closes the line. Unknown words and empty lists
 * are passed over without a report. The risk level is settled first, because the default
 * confirmation follows from it.
 */
import type { SkillCapabilityContract } from "../../../shared/records/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { plainText, uniqueStrings } from "../manifest/index.ts";

/**
 * Stamped on each contract, whatever version the block itself gives.
 */
const CONTRACT_SCHEMA_VERSION = 1;
const KINDS = ["workflow", "quality", "tool", "connector", "runtime", "router"] as const;
const RISK_LEVELS = ["low", "medium", "high"] as const;
const CONFIRMATIONS = ["none", "before_mutation", "always"] as const;
/**
 * Counts only where neither block names a valid confirmation: level "high" without one gives
 * "always".
 */
const CONFIRMATION_BY_RISK = { low: "none", medium: "before_mutation", high: "always" } as const;

/** A whole contract of any block. `fallback` is a block too, or has an entry's `capabilityLayer` and `riskLevel`. */
export function normalizeSkillCapabilityContract(
  raw: unknown,
  fallback: unknown = {},
): SkillCapabilityContract {
  const [own, other] = [fieldsOf(raw), fieldsOf(fallback)];
  // The own value comes first and the fallback's second, which is the order of preference that the
  // two helpers below expect.
  const nested = (block: string, field: string) => [own, other].map((of) => fieldsOf(of[block])[field]);
  const [ownLevel, otherLevel] = nested("risk", "level");
  // An entry's flat `riskLevel` hides a nested level of the fallback. With an own level of
  // "severe" and a `riskLevel` of "medium" the answer is "medium".
  const level = firstOf(RISK_LEVELS, [ownLevel, other.riskLevel || otherLevel]) ?? "low";
  // Joined with `??` below, so an own `false` stands against a fallback's `true`.
  const [ownRequired, otherRequired] = nested("verification", "required");
  return {
    schemaVersion: CONTRACT_SCHEMA_VERSION,
    kind: firstOf(KINDS, [own.kind, other.kind || other.capabilityLayer]) ?? "workflow",
    intents: uniqueStrings(own.intents),
    avoidIntents: uniqueStrings(own.avoidIntents),
    matchHints: uniqueStrings(own.matchHints),
    avoidHints: uniqueStrings(own.avoidHints),
    primaryTools: uniqueStrings(own.primaryTools),
    runtimeDependencies: uniqueStrings(own.runtimeDependencies),
    inputModes: firstList([own.inputModes, ["text"]]),
    outputModes: firstList([own.outputModes, ["text"]]),
    risk: {
      level,
      confirmation: firstOf(CONFIRMATIONS, nested("risk", "confirmation")) ?? CONFIRMATION_BY_RISK[level],
    },
    verification: {
      required: Boolean(ownRequired ?? otherRequired),
      methods: firstList(nested("verification", "methods")),
    },
    failure: { recovery: firstList(nested("failure", "recovery")) },
  };
}

/**
 * The order of the candidates decides, not that of the allowed words: ["high", "low"] gives
 * "high". Filtering the allowed words, and not the candidates, is what gives the result its narrow
 * type.
 */
function firstOf<Value extends string>(allowed: readonly Value[], candidates: readonly unknown[]) {
  return candidates
    .flatMap((candidate) => allowed.filter((value) => value === plainText(candidate).trim()))
    .at(0);
}

/**
 * Takes one list whole and never joins two. An empty list counts as not given, so a block cannot
 * clear the fallback's methods with [].
 */
function firstList(candidates: readonly unknown[]): string[] {
  return candidates.map(uniqueStrings).find((list) => list.length > 0) ?? [];
}
