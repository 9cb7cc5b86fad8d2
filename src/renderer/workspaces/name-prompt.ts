/*
 * Builds a modal dialog with a single text field and resolves to the trimmed text, or to null. The
 * exported session and project prompts only choose the texts and the starting value, then hand
 * over to the general prompt. The input is made before the dialog, so that the Enter handler, the
 * confirm button and the selection after opening all work on the same element.
 */
import { el, openDialog, t } from "../base/index.ts";

export interface NamePromptOptions {
  title?: string;
  /** The line under the title. */
  label?: string;
  defaultValue?: string;
  placeholder?: string;
  confirmText?: string;
  cancelText?: string;
}

const MAX_NAME_LENGTH = 80;

/** Asks for one name. Null when the person does not want to give one, or gives only blanks. */
export function promptName(options: NamePromptOptions = {}): Promise<string | null> {
  const input = el("input", "field name-prompt-input", {
    type: "text",
    maxlength: MAX_NAME_LENGTH,
    autocomplete: "off",
    spellcheck: false,
    dir: "auto",
    placeholder: options.placeholder ?? "",
  });
  input.value = options.defaultValue ?? "";
  // Read only when an answer is given, so it sees the latest text. "  Notes " gives "Notes"; "   "
  // trims to an empty string and becomes null, the same answer as cancelling.
  const name = () => input.value.trim() || null;
  const asked = openDialog<string | null>({
    className: "name-prompt-panel",
    cardClass: "name-prompt-card",
    dismissed: null,
    onEnter: (answer) => answer(name()),
    fill(card, answer) {
      const title = el("h2", "name-prompt-title", {
        textContent: options.title ?? t("prompt.defaultTitle"),
        "data-dialog-title": "",
      });
      const label = el("p", "name-prompt-label", {
        textContent: options.label ?? t("prompt.defaultLabel"),
        "data-dialog-message": "",
      });
      const header = el("header", "modal-header");
      header.append(title, label);
      // The field has no label element, so the title names it for screen readers; an empty title
      // gives way to the label.
      input.setAttribute("aria-label", title.textContent || label.textContent || "");
      const actions = el("div", "name-prompt-actions");
      actions.append(
        el("button", "dialog-btn name-prompt-cancel", {
          type: "button",
          textContent: options.cancelText ?? t("prompt.cancel"),
          onClick: () => answer(null),
        }),
        el("button", "dialog-btn dialog-btn--primary name-prompt-confirm", {
          type: "button",
          textContent: options.confirmText ?? t("prompt.confirm"),
          onClick: () => answer(name()),
        }),
      );
      card.append(header, input, actions);
      return input;
    },
  });
  // Selected, so that typing takes the place of the proposed name.
  input.select();
  return asked;
}

/**
 * The session prompt uses `||` because its default is an empty string, which must also give way to
 * the proposed name. An empty project name stays empty, so there the placeholder shows instead.
 */
export function promptSessionName(defaultTitle = ""): Promise<string | null> {
  return promptName({
    title: t("prompt.sessionTitle"),
    label: t("prompt.sessionLabel"),
    placeholder: t("prompt.sessionPlaceholder"),
    defaultValue: defaultTitle || t("prompt.newSession"),
  });
}

export function promptProjectName(defaultName = ""): Promise<string | null> {
  return promptName({
    title: t("prompt.projectTitle"),
    label: t("prompt.projectLabel"),
    placeholder: t("prompt.projectPlaceholder"),
    defaultValue: defaultName,
  });
}
