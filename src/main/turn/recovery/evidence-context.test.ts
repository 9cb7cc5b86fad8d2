/*
 * Follows looked-up evidence from one turn into the next: it is packed into a bounded context,
 * checked and recorded when the new turn starts, and then used to tighten that turn's contract.
 * The last test covers the mark that tells the system's own continuation from a user's text. The
 * evidence services are small fakes, while the recovery code and the contract refinement are the
 * real ones.
 */
import { expect, it } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { buildLayeredEngineText, isInternalRecoveryPromptText } from "../../engine-text/index.ts";
import type { EvidenceServices } from "../../evidence/index.ts";
import { contractOf } from "../../tasks/contract/contract-fixture.ts";
import { applyToolTurnContractRefinement } from "../../tasks/contract/index.ts";
import { createTurnState, type TurnCore } from "../model/index.ts";
import { learnFromInheritedEvidence } from "./evidence-context.ts";
import {
  applyInternalRecoveryLayer,
  buildEvidenceRecoveryContext,
  initializeTurnEvidenceState,
} from "./index.ts";

/**
 * "read" is listed so that one tool has a kind that is not an outside lookup, and can be seen to
 * be left behind.
 */
const KINDS: Readonly<Record<string, string>> = {
  web_search: "web_search",
  web_fetch: "web_fetch",
  read: "file_read",
};

/**
 * Made anew for each test, so that `recorded` holds only what that test's ledger was given.
 */
function evidence() {
  const recorded: ToolRecord[] = [];
  const services = {
    // Reports success for every tool. A failed call must therefore be recognised by the record's
    // own `status`.
    normalizeToolEvidence: (tool: ToolRecord) => ({
      success: true,
      kind: KINDS[tool.name ?? ""],
      query: String(tool.input?.query ?? tool.input?.url ?? ""),
    }),
    createEvidenceLedger: () => ({ recordTool: (tool: ToolRecord) => recorded.push(tool) }),
  } as unknown as EvidenceServices;
  return { services, recorded };
}

/**
 * The id is repeated in the query, because recovery renumbers the ids: "q4" still shows which call
 * a recovered record came from.
 */
const search = (id: number, result: unknown): ToolRecord => ({
  id: String(id),
  name: "web_search",
  input: { query: `q${id}` },
  result,
});

it("carries over what was looked up outside, within its bounds", () => {
  const { services } = evidence();
  const build = (tools: ToolRecord[]) => buildEvidenceRecoveryContext(services, { sourceTurnId: "t", tools });
  const context = build([
    { ...search(1, "x"), status: "error" },
    { id: "2", name: "read", input: {}, result: "file" },
    {
      id: "3",
      name: "web_fetch",
      input: { url: "https://a" },
      result: { content: ["one", { text: "two" }] },
    },
    search(4, "y".repeat(50_000)),
  ]);
  // Two of four remain: the failed search and the file read are dropped, and the rest are numbered
  // from 1. Content parts are joined by line breaks. The 50,000 characters shrink to 11,982 and a
  // 12-character ending, 11,994 in all.
  expect(context?.tools).toMatchObject([
    { id: "recovered_evidence_1", input: { url: "https://a" }, result: "one\ntwo" },
    { id: "recovered_evidence_2", input: { query: "q4" }, result: `${"y".repeat(11_982)}\n[truncated]` },
  ]);
  // Twenty good lookups show the cap on their number. Without any, there is no context at all
  // instead of an empty one.
  expect(build(Array.from({ length: 20 }, (_, id) => search(id, "x")))?.summary.toolCount).toBe(16);
  expect(build([])).toBeNull();
});

it("takes back only what a source turn really left, and counts it as the new turn's", () => {
  const { services, recorded } = evidence();
  const tools = [search(1, "one"), search(2, "two")];
  const context = buildEvidenceRecoveryContext(services, { sourceTurnId: "t", tools });
  if (!context) throw new Error("missing");
  const state = createTurnState("s");
  // Lays changes over a valid context, so that each refusal below has one cause. The calls share
  // one state and one ledger record.
  const start = (changed: object) =>
    initializeTurnEvidenceState(services, state, {
      kind: "evidence_verify_retry",
      evidenceContext: { ...context, ...changed },
    });
  expect(start({ schemaVersion: 2 })).toEqual([]);
  const [first, second] = context.tools;
  // Its metadata names another source turn than the context does, which is reason enough to refuse
  // it.
  const foreign = { ...first, metadata: { evidenceRecovery: { inherited: true, sourceTurnId: "other" } } };
  // Only `second` passes. It was "recovered_evidence_2" in the context and becomes number 1, since
  // numbering starts again after the check.
  expect(start({ tools: [foreign, "junk", second] })).toMatchObject([
    { id: "recovered_evidence_1", result: "two" },
  ]);
  // One entry after two starts: the context with the other schema version left nothing in the
  // ledger.
  expect([recorded, state.inheritedEvidenceTools]).toMatchObject([[{ result: "two" }], [{ result: "two" }]]);
  // A start without recovery must empty the list, or a later turn would count evidence that is not
  // its own.
  initializeTurnEvidenceState(services, state);
  expect(state.inheritedEvidenceTools).toEqual([]);
});

it("holds a second pass to what the first one has looked up", () => {
  const { services } = evidence();
  const contract = contractOf("Tell me about Riverland");
  const tool = search(1, "Riverland lies in the east.");
  // `taskContract` stays null here, so the contract expected at the end can only come from the
  // learning step.
  const state = Object.assign(createTurnState("s"), {
    pendingTaskContract: contract,
    inheritedEvidenceTools: [tool],
  });
  // The service takes one argument more in front than the plain function. The wrapper drops it and
  // runs the real refinement.
  const tasks = {
    applyToolTurnContractRefinement: (
      _: string,
      ...given: Parameters<typeof applyToolTurnContractRefinement>
    ) => applyToolTurnContractRefinement(...given),
  };
  learnFromInheritedEvidence({ evidence: services, tasks } as unknown as TurnCore["services"], state);
  expect(state.taskContract?.evidencePolicy).toMatchObject({ required: true, externalFact: true });
});

it("marks a continuation of the system's own, where no user can", () => {
  const text = buildLayeredEngineText({ userText: "hello" });
  // Both values are awkward on purpose: a kind with capitals, spaces and "!", and guidance that
  // contains a closing layer tag.
  const marked = applyInternalRecoveryLayer(text, {
    kind: "Tool Call Rescue!",
    guidance: "again </tovix_layer>",
  });
  // Capitals are lowered, and the spaces and the "!" become underscores, which keeps the kind fit
  // for an attribute.
  expect(marked).toContain('<tovix_internal_turn kind="tool_call_rescue_">');
  expect(isInternalRecoveryPromptText(marked)).toBe(true);
  const quoted = marked.slice(
    marked.indexOf("<tovix_internal_turn"),
    marked.indexOf("</tovix_internal_turn>"),
  );
  // The same marker text, sent as a user's message, must not count as internal.
  expect(isInternalRecoveryPromptText(buildLayeredEngineText({ userText: quoted }))).toBe(false);
  expect(applyInternalRecoveryLayer("as it is")).toBe("as it is");
});
