/*
 * Runs the diagnostics when the page starts, and lets the user repeat them, copy or send the
 * report, or restore the default model. Running, restoring and sending pass through `perform`,
 * which blocks a second start of the same operation, sets a status line and redraws before and
 * after the work. The latest good report, the typed message and the set of running operations are
 * shared by the closures, and the drawing functions just read them. Restoring runs the diagnostics
 * inside its own operation, which works because each operation has its own entry in the set.
 */
import "./diagnostics.css";
import { html, nothing } from "lit-html";
import stethoscope from "lucide-static/icons/stethoscope.svg?raw";
import type { DiagnosticsReport } from "../../../../shared/channels/index.ts";
import { client, showToast, t } from "../../../base/index.ts";
import { copyText } from "../../../content/index.ts";
import { button, form, lead, note, type Status, statusLine, textArea } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { drawReport, reportAsText } from "./findings/report.ts";
import "./texts/index.ts";

export const diagnosticsPage: SettingsPage = {
  id: "diagnostics",
  item: "help",
  group: "support",
  icon: stethoscope,
  create,
};

const NOTE_CHARS = 1000;

/** Each operation, with the text that shows while it runs and the one that says that it failed. */
const OPERATIONS = {
  run: ["settings.diagnosticsRunning", "settings.diagnosticsFailed"],
  restore: ["settings.diagnosticsRestoring", "settings.diagnosticsRestoreFailed"],
  send: ["settings.diagnosticsUploading", "settings.diagnosticsUploadFailed"],
} as const;

type Operation = keyof typeof OPERATIONS;

/**
 * `text` is a function, so the words are looked up whenever the line is drawn and not once when
 * the status is made.
 */
const said = (kind: Status["kind"], key: string): Status => ({ kind, text: () => t(key) });

function create({ redraw, policy, onModelsChanged, refreshPages }: PageContext): PageView {
  let report: DiagnosticsReport | null = null;
  let message = "";
  const running = new Set<Operation>();
  // The form for sending stands below a long list, so it has a line of its own.
  const statuses: { checks: Status | null; send: Status | null } = { checks: null, send: null };

  /** `work` answers what to tell the user, or null when it failed. */
  async function perform(operation: Operation, work: () => Promise<Status | null>): Promise<void> {
    // The guard is per operation: sending may overlap with a run, but a second run is dropped, not
    // queued.
    if (running.has(operation)) return;
    const [runningKey, failedKey] = OPERATIONS[operation];
    // Running and restoring share one line, so the later of the two to write it is the one that
    // shows.
    const line = operation === "send" ? "send" : "checks";
    running.add(operation);
    statuses[line] = said("info", runningKey);
    redraw();
    // After a rejection the catch handler yields undefined, which the code below treats like null.
    // That is why the operation is taken out of `running` on failure too, with no `finally`.
    const outcome = await work().catch((error: unknown) => console.warn("[settings] diagnostics:", error));
    running.delete(operation);
    statuses[line] = outcome || said("error", failedKey);
    // The sheet may have been closed during the wait.
    if (!outcome) showToast(t(failedKey));
    redraw();
  }

  const runDiagnostics = () =>
    perform("run", async () => {
      const answer = await client.runSupportDiagnostics();
      if (!answer.ok) return null;
      // Replaced only by a good answer, so after a failed run the earlier report stays on the page
      // and can still be copied or sent.
      report = answer;
      return said(answer.summary.status === "ok" ? "success" : "warning", "settings.diagnosticsReady");
    });

  const restoreDefaultModel = () =>
    perform("restore", async () => {
      if (!(await client.diagnoseAndRestoreDefaultModel()).ok) return null;
      showToast(t("toast.modelDiagnoseRestoreDone"), "success");
      onModelsChanged();
      refreshPages();
      await runDiagnostics();
      // The inner run has already written its result to the shared line. Answering that same
      // status keeps `perform` from putting another in its place; a failed inner run left an error
      // status there, not null, so it is not reported as a failed restore.
      return statuses.checks;
    });

  const sendDiagnostics = () =>
    perform("send", async () => {
      // Sends the report on the page if there is one. Otherwise one is made for this message
      // alone: it is not put into `report`, so the page does not show it.
      const diagnostic = report ?? (await client.runSupportDiagnostics());
      if (!diagnostic.ok) return null;
      const answer = await client.submitDiagnosticsFeedback({ message: message.trim(), diagnostic });
      if (answer.ok) showToast(t("settings.diagnosticsUploaded"), "success");
      if (answer.ok) return said("success", "settings.diagnosticsUploaded");
      // A missing service gets its own warning and no toast from `perform`; any other error
      // becomes null and so the general failure text.
      return answer.error === "NO_SERVICE_URL" ? said("warning", "settings.diagnosticsNeedsService") : null;
    });

  async function copyReport(): Promise<void> {
    // Without a report the copy is not attempted and the failure toast shows.
    if (report && (await copyText(reportAsText(report))))
      showToast(t("settings.diagnosticsCopied"), "success");
    else showToast(t("settings.diagnosticsCopyFailed"));
  }

  // With support switched off, the note takes the place of the whole form, so nothing here can
  // start a sending.
  function drawSending(): unknown {
    if (!policy.isOn("support")) return note(t("settings.diagnosticsNeedsService"));
    const field = textArea({
      id: "supportDiagnosticsMessage",
      label: t("settings.diagnosticsMessage"),
      placeholder: t("settings.diagnosticsMessagePlaceholder"),
      maxLength: NOTE_CHARS,
      value: message,
      onInput(value) {
        message = value;
      },
    });
    const send = {
      id: "supportDiagnosticsSendBtn",
      label: t("settings.diagnosticsSend"),
      busy: running.has("send"),
    };
    return html`<div class="settings-card">${form(
      sendDiagnostics,
      html`${field}${statusLine("supportDiagnosticsSendStatus", statuses.send)}
        <div class="settings-actions">${button(send)}</div>`,
    )}</div>`;
  }

  // Each button is busy for its own operation. While a restore runs its inner diagnostics, both
  // the run and the restore button are busy.
  function drawActions(): unknown {
    const run = button({
      id: "supportDiagnosticsRunBtn",
      label: t("settings.diagnosticsRun"),
      look: "main",
      busy: running.has("run"),
      onClick: runDiagnostics,
    });
    const restore = button({
      id: "supportDiagnosticsRestoreBtn",
      label: t("settings.diagnosticsRestoreDefaultModel"),
      busy: running.has("restore"),
      onClick: restoreDefaultModel,
    });
    const copy = button({
      id: "supportDiagnosticsCopyBtn",
      label: t("settings.diagnosticsCopy"),
      disabled: !report,
      onClick: copyReport,
    });
    // Without a service there is no default to go back to.
    return html`<div class="settings-actions">${run}${copy}${policy.isOn("support") ? restore : nothing}</div>`;
  }

  return {
    // The promise can be dropped because `perform` turns a failure of the work into a status and a
    // toast.
    start: () => void runDiagnostics(),
    draw: () => html`${lead(t("settings.diagnosticsDesc"))}${drawActions()}
      ${statusLine("supportDiagnosticsStatus", statuses.checks)}${report ? drawReport(report) : nothing}
      ${drawSending()}`,
  };
}
