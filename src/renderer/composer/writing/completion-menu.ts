import { el, type Layer, openLayer } from "../../base/index.ts";

/** One way to go on with what is being written. */
export interface Completion {
  label: string;
  note?: string;
  choose(): void;
}

/** The list above the composer that offers commands or files while the person goes on writing. */
export interface CompletionMenu {
  /**
   * Shows these in place of what was open; none closes it. Enter takes the `first` of them until the person goes to another, and means
   * the message where that is -1.
   */
  show(kind: CompletionKind, label: string, completions: readonly Completion[], first?: number): void;
  close(kind?: CompletionKind): void;
  /** True when the key was meant for the menu. */
  takeKey(event: KeyboardEvent): boolean;
}

export type CompletionKind = "command" | "file";

const KIND_CLASS = { command: " composer-command-popover", file: "" };
const ITEM_CLASS = { command: " composer-command-item", file: "" };
/** A press on a row takes the focus away for a moment. */
const BLUR_MS = 150;

export function createCompletionMenu(form: HTMLElement, input: HTMLTextAreaElement): CompletionMenu {
  const list = el("div", "", { id: "composerCompletions", role: "listbox" });
  list.hidden = true;
  form.append(list);
  input.setAttribute("aria-autocomplete", "list");

  let layer: Layer | null = null;
  let openKind: CompletionKind | null = null;
  let shown: readonly Completion[] = [];
  /** -1 for none. */
  let active = 0;
  let hasGone = false;

  const close = (kind?: CompletionKind) => {
    if (!layer || (kind && kind !== openKind)) return;
    layer.close();
    layer = null;
    openKind = null;
    list.hidden = true;
    input.removeAttribute("aria-controls");
    input.removeAttribute("aria-activedescendant");
  };
  const choose = (completion: Completion | undefined) => {
    close();
    completion?.choose();
  };
  const highlight = (index: number) => {
    active = index;
    [...list.children].forEach((row, position) => {
      row.classList.toggle("is-active", position === active);
      row.setAttribute("aria-selected", String(position === active));
    });
    const row = list.children[active];
    row?.scrollIntoView({ block: "nearest" });
    if (row) input.setAttribute("aria-activedescendant", row.id);
    else input.removeAttribute("aria-activedescendant");
  };
  const goTo = (index: number) => {
    hasGone = true;
    highlight((index + shown.length) % shown.length);
  };
  input.addEventListener("blur", () => {
    setTimeout(() => document.activeElement !== input && close(), BLUR_MS);
  });

  return {
    close,
    show(kind, label, completions, first = 0) {
      if (completions.length === 0) {
        close();
        return;
      }
      const labels = (rows: readonly Completion[]) => rows.map((row) => row.label).join("\n");
      // The row that the person has gone to stays theirs.
      if (layer && hasGone && labels(completions) === labels(shown)) return;
      hasGone = false;
      shown = completions;
      openKind = kind;
      list.className = `composer-mention-popover${KIND_CLASS[kind]}`;
      list.setAttribute("aria-label", label);
      list.replaceChildren(
        ...completions.map((completion, index) => drawRow(kind, completion, index, () => choose(completion))),
      );
      list.hidden = false;
      input.setAttribute("aria-controls", list.id);
      layer ??= openLayer({ element: list, opener: input, onDismiss: () => close() });
      highlight(first);
    },
    takeKey(event) {
      if (!layer || event.shiftKey || event.ctrlKey || event.metaKey || event.altKey) return false;
      if (event.key === "Enter" && active < 0) {
        close();
        return false;
      }
      if (event.key === "ArrowDown") goTo(active + 1);
      else if (event.key === "ArrowUp") goTo(Math.max(active, 0) - 1);
      else if (event.key === "Enter" || event.key === "Tab") choose(shown[Math.max(active, 0)]);
      else return false;
      return true;
    },
  };
}

function drawRow(
  kind: CompletionKind,
  { label, note }: Completion,
  index: number,
  choose: () => void,
): HTMLElement {
  const row = el("div", `composer-mention-item${ITEM_CLASS[kind]}`, {
    id: `composerCompletion${index}`,
    role: "option",
    title: note ?? label,
    onMousedown: (event) => {
      // The focus stays in the input.
      event.preventDefault();
      if (event.button === 0) choose();
    },
  });
  row.append(el("bdi", kind === "command" ? "composer-command-name" : "", { textContent: label }));
  if (note) row.append(el("span", "composer-command-desc", { textContent: note, dir: "auto" }));
  return row;
}
