import { html, nothing, type TemplateResult } from "lit-html";
import type { IpcResult, Refusal, SavedModel } from "../../../../shared/channels/index.ts";
import { $, sentenceFor, showToast, t } from "../../../base/index.ts";
import { button, note, type Status, statusLine } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import type { ModelChanges } from "./changes.ts";
import { apiErrorMessage, FIELD_AT_FAULT, type FieldName } from "./faults.ts";

/** How a form's last attempt stands. What went wrong stays below the form, and marks the field that it is about. */
export interface Attempt {
  readonly isRunning: boolean;
  /**
   * Null when the call was not made or was refused. `saveInClear` is offered to the user when there is no key store
   * that would take the key.
   */
  run<Answer extends IpcResult>(
    send: () => Promise<Answer | null>,
    saveInClear?: () => void,
  ): Promise<Extract<Answer, { ok: true }> | null>;
  refuse(refusal: Refusal): void;
  tell(status: Status | null): void;
  faultToldBy(field: FieldName): string | undefined;
  draw(): TemplateResult;
}

/** Takes back what the latest attempt of any form tells: a key that another form has saved since is saved. */
let forgetLatest = (): void => undefined;

export function createAttempt({ redraw }: PageContext, statusId: string): Attempt {
  const clearId = `${statusId}InClear`;
  let isRunning = false;
  let status: Status | null = null;
  let fieldAtFault: FieldName | undefined;
  let wayWithoutKeyStore: (() => void) | undefined;

  const tell = (next: Status | null, field?: FieldName, saveInClear?: () => void) => {
    if (next) {
      forgetLatest();
      forgetLatest = () => tell(null);
    }
    status = next;
    fieldAtFault = field;
    wayWithoutKeyStore = saveInClear;
    redraw();
    if (next) ($(clearId) ?? $(statusId))?.scrollIntoView({ block: "nearest" });
  };
  const refuse = (refusal: Refusal, saveInClear?: () => void) => {
    const way = refusal.error === "KEY_STORE_UNAVAILABLE" ? saveInClear : undefined;
    tell({ kind: "error", text: () => apiErrorMessage(refusal) }, FIELD_AT_FAULT[refusal.error], way);
    // A check takes seconds, and the user may have left the page meanwhile.
    if (!$(statusId)?.checkVisibility()) showToast(apiErrorMessage(refusal));
  };

  return {
    get isRunning() {
      return isRunning;
    },
    tell: (next) => tell(next),
    refuse: (refusal) => refuse(refusal),
    async run<Answer extends IpcResult>(send: () => Promise<Answer | null>, saveInClear?: () => void) {
      isRunning = true;
      forgetLatest();
      tell(null);
      const answer = await send();
      isRunning = false;
      redraw();
      if (answer && !answer.ok) refuse(answer, saveInClear);
      return answer?.ok ? (answer as Extract<Answer, { ok: true }>) : null;
    },
    faultToldBy: (field) => (field === fieldAtFault ? statusId : undefined),
    draw: () =>
      html`${statusLine(statusId, status)}${
        wayWithoutKeyStore
          ? html`${note(t("settings.modelSaveInClearRisk"))}
          <div id=${clearId} class="settings-actions">
            ${button({ label: t("settings.modelSaveInClear"), onClick: wayWithoutKeyStore })}
          </div>`
          : nothing
      }`,
  };
}

/** Tells how a save went. A new model becomes the active one. */
export async function finishSave(
  { probeDeferred, probeWarning = "", preset }: SavedModel,
  kind: "added" | "edited",
  { attempt, changes }: { attempt: Attempt; changes: ModelChanges },
): Promise<void> {
  if (probeDeferred) {
    const reason = () => sentenceFor({ code: probeWarning }) ?? `(${probeWarning})`;
    attempt.tell({ kind: "warning", text: () => `${t("toast.modelProbeDeferred")} ${reason()}` });
    showToast(t("toast.modelProbeDeferred"), "warning");
  } else showToast(t(kind === "added" ? "toast.modelCustomSaved" : "toast.modelCustomUpdated"), "success");
  if (kind === "added") await changes.activate(preset.id);
}
