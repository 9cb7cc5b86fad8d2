/*
 * Turns the progress of a pack download into engine notices for the session. General packs and the
 * legal knowledge base each have their own function and notice code, and both describe the numbers
 * through `progressOf`.
 */
import type { PackProgressEvent } from "../../runtime-packs/index.ts";
import type { TurnStateMethods } from "../model/index.ts";

/** A start that waits for a download says so: the user sees what it waits for, and it isn't taken for stuck. */
type NoticeSink = Pick<TurnStateMethods, "_emitEngineNotice">;

/**
 * The key may be undefined because an event can lack a phase; the lookup then misses and the
 * general loading text is used.
 */
const LEGAL_KNOWLEDGE_TEXTS: ReadonlyMap<string | undefined, string> = new Map([
  ["downloading", "正在准备法律知识库"],
  ["verifying", "正在校验法律知识库"],
  ["indexing", "正在建立本地检索索引"],
  ["installing", "正在安装法律知识库"],
]);

export function emitRuntimePackProgress(
  core: NoticeSink,
  sessionId: string,
  event: PackProgressEvent = {},
): void {
  // Ends here with a warning that carries no progress and asks to replace nothing.
  if (event.phase === "unavailable") {
    const params = { program: event.detail ?? "" };
    core._emitEngineNotice(sessionId, {
      code: "runtimePackUnavailable",
      level: "warning",
      panel: true,
      params,
    });
    return;
  }
  // The text is the event's detail, else its phase, else a fixed line: an event with just the
  // phase "verifying" shows "verifying".
  core._emitEngineNotice(sessionId, {
    code: "workProgress",
    level: "progress",
    panel: true,
    replace: true,
    replacesCode: "runtimePackPreparing",
    detail: (event.detail || event.phase || "Preparing task capability").trim(),
    progress: progressOf("runtime-pack", event.id ?? "", event),
  });
}

export function emitLegalKnowledgeProgress(
  core: NoticeSink,
  sessionId: string,
  event: PackProgressEvent = {},
): void {
  core._emitEngineNotice(sessionId, {
    code: "legalKnowledgePackProgress",
    level: "progress",
    panel: true,
    replace: true,
    replacesCode: "legalKnowledgePackProgress",
    detail: LEGAL_KNOWLEDGE_TEXTS.get(event.phase) ?? "正在加载法律知识库",
    progress: progressOf("legal-kb", "legal-cn-enterprise", event),
  });
}

/**
 * A missing size becomes NaN and then 0, so a total of 0 can also mean that the size is not known.
 */
const progressOf = (domain: string, id: string, { phase, writtenBytes, totalBytes }: PackProgressEvent) => ({
  domain,
  phase: phase || "preparing",
  id,
  writtenBytes: Number(writtenBytes) || 0,
  totalBytes: Number(totalBytes) || 0,
});
