/*
 * Supplies the building blocks of the package dialogs: text lines, sections, lists, checkboxes,
 * and a frame that opens them as one modal. Small helpers make elements and drop null parts, so
 * callers can write optional content inline. The frame puts header, scrolling body and buttons
 * together and resolves to the caller's answer, or to its `dismissed` value when cancelled.
 */
import closeIcon from "lucide-static/icons/x.svg?raw";
import type { TaskTemplate } from "../../../shared/records/index.ts";
import { el, icon, isolated, openDialog, t } from "../../base/index.ts";
import { scheduleInWords } from "../../conversation/index.ts";

type Part = HTMLElement | null;

/**
 * Null stands for a part that does not apply; without this filter `append` would write the word
 * "null" into the dialog.
 */
const present = (parts: readonly Part[]) => parts.filter((part) => part !== null);

export const line = (className: string, text: string) => el("p", className, { textContent: text });
export const note = (text: string) => line("pack-note", text);
export const warning = (text: string) => line("pack-warning", text);

export function group<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  ...parts: Part[]
) {
  const element = el(tag, className);
  element.append(...present(parts));
  return element;
}

export const section = (title: string, intro: string, ...parts: Part[]) =>
  group("section", "pack-section", el("h3", "", { textContent: title }), note(intro), ...parts);

export const list = (className: string, items: readonly string[]) =>
  group("ul", className, ...items.map((textContent) => el("li", "", { textContent })));

export function checkRow(text: string): { row: HTMLElement; box: HTMLInputElement } {
  const box = el("input", "", { type: "checkbox" });
  return { row: group("label", "pack-check", box, el("span", "", { textContent: text })), box };
}

/** A row for each scheduled task, none of them ticked. */
export function taskChoice(title: string, intro: string, tasks: readonly TaskTemplate[]) {
  const rows = tasks.map((task) => {
    // Empty parts are dropped before joining, so a task without a schedule text shows its title
    // alone, with no stray dot.
    const choice = checkRow([task.title, scheduleInWords(task)].filter(Boolean).map(isolated).join(" · "));
    choice.row.title = task.prompt;
    return choice;
  });
  return {
    element: section(
      title,
      tasks.length > 0 ? intro : t("pack.noScheduledTasks"),
      ...rows.map(({ row }) => row),
    ),
    // Reads the boxes at the time of the call. Positions follow `tasks`: with the first and third
    // of three ticked the result is [0, 2], and with none ticked it is empty.
    tickedIndexes: () => rows.flatMap(({ box }, index) => (box.checked ? index : [])),
  };
}

export const actionButton = (label: string, onClick: () => void) =>
  el("button", "dialog-btn", { type: "button", textContent: label, onClick });

interface PackDialog<Answer> {
  title: string;
  /** A text node may change while the dialog is open. */
  lead: string | Text;
  body: readonly Part[];
  dismissed: Answer;
  hasCloseButton?: true;
  /** Those after Cancel. The last is the main one, and gets the focus. */
  actions(answer: (value: Answer) => void): readonly Part[];
}

/** The body scrolls, so that the title and the buttons stay in sight. */
export function openPackDialog<Answer>({
  title,
  lead,
  body,
  dismissed,
  hasCloseButton,
  actions,
}: PackDialog<Answer>): Promise<Answer> {
  return openDialog<Answer>({
    className: "pack-panel",
    cardClass: "pack-card",
    dismissed,
    fill(card, answer) {
      // Nulls go before the last button is chosen, so an absent last action passes the main role
      // to the one before it. With no actions at all, Cancel becomes the main button.
      const buttons = present([
        actionButton(t("prompt.cancel"), () => answer(dismissed)),
        ...actions(answer),
      ]);
      buttons.at(-1)?.classList.add("dialog-btn--primary");
      const scrolled = group("div", "pack-body", ...body);
      // Makes the body itself focusable, so the keyboard can scroll it even when it holds nothing
      // but text.
      scrolled.tabIndex = 0;
      // Built every time but added only on request. It answers the same as Cancel.
      const close = el("button", "btn pack-close", {
        type: "button",
        "aria-label": t("prompt.cancel"),
        onClick: () => answer(dismissed),
      });
      close.append(icon(closeIcon));
      const message = el("p", "name-prompt-label", { "data-dialog-message": "" });
      // `append` inserts a given Text node itself, not a copy, so a caller who keeps it can change
      // the sentence in the open dialog.
      message.append(lead);
      card.append(
        group(
          "header",
          "",
          el("h2", "name-prompt-title", { textContent: title, "data-dialog-title": "" }),
          message,
          hasCloseButton ? close : null,
        ),
        scrolled,
        group("div", "name-prompt-actions", ...buttons),
      );
      return buttons.at(-1);
    },
  });
}
