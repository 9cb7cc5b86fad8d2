/*
 * Defines the tool by which the agent hands over its refined reading of the user's request. The
 * zod schemas bound each text and list. Arguments that fit them reach a handler that only reshapes
 * them, fills in what was left out and returns the result. Nothing is stored or compared with an
 * earlier contract here, so the result is marked as a candidate in its provenance.
 */
import { z } from "zod";
import {
  INTENT_COMMIT_TOOL,
  INTENT_ITEM_CHARS,
  INTENT_OBJECTIVE_CHARS,
  INTENT_LIST_LIMITS as LIMITS,
  RISK_LEVELS,
} from "../../../shared/records/index.ts";
import { brokerTool } from "./definition.ts";

/**
 * A list of at most `count` texts, each of 1 to `length` characters. texts(8, 80) takes eight
 * texts of 80 characters, but refuses a ninth or an empty one. The list itself may be empty unless
 * the caller adds .min(1).
 */
const texts = (count: number, length = INTENT_ITEM_CHARS) =>
  z.array(z.string().min(1).max(length)).max(count);

/**
 * Every field is optional, so an empty plan is valid and is not the same as no plan, which the
 * handler turns into null. In evidenceAnchorGroups the outer list means "and", the inner one "or":
 * [["fee", "charge"], ["refund"]] asks for "refund" and for either of the first two. An inner list
 * needs at least one text, as a group without alternatives could not be met.
 */
const verificationPlan = z.object({
  externalFact: z
    .boolean()
    .optional()
    .describe(
      "true only when the answer depends on facts outside the conversation, supplied sources, and local workspace",
    ),
  claimKinds: z
    .array(z.string().regex(/^[A-Za-z][A-Za-z0-9_:-]{0,63}$/))
    .max(8)
    .optional(),
  requiredScopeDimensions: texts(8, 80).optional(),
  resolvedScopeDimensions: texts(8, 80).optional(),
  sourceAuthority: z
    .enum(["standard", "named_publisher", "primary_or_official", "official_primary"])
    .optional(),
  authorityHosts: texts(12, 300)
    .optional()
    .describe("hostnames observed on the primary or official sources that may support the final answer"),
  entityEvidenceRequired: z.boolean().optional(),
  claimEvidenceRequired: z.boolean().optional(),
  classificationEvidenceRequired: z.boolean().optional(),
  evidenceAnchorGroups: z
    .array(texts(8, 120).min(1))
    .max(12)
    .optional()
    .describe(
      "semantic evidence requirements; every group is required, while strings inside one group are equivalent source-wording alternatives",
    ),
});

/** Changes nothing: the main process finds the answer among the turn's tool results, and decides. */
export const intentContractTool = brokerTool({
  name: INTENT_COMMIT_TOOL,
  group: "task-contracts",
  description:
    "Commit one semantic refinement of the current turn's host-owned intent contract. Before answering an external factual request whose evidence gate is not already active, declare verificationPlan.externalFact=true. After finding primary sources, include authorityHosts and evidenceAnchorGroups when named conclusions require item-level support. The main process validates the candidate and preserves every baseline constraint.",
  inputSchema: {
    objective: z
      .string()
      .min(1)
      .max(INTENT_OBJECTIVE_CHARS)
      .describe("the user's intended outcome, not a restatement of internal process"),
    deliverables: texts(LIMITS.deliverables).optional(),
    successCriteria: texts(LIMITS.successCriteria).optional(),
    assumptions: texts(LIMITS.assumptions).optional(),
    criticalUnknowns: texts(LIMITS.criticalUnknowns)
      .optional()
      .describe(
        "unknowns that make useful progress impossible or an action materially unsafe; omit defaultable ambiguity in reversible research or analysis",
      ),
    neededCapabilities: texts(LIMITS.neededCapabilities).optional(),
    constraints: texts(LIMITS.constraints).optional(),
    riskLevel: z.enum(RISK_LEVELS).optional(),
    verificationPlan: verificationPlan
      .optional()
      .describe(
        "additive evidence plan for an external claim; omitted fields never weaken the host baseline",
      ),
  },
  // Lists left out become [] and a missing riskLevel becomes "low", so whoever reads the contract
  // finds each field filled. taskType and provenance are fixed: the schema has no fields for them,
  // so the agent cannot set them. The verification plan is returned beside the contract, not
  // within it.
  handler: (args) => ({
    ok: true,
    intentContract: {
      taskType: "general",
      objective: args.objective,
      deliverables: args.deliverables ?? [],
      successCriteria: args.successCriteria ?? [],
      assumptions: args.assumptions ?? [],
      criticalUnknowns: args.criticalUnknowns ?? [],
      neededCapabilities: args.neededCapabilities ?? [],
      constraints: args.constraints ?? [],
      riskLevel: args.riskLevel ?? "low",
      provenance: { mode: "model_candidate" },
    },
    verificationPlan: args.verificationPlan ?? null,
  }),
});
