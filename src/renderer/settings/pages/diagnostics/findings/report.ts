/*
 * Turns a diagnostics report into a list for the page and into plain text for the clipboard. Both
 * take their words from `wordsOf` and `summaryText`, so the copy reads like the page. The page
 * moves troubles to the top, while the text keeps the report's own order and adds the time and the
 * context as JSON.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { DiagnosticCheck, DiagnosticsReport } from "../../../../../shared/channels/index.ts";
import { hasText, sentenceFor, t } from "../../../../base/index.ts";
import { note } from "../../../sheet/controls.ts";
import "./texts/index.ts";

/**
 * A label is looked up by check id, then taken from the check, then replaced by the bare id; `||`
 * also passes over an empty label. An empty detail makes `drawCheck` leave out the note.
 */
function wordsOf(check: DiagnosticCheck) {
  const labelKey = `settings.diagnosticsCheck.${check.id}`;
  return {
    status: t(`settings.diagnosticsStatus.${check.status}`),
    label: hasText(labelKey) ? t(labelKey) : check.label || check.id,
    detail: (sentenceFor(check) ?? check.detail).trim(),
  };
}

function summaryText({ status, issueCount: count }: DiagnosticsReport["summary"]): string {
  const title = t(status === "ok" ? "settings.diagnosticsAllWell" : "settings.diagnosticsFound");
  return `${title} · ${t("settings.diagnosticsIssueCount", { count })}`;
}

export function drawReport({ summary, checks }: DiagnosticsReport): TemplateResult {
  return html`<h4 id="supportDiagnosticsSummary" class="diagnostics-summary is-${summary.status}">${summaryText(summary)}</h4>
    <ul id="supportDiagnosticsList" class="settings-card diagnostics-list">${troublesFirst(checks).map(drawCheck)}</ul>`;
}

/**
 * An "ok" check counts 1 and all others 0, so troubles come first. The sort is stable and works on
 * a copy: ok A, bad B, ok C, bad D becomes B, D, A, C, and the report keeps its order.
 */
const troublesFirst = (checks: readonly DiagnosticCheck[]): DiagnosticCheck[] =>
  checks.toSorted((one, other) => Number(one.status === "ok") - Number(other.status === "ok"));

/**
 * The model button has no handler here; it just carries `data-opens-settings`, so whatever reacts
 * to that attribute must keep its name.
 */
function drawCheck(check: DiagnosticCheck): TemplateResult {
  const { status, label, detail } = wordsOf(check);
  return html`<li class="settings-row is-${check.status}">
    <div><span class="settings-row-name">${label}</span>${detail ? note(detail) : nothing}</div>
    ${
      check.id.startsWith("model.") && check.status !== "ok"
        ? html`<button type="button" class="btn btn-edged" data-opens-settings="model">${t("settings.diagnosticsOpenModel")}</button>`
        : nothing
    }
    <span class="settings-pill ${check.status === "ok" ? "is-on" : ""}">${status}</span>
  </li>`;
}

/** What the page shows, and the facts of this installation, for pasting into a mail or an issue. */
export function reportAsText({ generatedAt, summary, checks, context }: DiagnosticsReport): string {
  const lines = checks.map(wordsOf).map(({ status, label, detail }) => `[${status}] ${label}: ${detail}`);
  // The empty string puts a blank line between the checks and the JSON.
  return [summaryText(summary), ...lines, "", JSON.stringify({ generatedAt, ...context }, null, 2)].join(
    "\n",
  );
}
