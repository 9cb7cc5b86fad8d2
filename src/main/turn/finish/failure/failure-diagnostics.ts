import { fieldsOf, firstUnits, type LooseRecord } from "../../../../shared/values/index.ts";
import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../../base/index.ts";
import { classifyModelRoute } from "../../../models/index.ts";
import { classifyAssistantError, sanitizeError } from "../../../runtime/index.ts";
import type { RuntimeDiagnostic } from "../../../service/index.ts";
import { RUNTIME_DIAGNOSTIC_TEXT_LIMIT, type TurnCore, type TurnFailure } from "../../model/index.ts";

export interface FailureDiagnostic {
  readonly source: "terminal_failed" | "runner_error" | "subagent_engine_error";
  readonly turnId: string | null;
  readonly raw: string;
  readonly classified: TurnFailure | null;
  readonly payload?: LooseRecord;
}

const UNCLASSIFIED = {
  code: "UNCLASSIFIED_FAILURE",
  category: "unknown",
  message: "",
  retryable: true,
} as const;

const SUMMARY_CHARS = 1000;
const MOST_ITEMS = 50;
const MOST_ENTRIES = 80;
const DEEPEST = 5;
const SECRET_KEY = /api[_-]?key|token|secret|password|authorization|cookie|credential/i;

const log = getLogger("turn-orchestrator");

/** Tells the maker's service of a failure of the model or the engine. Never fails and nobody waits for it. */
export function reportModelFailureDiagnostic(
  { services }: Pick<TurnCore, "services">,
  sessionId: string,
  given: FailureDiagnostic,
): void {
  const report = async () => {
    const record = diagnosticRecord(services, sessionId, given);
    await services.support.reportRuntimeDiagnostic(record);
  };
  report().catch((error) =>
    log.warn("runtime model failure diagnostic upload failed: %s", errorMessage(error)),
  );
}

function diagnosticRecord(
  services: TurnCore["services"],
  sessionId: string,
  { source, turnId, raw, classified, payload = undefined }: FailureDiagnostic,
): RuntimeDiagnostic {
  const { code, category, message, retryable } = classified ?? classifyAssistantError(raw) ?? UNCLASSIFIED;
  const rawError = redactSecrets(raw);
  const runner = runnerDiagnostics(services, sessionId);
  const session = services.sessionManager.findById(sessionId);
  return {
    eventType: "runtime",
    eventSubtype: code.toLowerCase(),
    normalizedKind: code,
    severity: retryable ? "warning" : "error",
    turnPhase: "failed",
    sessionState: runner?.busy ? "busy" : "failed",
    summary: firstUnits(redactSecrets(message) || sanitizeError(rawError), SUMMARY_CHARS),
    trace: fieldsOf(
      compactDiagnosticValue({
        schemaVersion: 1,
        source,
        turnId,
        errorCode: code,
        errorCategory: category ?? "",
        retryable,
        rawError,
        payload: payload ?? null,
        runner,
        modelRoute: runner?.modelRoute ?? activeModelRoute(services),
        session: session && {
          id: session.id,
          projectId: session.projectId,
          messageCount: session.messageCount,
          agentResumeId: session.agentResumeId ?? null,
        },
      }),
    ),
  };
}

function runnerDiagnostics(
  { runnerPool }: TurnCore["services"],
  sessionId: string,
): Readonly<LooseRecord> | null {
  try {
    return runnerPool.get(sessionId)?.diagnostics() ?? null;
  } catch (error) {
    return { error: redactSecrets(errorMessage(error)) };
  }
}

function activeModelRoute({ models }: TurnCore["services"]): LooseRecord | null {
  try {
    return classifyModelRoute(models.resolveTovixEnv());
  } catch {
    // The report is worth sending without it.
    return null;
  }
}

/** The value without secrets, and small enough to be sent. Secrets go first: half of one is not recognised. */
export function compactDiagnosticValue(value: unknown, depth = 0): unknown {
  if (value === null || value === undefined) return null;
  if (typeof value === "string") return firstUnits(redactSecrets(value), RUNTIME_DIAGNOSTIC_TEXT_LIMIT);
  if (typeof value === "number" || typeof value === "boolean") return value;
  if (depth > DEEPEST) return "[truncated]";
  if (Array.isArray(value))
    return value.slice(0, MOST_ITEMS).map((item) => compactDiagnosticValue(item, depth + 1));
  if (!isPlainRecord(value)) return String(value);
  const entries = Object.entries(value).slice(0, MOST_ENTRIES);
  return Object.fromEntries(
    entries.map(([key, entry]) => [
      key,
      SECRET_KEY.test(key) && entry ? "[redacted]" : compactDiagnosticValue(entry, depth + 1),
    ]),
  );
}
