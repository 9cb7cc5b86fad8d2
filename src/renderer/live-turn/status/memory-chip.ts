import { el, getLocale, t } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";

/** What the user has written or asked to remember. The other kinds tell of the conversation and its workspace. */
const REMEMBERED = ["learned_conventions", "project_memory"];

/** Says in the header of a finished turn that it used what is remembered, and leads there. Null when it did not. */
export function renderTurnMemoryChip(header: HTMLElement | null, turn: LiveTurn): HTMLElement | null {
  if (!header) return null;
  const known = header.querySelector<HTMLElement>(':scope > [data-role="memory-chip"]');
  const items = (turn.final && turn.memoryUsage?.items) || [];
  const kinds = REMEMBERED.filter((kind) => items.some((item) => item.kind === kind));
  if (kinds.length === 0) {
    known?.remove();
    return null;
  }
  const attributes = { type: "button", "data-role": "memory-chip", "data-opens-settings": "memory" } as const;
  const chip = known ?? el("button", "assistant-turn-memory-chip", attributes);
  if (!known) header.append(chip);
  const signature = [getLocale(), ...kinds].join("|");
  if (chip.dataset.sig !== signature) {
    chip.textContent = t("turn.memory.chip");
    chip.title = kinds.map((kind) => t(`turn.memory.${kind}`)).join("\n");
    chip.dataset.sig = signature;
  }
  return chip;
}
