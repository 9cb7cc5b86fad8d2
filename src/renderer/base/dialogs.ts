import { el } from "./dom.ts";
import { openLayer } from "./layers.ts";
import { t } from "./texts/index.ts";

export interface ConfirmOptions {
  title?: string;
  message?: string | readonly (string | Node)[];
  confirmText?: string;
  cancelText?: string;
  /** The confirm button shows that something is lost. */
  danger?: boolean;
  /** The question comes from the open dialog, and stands above it. */
  isAbove?: boolean;
}

export interface Choice<Value extends string> {
  value: Value;
  label: string;
  danger?: boolean;
}

export interface DialogOptions<Answer> {
  /** The overlay that covers the window. */
  className: string;
  cardClass: string;
  role?: "dialog" | "alertdialog";
  /** Fills the card and answers the control that gets the focus. */
  fill(card: HTMLElement, answer: (value: Answer) => void): HTMLElement | null | undefined;
  /** Enter while no button has the focus. */
  onEnter?(answer: (value: Answer) => void): void;
  /** The answer of Escape, of a click beside the card, and of another dialog that takes the place. */
  dismissed: Answer;
  /** Leaves the open dialog below it. */
  isAbove?: boolean | undefined;
}

let nextId = 1;
let dismissOpenDialog: (() => void) | null = null;

/** Opens a dialog over the whole page. The next one dismisses it, unless that is its own question. */
export function openDialog<Answer>(options: DialogOptions<Answer>): Promise<Answer> {
  while (dismissOpenDialog && !options.isAbove) dismissOpenDialog();
  const dismissBelow = dismissOpenDialog;
  return new Promise((resolve) => {
    const overlay = el("section", `modal-panel ${options.className}`);
    const card = el("div", `modal-card ${options.cardClass}`, {
      role: options.role ?? "dialog",
      "aria-modal": "true",
      tabindex: -1,
    });
    const answer = (value: Answer) => {
      if (!layer.isOpen) return;
      dismissOpenDialog = dismissBelow;
      layer.close();
      overlay.remove();
      resolve(value);
    };
    const dismiss = () => answer(options.dismissed);
    const focused = options.fill(card, answer);
    nameBy(card, "aria-labelledby", "[data-dialog-title]");
    nameBy(card, "aria-describedby", "[data-dialog-message]");
    overlay.append(card);
    document.body.append(overlay);
    const layer = openLayer({
      element: card,
      modal: true,
      onDismiss: dismiss,
      onEnter: () => options.onEnter?.(answer),
    });
    dismissOpenDialog = dismiss;
    (focused ?? card).focus({ preventScroll: true });
  });
}

function nameBy(card: HTMLElement, attribute: string, selector: string): void {
  const part = card.querySelector(selector);
  if (!part) return;
  part.id ||= `dialog-text-${nextId++}`;
  card.setAttribute(attribute, part.id);
}

function header(className: string, title: HTMLElement, message: HTMLElement): HTMLElement {
  const element = el("header", className);
  title.dataset.dialogTitle = "";
  message.dataset.dialogMessage = "";
  message.hidden = !message.textContent;
  element.append(title, message);
  return element;
}

/** Asks a yes-or-no question; everything but a clear yes is a no. */
export function confirmDialog(options: ConfirmOptions = {}): Promise<boolean> {
  return openDialog<boolean>({
    className: "name-prompt-panel",
    cardClass: "name-prompt-card",
    role: options.danger ? "alertdialog" : "dialog",
    dismissed: false,
    isAbove: options.isAbove,
    onEnter: (answer) => answer(true),
    fill(card, answer) {
      const title = options.title ?? t("confirm.defaultTitle");
      const message = el("p", "name-prompt-label");
      message.append(...[options.message ?? ""].flat());
      const actions = el("div", "name-prompt-actions");
      const cancel = el("button", "dialog-btn confirm-dialog-cancel", {
        type: "button",
        textContent: options.cancelText ?? t("prompt.cancel"),
        onClick: () => answer(false),
      });
      const danger = options.danger ? " confirm-dialog-danger" : "";
      const confirm = el("button", `dialog-btn dialog-btn--primary confirm-dialog-confirm${danger}`, {
        type: "button",
        textContent: options.confirmText ?? t("prompt.confirm"),
        onClick: () => answer(true),
      });
      actions.append(cancel, confirm);
      card.append(
        header("modal-header", el("h2", "name-prompt-title", { textContent: title }), message),
        actions,
      );
      return confirm;
    },
  });
}

/** Lets the person pick one of several ways; null means that none is to be taken. */
export function chooseDialog<Value extends string>(dialog: {
  title?: string;
  message?: string;
  options: readonly Choice<Value>[];
  /** Enter answers this one, else the first. */
  likely?: string | null;
  /** Answers in the person's place when the question is no longer one. */
  needless?: Promise<Value>;
}): Promise<Value | null> {
  return openDialog<Value | null>({
    className: "choose-dialog-panel",
    cardClass: "choose-dialog-card",
    dismissed: null,
    fill(card, answer) {
      void dialog.needless?.then(answer);
      const actions = el("div", "choose-dialog-actions");
      for (const { value, label, danger } of dialog.options) {
        actions.append(
          el("button", `choose-dialog-action choose-dialog-action-${danger ? "danger" : "secondary"}`, {
            type: "button",
            textContent: label,
            onClick: () => answer(value),
          }),
        );
      }
      card.append(
        header(
          "choose-dialog-header",
          el("h2", "choose-dialog-title", { textContent: dialog.title ?? t("confirm.defaultTitle") }),
          el("p", "choose-dialog-message", { textContent: dialog.message ?? "" }),
        ),
        actions,
      );
      const likely = dialog.options.findIndex(({ value }) => value === dialog.likely);
      return actions.querySelectorAll("button")[Math.max(likely, 0)] ?? null;
    },
  });
}
