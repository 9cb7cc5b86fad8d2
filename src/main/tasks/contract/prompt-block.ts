/*
 * Writes the block of instructions that an active contract adds to the engine text. Small helpers
 * format lists and fields, and the section builders return an empty array when they have nothing
 * to say, so that a part that does not apply leaves neither a title nor a gap. The order of the
 * spreads is the order in which the engine reads them.
 */
import type { TaskContract } from "../../../shared/records/index.ts";
import { addTaskContractToEngineText } from "../../engine-text/index.ts";
import { isInheritedRelation } from "../intent/index.ts";
import SENTENCES from "./sentences.json" with { type: "json" };

/**
 * Checklist entries after the 24th are dropped.
 */
const MAX_CHECKLIST_LINES = 24;

type Texts = readonly string[] | undefined;

const flag = (isSet: boolean | undefined) => (isSet ? "yes" : "no");
/**
 * The || also catches the empty string that joining an empty list gives, so [] prints "none" just
 * as undefined does.
 */
const list = (items: Texts, fallback = "none") => items?.join(", ") || fallback;
const bullets = (items: Texts) => (items ?? []).map((item) => `- ${item}`);
const fields = (values: Readonly<Record<string, string | number>>) =>
  Object.entries(values).map(([name, value]) => `${name}: ${value}`);
const fieldLine = (values: Readonly<Record<string, string>>) => fields(values).join("; ");
/**
 * The leading empty string becomes the blank line before the title once the lines are joined.
 */
const section = (title: string, lines: readonly string[]) =>
  lines.length > 0 ? ["", `${title}:`, ...lines] : [];

/**
 * Tells the engine how an active task is worked on. What kind of task it is was read off single words, which a model
 * would believe more than the request itself. So that is left out: here stands only what holds whatever was meant.
 */
export function withTaskContractPrefix(engineText: string, contract: TaskContract | null): string {
  if (!contract?.active) return engineText;
  // A contract without platform rules of its own gets the standard ones, while missing
  // requirements or a missing checklist simply add no lines.
  const lines = [
    ...SENTENCES.opening,
    "",
    ...SENTENCES.output,
    ...section("Rules", [
      ...bullets(contract.platformRules ?? SENTENCES.platformRules),
      ...bullets(contract.evidencePolicy?.finalAnswerRequirements),
      `- ${SENTENCES.earlierWork}`,
      `- ${SENTENCES.commit}`,
    ]),
    ...taskSoFar(contract),
    ...externalFactGate(contract),
    ...softwareWorkspace(contract),
    ...section("Where it applies", bullets(contract.checklist?.slice(0, MAX_CHECKLIST_LINES))),
  ];
  return addTaskContractToEngineText(engineText, lines.join("\n"));
}

/** The message says "go on" or "make it shorter", and the messages that it speaks of may be out of the model's sight. */
function taskSoFar({ intentContract }: TaskContract): string[] {
  // A new or cancelled task has no earlier one to quote.
  if (!intentContract || !isInheritedRelation(intentContract.relation)) return [];
  const { objective, currentInstruction, amendments, constraints, assumptions } = intentContract;
  // The current instruction already reaches the engine as the message itself. With the amendment
  // "改成英文" and the message "继续" nothing is dropped, but had "改成英文" been the message, it would be
  // left out here.
  const earlier = amendments.filter((amendment) => amendment !== currentInstruction);
  return section("The task before this message, in case it goes on with it", [
    ...bullets([`Wanted: ${objective}`]),
    ...bullets(earlier.map((amendment) => `Then: ${amendment}`)),
    ...bullets(constraints),
    ...bullets(assumptions.map((assumption) => `Assumed: ${assumption}`)),
  ]);
}

function softwareWorkspace({ workspaceProfile = "", workspaceSignals }: TaskContract): string[] {
  // Signals decide, not the profile's name, so a folder without markers gets no section.
  if (!workspaceSignals?.length) return [];
  return section(`The workspace holds a software project (${workspaceProfile})`, [
    ...bullets(SENTENCES.softwareWorkspace),
  ]);
}

function externalFactGate({ externalFactPolicy: policy }: TaskContract): string[] {
  // A policy object may be present without being required, and then the gate stays out.
  if (!policy?.required) return [];
  const { verificationPlan: plan } = policy;
  // The first two fields take a line each, and the later groups are joined by semicolons. Empty
  // reasons print as "external_fact", whereas the other empty lists print as "none".
  return section("External fact gate", [
    ...fields({
      reason_codes: list(policy.reasonCodes, "external_fact"),
      requires_freshness: flag(policy.requiresFreshness),
    }),
    fieldLine({
      requires_source_links: flag(policy.requiresSourceLinks),
      research_prohibited_by_user: flag(policy.researchProhibited),
    }),
    fieldLine({
      scope_clarification_recommended: flag(policy.scopeClarificationRecommended),
      scope_clarification_required: flag(policy.scopeClarificationRequired),
      scope_disclosure_required: flag(policy.scopeDisclosureRequired),
      source_authority: policy.sourceAuthority,
      authority_url_policy: plan.authorityUrlPolicy,
    }),
    fieldLine({ claim_profiles: list(plan.profileIds), claim_kinds: list(plan.claimKinds) }),
    fieldLine({
      required_scope_dimensions: list(plan.requiredScopeDimensions),
      resolved_scope_dimensions: list(plan.resolvedScopeDimensions),
      scope_resolution_mode: plan.scopeResolutionMode,
    }),
    SENTENCES.externalFacts,
    policy.policy,
    ...bullets(policy.finalAnswerRequirements),
  ]);
}
