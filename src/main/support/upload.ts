/*
 * Sends diagnostics to the service with the keys in use blanked, and builds the one that carries a
 * user's message. A support report is redacted, reduced to its first problem and passed through
 * the same upload as other diagnostics, whose result then becomes the answer to the page.
 */
import type { SubmitAnswer } from "../../shared/channels/index.ts";
import { fieldsOf, firstUnits, listOf, recordsOf, textOf } from "../../shared/values/index.ts";
import type { RuntimeDiagnostic, Service } from "../service/index.ts";
import { type DiagnosticsSources, runSupportDiagnosticsPublic } from "./diagnostics.ts";
import { keysOf, redact, redactText, redactTexts } from "./redact.ts";
import { submitAnswerOf } from "./submit-answer.ts";

type Uploader = Pick<Service, "reportRuntimeDiagnostic"> &
  Pick<DiagnosticsSources, "resolveTovixEnv" | "openedKeys">;

const MESSAGE_CHARS = 1000;

/**
 * Collected anew on each call, so a key that the environment or the opened keys gained since the
 * last upload is covered too.
 */
const keysInUse = (uploader: Uploader) => keysOf(uploader.resolveTovixEnv(), uploader.openedKeys());

/** The one way by which a diagnostic leaves the machine: without the keys that are in use. */
export function uploadDiagnostic(uploader: Uploader, diagnostic: RuntimeDiagnostic) {
  return uploader.reportRuntimeDiagnostic(redactTexts(diagnostic, keysInUse(uploader)));
}

/** Sends the report that the page showed, or a fresh one, with the user's words. */
export async function submitDiagnosticsFeedbackPublic(
  sources: Uploader & DiagnosticsSources,
  input: { readonly message: string; readonly diagnostic?: unknown },
): Promise<SubmitAnswer> {
  const given = input.diagnostic ?? (await runSupportDiagnosticsPublic(sources, { refreshService: false }));
  const keys = keysInUse(sources);
  // Fields named like a secret are blanked here; the later pass in uploadDiagnostic looks only at
  // the texts and not at field names.
  const report = redact(fieldsOf(given), keys);
  // Redacted before it is cut: a key split by the limit would no longer match as a whole, and its
  // first part would remain.
  const message = firstUnits(redactText(input.message, keys), MESSAGE_CHARS);
  const summary = fieldsOf(report.summary);
  const checks = recordsOf(report.checks);
  const firstWith = (status: string) => checks.find((check) => check.status === status);
  // An error wins over a warning that stands before it. A check "disk-space" with status "error"
  // yields the subtype "disk_space_error".
  const issue = firstWith("error") ?? firstWith("warning");
  const result = await uploadDiagnostic(sources, {
    eventType: "support",
    eventSubtype: issue ? `${textOf(issue.id).replace(/[^a-z0-9]+/gi, "_")}_${issue.status}` : "all_ok",
    normalizedKind: "support_diagnostics",
    severity: summary.status === "error" || summary.status === "warning" ? summary.status : "info",
    summary: message || firstUnits(textOf(summary.title), MESSAGE_CHARS) || "Support diagnostics",
    trace: {
      schemaVersion: 1,
      message,
      summary,
      checks,
      recommendedActions: listOf(report.recommendedActions),
      context: fieldsOf(report.context),
    },
  });
  return submitAnswerOf(result, "DIAGNOSTIC_UPLOAD_FAILED");
}
