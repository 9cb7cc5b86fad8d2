import { type CharacterLibraryState, viewOf } from "./model/state.ts";

/** Answers whether there was such an element. */
export function focusFirst(area: Element | null | undefined, selector: string): boolean {
  const element = area?.querySelector<HTMLElement>(selector);
  element?.focus();
  return Boolean(element);
}

export function focusCard(dialog: HTMLElement, itemId: string | null): boolean {
  const rows = [...dialog.querySelectorAll<HTMLElement>("[data-entity-id]")];
  return focusFirst(
    rows.find((row) => row.dataset.entityId === itemId),
    "[data-library-select]",
  );
}

/** When a redraw has taken the focused control away, the focus goes to where the view begins. */
export function recoverFocus(dialog: HTMLElement, state: CharacterLibraryState): void {
  const focused = document.activeElement;
  const view = viewOf(state);
  const isBehindView = view !== "list" && focused?.closest(".library-rail, .library-browser");
  if (focused !== document.body && !isBehindView) return;
  if (view === "form") focusFirst(dialog, "[data-field=name]");
  else if (view === "history") focusFirst(dialog, "[data-library-back]");
  else if (!focusCard(dialog, state.selectedItemId)) focusFirst(dialog, "#characterLibrarySearch");
}
