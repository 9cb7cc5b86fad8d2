/**
 * Writes a turn's status line, which is built anew every second: the page is touched only where something changed.
 */
export function applyStatusDisplay(
  element: HTMLElement | null,
  text: string,
  { sealed = false, live = false }: { sealed?: boolean; live?: boolean } = {},
): void {
  if (!element) return;
  element.hidden = !text;
  if (!text) return;
  element.classList.toggle("is-sealed-duration", sealed && !live);
  element.classList.toggle("is-live-status", live);
  if (element.dataset.lastText === text) return;
  element.textContent = text;
  element.dataset.lastText = text;
}
