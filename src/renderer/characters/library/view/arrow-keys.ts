import { isRtl } from "../../../base/index.ts";

/** A grid of buttons is one stop of the Tab key; the arrows, Home and End move within it. */
export function walkGrid(event: KeyboardEvent, selector: string): void {
  const { currentTarget: grid, target } = event;
  if (!(grid instanceof HTMLElement) || event.altKey || event.ctrlKey || event.metaKey) return;
  const stops = [...grid.querySelectorAll<HTMLElement>(selector)];
  const at = target instanceof HTMLElement ? stops.indexOf(target) : -1;
  const columns = getComputedStyle(grid).gridTemplateColumns.split(" ").length;
  const forward = isRtl() ? -1 : 1;
  const steps: Record<string, number> = {
    ArrowRight: forward,
    ArrowLeft: -forward,
    ArrowDown: columns,
    ArrowUp: -columns,
    Home: -at,
    End: stops.length - 1 - at,
  };
  const step = steps[event.key];
  if (at < 0 || step === undefined) return;
  event.preventDefault();
  stops[at + step]?.focus();
}
