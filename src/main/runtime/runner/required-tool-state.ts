import { CHARACTER_DRAFT_TOOL, isCharacterDraftTool } from "../../../shared/turn/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { RuntimeDraft } from "../events/index.ts";

const MAX_RESULT_BYTES = 1024 * 1024;
const MAX_EVIDENCE_BYTES = 8192;
const MAX_DEPTH = 5;

/** What is kept of a call that succeeded; the turn's finalizer makes receipts of it. */
export interface RequiredToolEvidence {
  readonly name: string;
  readonly callId: string;
  readonly input: Readonly<Record<string, string>>;
  readonly result: {
    readonly ok: true;
    readonly entityId: string;
    readonly revisionId: string;
    readonly revisionNumber: number;
  };
}

export interface RequiredToolCompletionState {
  readonly required: ReadonlySet<string>;
  readonly successful: Set<string>;
  /** Tool call id, else tool name → evidence. */
  readonly successfulResults: Map<string, RequiredToolEvidence>;
  /** Calls that have started: call id → arguments. */
  readonly activeById: Map<string, RequiredToolEvidence["input"]>;
  /** Corrections sent so far. */
  attempts: number;
  /** The user, or the permission mode, said no to a call. A correction would only ask them again. */
  wasRefused: boolean;
}

export function normalizeRequiredTools(tools: unknown): string[] {
  return Array.isArray(tools) && tools.includes(CHARACTER_DRAFT_TOOL) ? [CHARACTER_DRAFT_TOOL] : [];
}

export function createRequiredToolCompletionState(required: unknown): RequiredToolCompletionState {
  return {
    required: new Set(normalizeRequiredTools(required)),
    successful: new Set(),
    successfulResults: new Map(),
    activeById: new Map(),
    attempts: 0,
    wasRefused: false,
  };
}

export const missingRequiredTools = (state: RequiredToolCompletionState): string[] =>
  [...state.required].filter((name) => !state.successful.has(name));

export const successfulRequiredToolResults = (
  state?: RequiredToolCompletionState,
): RequiredToolEvidence[] => [...(state?.successfulResults.values() ?? [])];

/**
 * Watches the turn's calls of the draft tool, also where it was not required: each draft gets its receipt. It needs
 * the tool's whole answer, not the part that the page shows.
 */
export function noteRequiredToolDraft(state: RequiredToolCompletionState, draft: RuntimeDraft): void {
  if (draft.type === "tool.started") {
    const { id, name, input } = draft.payload;
    if (id && isCharacterDraftTool(name)) state.activeById.set(id, summarizeInput(input));
    return;
  }
  if (draft.type !== "tool.done") return;
  const { id, name, isError, content, metadata } = draft.payload;
  const input = state.activeById.get(id);
  state.activeById.delete(id);
  if (!input && !isCharacterDraftTool(name ?? "")) return;
  if (metadata?.refused) state.wasRefused = true;
  const result = isError ? null : readPersistenceResult(findResult(content, 0));
  if (!result) return;
  state.successful.add(CHARACTER_DRAFT_TOOL);
  const evidence = { name: CHARACTER_DRAFT_TOOL, callId: id, input: input ?? {}, result };
  if (Buffer.byteLength(JSON.stringify(evidence)) <= MAX_EVIDENCE_BYTES) {
    state.successfulResults.set(id || CHARACTER_DRAFT_TOOL, Object.freeze(evidence));
  }
}

function summarizeInput(input: unknown): Readonly<Record<string, string>> {
  if (!isPlainRecord(input)) return {};
  const names = ["action", "kind", "entityId", "expectedBaseRevisionId"];
  return Object.fromEntries(names.map((name) => [name, String(input[name] ?? "")]));
}

/** The tool's own answer inside what the engine wraps around it: lists of text blocks, JSON in texts. */
function findResult(value: unknown, depth: number): Readonly<Record<string, unknown>> | null {
  if (depth > MAX_DEPTH) return null;
  if (typeof value === "string") return findResultInText(value, depth);
  if (Array.isArray(value)) {
    for (const item of value) {
      const found = findResult(item, depth + 1);
      if (found) return found;
    }
    return null;
  }
  if (!isPlainRecord(value)) return null;
  if (value.ok === true) return value;
  const found = value.result ? findResult(value.result, depth + 1) : null;
  return found ?? findResult(value.text || value.content, depth + 1);
}

function findResultInText(text: string, depth: number): Readonly<Record<string, unknown>> | null {
  if (Buffer.byteLength(text) > MAX_RESULT_BYTES) return null;
  try {
    return findResult(JSON.parse(text), depth + 1);
  } catch {
    return null;
  }
}

function readPersistenceResult(
  found: Readonly<Record<string, unknown>> | null,
): RequiredToolEvidence["result"] | null {
  const { entityId, revisionId, revisionNumber } = found ?? {};
  const isId = (id: unknown): id is string => typeof id === "string" && id.trim() !== "";
  if (!isId(entityId) || !isId(revisionId)) return null;
  if (typeof revisionNumber !== "number" || !Number.isSafeInteger(revisionNumber) || revisionNumber <= 0)
    return null;
  return { ok: true, entityId, revisionId, revisionNumber };
}
