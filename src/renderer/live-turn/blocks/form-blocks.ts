import type { ResultBlock } from "../../../shared/records/index.ts";
import { listOf, recordOf, textOf } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";

const shownValue = (value: unknown): string => (value === undefined || value === null ? "" : String(value));

/** What was filled in, to be read only. */
export function renderFormBlock(block: ResultBlock): HTMLElement {
  const section = el("section", "assistant-renderer-block assistant-renderer-form");
  section.append(el("h3", "", { textContent: textOf(block.title) || t("renderer.form") }));
  for (const field of listOf(block.fields).map(recordOf)) {
    if (!field) continue;
    const row = el("div", "assistant-renderer-form-row");
    row.append(
      el("span", "", { textContent: textOf(field.label) || textOf(field.name) }),
      el("strong", "", { textContent: shownValue(field.value) }),
    );
    section.append(row);
  }
  const description = textOf(block.description);
  if (description) section.append(el("p", "", { textContent: description }));
  return section;
}

/** What came of an action that a tool took. */
export function renderActionResultBlock(block: ResultBlock): HTMLElement {
  const status = /^[\w-]+$/.exec(textOf(block.status))?.[0] ?? "info";
  const section = el("section", `assistant-renderer-block assistant-renderer-action-result is-${status}`);
  section.append(el("h3", "", { textContent: textOf(block.title) || t("renderer.actionResult") }));
  const message = textOf(block.message);
  if (message) section.append(el("p", "", { textContent: message }));
  return section;
}
