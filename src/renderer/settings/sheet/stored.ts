import { html, nothing, type TemplateResult } from "lit-html";
import type { IpcResult } from "../../../shared/channels/index.ts";
import { createLatest, showToast, t } from "../../base/index.ts";
import { button } from "./controls.ts";
import type { PageContext } from "./page.ts";

/** What the main process last said of a page's settings. */
export interface Stored<Value extends object> {
  /** Null until it was read once. */
  readonly value: Value | null;
  /** A read that fails leaves the value; one that a later read or change overtook is dropped. */
  refresh(): Promise<void>;
  /** Shows the answer of a change. After a refusal the controls go back to what is stored. */
  take(answer: IpcResult<Value>): void;
  /** The page's content, with a word that reading goes on or has failed. */
  draw(content: (value: Value) => unknown): TemplateResult;
}

export function createStored<Value extends object>(
  { redraw }: PageContext,
  read: () => Promise<IpcResult<Value>>,
): Stored<Value> {
  const answers = createLatest();
  let value: Value | null = null;
  let hasFailed = false;

  const refresh = async () => {
    const isCurrent = answers.begin();
    const answer = await read();
    if (!isCurrent()) return;
    hasFailed = !answer.ok;
    if (answer.ok) value = answer;
    redraw();
  };
  const failure = () => html`<div class="settings-status is-error" role="alert">
    ${t("settings.loadFailed")}${button({ label: t("settings.loadAgain"), onClick: refresh })}
  </div>`;
  const waiting = () => (hasFailed ? nothing : html`<p class="settings-note">${t("settings.loading")}</p>`);

  return {
    get value() {
      return value;
    },
    refresh,
    take(answer) {
      if (answer.ok) {
        answers.begin();
        value = answer;
        hasFailed = false;
      } else void refresh();
      redraw();
    },
    draw: (content) => html`${hasFailed ? failure() : nothing}${value ? content(value) : waiting()}`,
  };
}

/** A change that would reach running work is not sent. True when it was refused, and the user told. */
export function refuseWhileBusy({ anySessionRunning, redraw }: PageContext, toastKey: string): boolean {
  if (!anySessionRunning()) return false;
  showToast(t(toastKey));
  redraw();
  return true;
}
