import type { EvidenceEvent, ToolRecord } from "../../../shared/records/index.ts";
import { firstUnits } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { type EvidenceServices, isResearch, toolResultText } from "../../evidence/index.ts";
import { isReplaySafeTool } from "../../tools/index.ts";
import type { EvidenceRecoveryContext, TurnCore, TurnRecovery, TurnState } from "../model/index.ts";

const MODE = "evidence_verify_retry";

/** What a second pass is told of the first: enough to not look it all up again, little enough for a prompt. */
const MAX_TOOLS = 16;
const MAX_TOTAL_CHARS = 40_000;
const MAX_TOOL_CHARS = 12_000;
const MAX_QUERY_CHARS = 2_000;

const CUT_MARK = "\n[truncated]";
const CUT_RESERVE = 18;

/** Null when the turn looked nothing up that its second pass could use. */
export function buildEvidenceRecoveryContext(
  evidence: Pick<EvidenceServices, "normalizeToolEvidence">,
  source: { readonly sourceTurnId: string; readonly tools: Iterable<ToolRecord> },
): EvidenceRecoveryContext | null {
  const sourceTurnId = source.sourceTurnId.trim();
  if (!sourceTurnId) return null;
  const results = new BoundedResults();
  const tools: ToolRecord[] = [];
  for (const tool of source.tools) {
    if (results.full) break;
    if (/^(?:failed|error)$/i.test(tool.status ?? "") || !isReplaySafeTool(tool)) continue;
    const event = evidence.normalizeToolEvidence(tool);
    const result = event.success && isResearch(event) ? results.take(tool.result) : "";
    if (!result) continue;
    tools.push({
      id: inheritedId(tools.length),
      name: tool.name?.trim() || "unknown",
      status: "done",
      input: inheritedInput(tool, event),
      result,
      metadata: { evidenceRecovery: { inherited: true, sourceTurnId, evidenceKind: event.kind } },
    });
  }
  if (tools.length === 0) return null;
  const summary = { toolCount: tools.length, totalChars: results.totalChars };
  return { schemaVersion: 1, mode: MODE, sourceTurnId, tools, summary };
}

function inheritedInput({ name = "" }: ToolRecord, event: EvidenceEvent): Record<string, string> {
  const query = boundedText(event.query || event.command || "", MAX_QUERY_CHARS);
  if (/(?:^|[._])bash$/i.test(name.trim())) return { command: query };
  if (event.kind === "web_fetch") return { url: query };
  return query ? { query } : {};
}

/** The context may have waited in a queue, so nothing of it is taken on trust. */
export function restoreEvidenceRecoveryContext(
  evidence: Pick<EvidenceServices, "normalizeToolEvidence">,
  context: unknown,
): ToolRecord[] {
  if (!isPlainRecord(context) || context.schemaVersion !== 1 || context.mode !== MODE) return [];
  const { sourceTurnId, tools: stored } = context;
  if (typeof sourceTurnId !== "string" || !sourceTurnId.trim() || !Array.isArray(stored)) return [];
  const results = new BoundedResults();
  const tools: ToolRecord[] = [];
  for (const tool of stored.slice(0, MAX_TOOLS)) {
    if (results.full) break;
    if (!isInheritedFrom(tool, sourceTurnId)) continue;
    const result = isResearch(evidence.normalizeToolEvidence(tool)) ? results.take(tool.result) : "";
    if (result) tools.push({ ...tool, id: inheritedId(tools.length), status: "done", result });
  }
  return tools;
}

function isInheritedFrom(tool: unknown, sourceTurnId: string): tool is ToolRecord {
  if (!isPlainRecord(tool) || typeof tool.name !== "string" || !isPlainRecord(tool.metadata)) return false;
  const { evidenceRecovery: origin } = tool.metadata;
  return isPlainRecord(origin) && origin.inherited === true && origin.sourceTurnId === sourceTurnId;
}

/** Gives a turn its own evidence, beginning with what it inherits. */
export function initializeTurnEvidenceState(
  evidence: EvidenceServices,
  state: TurnState,
  recovery?: TurnRecovery | null,
): readonly ToolRecord[] {
  const inherited = restoreEvidenceRecoveryContext(evidence, recovery?.evidenceContext);
  const ledger = evidence.createEvidenceLedger();
  state.evidenceLedger = ledger;
  state.inheritedEvidenceTools = inherited;
  for (const tool of inherited) ledger.recordTool(tool);
  return inherited;
}

/** What the first pass found out raises what the answer has to prove, as it did there. */
export function learnFromInheritedEvidence(services: TurnCore["services"], state: TurnState): void {
  const { sessionId, pendingTaskContract: contract, inheritedEvidenceTools } = state;
  if (!contract) return;
  for (const tool of inheritedEvidenceTools) {
    const evidenceEvent = services.evidence.normalizeToolEvidence(tool);
    const refinement = services.tasks.applyToolTurnContractRefinement(sessionId, contract, {
      tool,
      evidenceEvent,
    });
    if (refinement.externalFactActivated) state.taskContract = contract;
  }
}

const inheritedId = (position: number): string => `recovered_evidence_${position + 1}`;

/** Cuts each result to its own limit, and all of them to what they share. */
class BoundedResults {
  totalChars = 0;
  #count = 0;

  get full(): boolean {
    return this.#count >= MAX_TOOLS || this.totalChars >= MAX_TOTAL_CHARS;
  }

  take(result: unknown): string {
    const text = boundedText(
      toolResultText(result),
      Math.min(MAX_TOOL_CHARS, MAX_TOTAL_CHARS - this.totalChars),
    );
    this.totalChars += text.length;
    if (text) this.#count += 1;
    return text;
  }
}

/** The trimmed text, cut with a mark that says so. */
export function boundedText(value: string, limit: number): string {
  const text = value.trim();
  return text.length <= limit ? text : firstUnits(text, Math.max(0, limit - CUT_RESERVE)) + CUT_MARK;
}
