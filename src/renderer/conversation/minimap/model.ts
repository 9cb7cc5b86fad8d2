import { shorten } from "../../../shared/values/index.ts";

/* Which ribs the minimap of a conversation has, and which of them is being read. */

const LONGEST_LABEL = 90;
const END_TOLERANCE = 2;

/** A question of the conversation. */
export interface MinimapItem {
  label: string;
  turnId: string;
}

export interface MinimapEntry {
  /** The terminus leads to the latest message. */
  kind: "prompt" | "terminus";
  label: string;
  turnId?: string;
}

/** A rib for each question and a last one for the end; none without questions. */
export function buildMinimapModel(items: readonly MinimapItem[], terminusLabel: string): MinimapEntry[] {
  if (items.length === 0) return [];
  const prompts = items.map(
    ({ label, turnId }): MinimapEntry => ({ kind: "prompt", label: clampText(label), turnId }),
  );
  return [...prompts, { kind: "terminus", label: clampText(terminusLabel) }];
}

const clampText = (text: string): string => shorten(text, LONGEST_LABEL);

export const isAtEnd = (scrollTop: number, viewportHeight: number, contentHeight: number): boolean =>
  scrollTop + viewportHeight >= contentHeight - END_TOLERANCE;

/** The last rib that starts above the line where people read; -1 when there is none at all. */
export function computeActiveIndex(
  scrollTop: number,
  viewportHeight: number,
  contentHeight: number,
  offsets: readonly number[],
): number {
  if (isAtEnd(scrollTop, viewportHeight, contentHeight)) return offsets.length - 1;
  const anchor = scrollTop + viewportHeight / 4;
  const below = offsets.findIndex((offset) => offset > anchor);
  return Math.max(offsets.length === 0 ? -1 : 0, (below < 0 ? offsets.length : below) - 1);
}
