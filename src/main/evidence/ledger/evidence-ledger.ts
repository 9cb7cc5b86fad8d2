import type {
  DocumentExtractionRecord,
  EvidenceEvent,
  EvidenceSummary,
  LedgerEvent,
  SubagentEventItem,
  TaskContract,
  ToolRecord,
} from "../../../shared/records/index.ts";
import { fieldsOf, firstText, listOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { normalizePathKey } from "./paths.ts";
import {
  countOf,
  type SourceObservation,
  sourceContentCoverage,
  sourceContentEvent,
  sumOf,
} from "./source-content.ts";
import { summarize } from "./summary.ts";
import { normalizeToolEvidence } from "./tool-evidence.ts";

/** What one turn looked at and found out; its answer is held against it. Only its summary outlives the turn. */
export class EvidenceLedger {
  readonly #events: LedgerEvent[] = [];
  /** The files that searches named. */
  readonly #workspaceCandidates = new Set<string>();
  readonly #documents: DocumentExtractionRecord[] = [];
  readonly #delegated = new Map<string, ToolRecord>();

  recordTool(tool: ToolRecord): EvidenceEvent {
    const event = normalizeToolEvidence(tool);
    this.#events.push(event);
    this.addWorkspaceCandidates(event.candidates ?? []);
    return event;
  }

  /** What a sub-agent looked up counts for the turn that sent it. Its calls are reported at their start and end. */
  recordSubagentActivity(items: readonly SubagentEventItem[]): void {
    for (const item of items) {
      if (item.kind !== "tool") continue;
      const tool = { ...this.#delegated.get(item.id), ...item };
      this.#delegated.set(item.id, tool);
      if (item.status !== "running") this.recordTool(tool);
    }
  }

  /** The finished calls of the turn's sub-agents. */
  delegatedTools(): ToolRecord[] {
    return [...this.#delegated.values()].filter(({ status }) => status !== "running");
  }

  /** Paths, or hits of the workspace index. */
  addWorkspaceCandidates(candidates: readonly unknown[]): void {
    for (const candidate of candidates) {
      const { relativePath, path } = fieldsOf(candidate);
      const key = normalizePathKey(firstText(candidate, relativePath, path));
      if (key) this.#workspaceCandidates.add(key);
    }
  }

  recordSourceContentObservation(observation: SourceObservation): void {
    const event = sourceContentEvent(observation);
    if (event) this.#events.push(event);
  }

  /** A question about a source that an earlier turn has read is answered from the conversation. */
  recordPriorSourceContent({ taskType, priorSourceContentEvidence: prior }: TaskContract): void {
    if (taskType !== "content_extraction" || !prior) return;
    this.recordSourceContentObservation({
      sourceType: "conversation_context",
      method: "prior_turn_source_context",
      status: "available",
      sourceCount: prior.sourceCount || 1,
    });
  }

  recordVisionObservation(observation: SourceObservation): void {
    this.recordSourceContentObservation({ sourceType: "image", ...observation });
  }

  recordDocumentExtraction(
    evidence: SourceObservation & { readonly documents?: unknown; readonly chunks?: unknown },
  ): void {
    const documents = recordsOf(evidence.documents).map(({ id, label, charLength }) => ({
      id: textOf(id),
      label: textOf(label),
      charLength: countOf(charLength),
    }));
    const chunkCount = listOf(evidence.chunks).length;
    const hasContent = documents.length > 0 || chunkCount > 0;
    this.recordSourceContentObservation({
      method: "local_document_extraction",
      status: hasContent ? "complete" : "unavailable",
      sourceCount: documents.length,
      observedCount: documents.length,
      extractedChars: sumOf(documents, ({ charLength }) => charLength),
      complete: hasContent,
      ...evidence,
      sourceType: "document",
    });
    if (!hasContent) return;
    const timestamp = Date.now();
    this.#documents.push({ kind: "document_extraction", documents, chunkCount, timestamp });
    this.#events.push({ kind: "document_evidence", success: true, timestamp });
  }

  /** Something that the user gave could not be read, or not to its end. */
  lacksSourceContent(): boolean {
    const events = this.#events.filter((event) => event.kind === "source_content");
    return ["unavailable", "partial"].includes(sourceContentCoverage(events).status);
  }

  summary(): EvidenceSummary {
    return summarize(this.#events, [...this.#workspaceCandidates], this.#documents);
  }
}
