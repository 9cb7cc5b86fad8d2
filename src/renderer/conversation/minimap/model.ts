/* Which ribs the minimap of a conversation has, and which of them is being read. */

export const SCOPES = ["all", "prompts"] as const;
export type MinimapScope = (typeof SCOPES)[number];

/** The deepest heading level that is outlined. */
export const MAX_DEPTH = 3;

const MESSAGE_LABEL = 90;
const HEADING_LABEL = 70;
const END_TOLERANCE = 2;

export interface MinimapItem {
  role: string;
  label: string;
  turnId?: string;
  headings?: readonly { level?: number; text: string }[];
}

export interface MinimapEntry {
  /** The terminus leads to the latest message. */
  kind: "prompt" | "response" | "heading" | "terminus";
  level: number;
  label: string;
  /** -1 for the terminus. */
  itemIndex: number;
  headingIndex?: number;
  turnId?: string;
}

export interface MinimapModelOptions {
  scope?: MinimapScope;
  /** How many levels of headings to outline. */
  depth?: number;
  terminus?: boolean;
  terminusLabel?: string;
}

export function buildMinimapModel(
  items: readonly MinimapItem[],
  options: MinimapModelOptions = {},
): MinimapEntry[] {
  const { scope = "all", terminus = false, terminusLabel = "" } = options;
  const depth = Math.min(Math.max(0, wholeNumber(options.depth)), MAX_DEPTH);
  const entries = items.flatMap((item, itemIndex): MinimapEntry[] => {
    const message = { level: 0, label: clampText(item.label, MESSAGE_LABEL), itemIndex };
    if (item.role === "user") return [{ kind: "prompt", ...message, turnId: item.turnId ?? "" }];
    if (item.role !== "assistant" || scope === "prompts") return [];
    return [
      { kind: "response", ...message, turnId: item.turnId ?? "" },
      ...headingEntries(item, itemIndex, depth),
    ];
  });
  if (!terminus || entries.length === 0) return entries;
  const label = clampText(terminusLabel, MESSAGE_LABEL);
  return [...entries, { kind: "terminus", level: 0, label, itemIndex: -1 }];
}

const headingEntries = ({ headings = [] }: MinimapItem, itemIndex: number, depth: number): MinimapEntry[] =>
  headings.flatMap(({ level = 1, text }, headingIndex): MinimapEntry[] =>
    level <= depth
      ? [{ kind: "heading", level, label: clampText(text, HEADING_LABEL), itemIndex, headingIndex }]
      : [],
  );

function clampText(text: string, limit: number): string {
  const folded = text.replace(/\s+/g, " ").trim();
  return folded.length > limit ? `${folded.slice(0, limit - 1)}…` : folded;
}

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

export const cycleDepth = (depth: unknown): number => (wholeNumber(depth) + 1) % (MAX_DEPTH + 1);

export const nextScope = (scope: unknown): MinimapScope => (scope === "prompts" ? "all" : "prompts");

const wholeNumber = (value: unknown): number => (Number.isInteger(value) ? Number(value) : 0);
