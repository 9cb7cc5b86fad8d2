import { isComposing } from "../../../base/index.ts";

/** Tab and the arrow keys go round the popover's buttons; Home and End jump. A select keeps all but Tab. */
export function cycleWithKeys(panel: HTMLElement): void {
  panel.addEventListener("keydown", (event) => {
    if (event.altKey || event.ctrlKey || event.metaKey || isComposing(event)) return;
    const focused = document.activeElement;
    if (event.key !== "Tab" && focused?.closest(".tovix-select")) return;
    const stops = [...panel.querySelectorAll("button")].filter(
      (button) => !button.disabled && button.checkVisibility(),
    );
    const at = focused instanceof HTMLButtonElement ? stops.indexOf(focused) : -1;
    const next = (at + 1) % stops.length;
    const previous = Math.max(at, 0) - 1;
    const targets: Partial<Record<string, number>> = {
      Tab: event.shiftKey ? previous : next,
      ArrowDown: next,
      ArrowUp: previous,
      Home: 0,
      End: -1,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    stops.at(target)?.focus();
  });
}
