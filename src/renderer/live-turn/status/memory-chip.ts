import type { MemoryUsage } from "../../../shared/records/index.ts";
import { el, getLocale, t } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";

/** Says in the header of a finished turn which memories it used. Null when it used none. */
export function renderTurnMemoryChip(header: HTMLElement | null, turn: LiveTurn): HTMLElement | null {
  if (!header) return null;
  const known = header.querySelector<HTMLElement>(':scope > [data-role="memory-chip"]');
  const usage = turn.memoryUsage;
  if (!usage?.used || !usage.count || !turn.final) {
    known?.remove();
    return null;
  }
  const chip = known ?? el("span", "", { "data-role": "memory-chip" });
  if (!known) header.append(chip);
  chip.className = `assistant-turn-memory-chip${usage.mode === "semantic" ? " is-semantic" : ""}`;
  const items = usage.items ?? [];
  const signature = [getLocale(), usage.count, usage.mode, items.length].join("|");
  if (chip.dataset.sig !== signature) {
    chip.textContent = t("turn.memory.chip", { count: usage.count });
    chip.title = tooltipOf(usage);
    chip.dataset.sig = signature;
  }
  return chip;
}

function tooltipOf({ count, mode, truncated, items = [] }: MemoryUsage): string {
  const modeName = t(mode === "semantic" ? "turn.memory.semantic" : "turn.memory.lexical");
  const lines = items.map(({ label = "", labelEn, scope, source }) => {
    const name = getLocale() === "zh-CN" ? label : labelEn || label;
    const where = t(scope === "session" ? "turn.memory.scopeSession" : "turn.memory.scopeWorkspace");
    return `• ${name} (${where})${source ? ` · ${source}` : ""}`;
  });
  return [
    t("turn.memory.tooltipHeader", { count, mode: modeName }),
    ...lines,
    ...(truncated ? ["…"] : []),
  ].join("\n");
}
