import {
  MAX_CHARACTER_CONTEXT_TEXT_CHARS,
  type TextTally,
  tallyText,
  tokensOfTally,
} from "../../engine-text/index.ts";
import { stableJson } from "../plain-data/index.ts";
import { contextBlock } from "./envelope.ts";
import type { OmittedRow, PackedBlock, PackingCandidate, Part } from "./records.ts";

const MAX_FIELD_SEGMENTS = 256;
const PARAGRAPH_BREAK = /(?:\r?\n){2,}/;

export interface TextSize {
  readonly length: number;
  readonly tally: TextTally;
  readonly tokens: number;
}

export interface PackingRoom {
  /** Of the text with the core blocks alone. */
  readonly coreSize: TextSize;
  readonly sourceRevision: string;
  readonly ceiling: number;
  readonly omitted: OmittedRow[];
}

/** With `before`, the size of both texts together. */
export function sizeOf(text: string, before?: TextSize): TextSize {
  const tally = tallyText(text, before?.tally);
  return { length: (before?.length ?? 0) + text.length, tally, tokens: tokensOfTally(tally) };
}

/** White space counts no tokens, so the length has a limit of its own. */
export function fitsCeiling({ length, tokens }: TextSize, ceiling: number): boolean {
  return length <= MAX_CHARACTER_CONTEXT_TEXT_CHARS && tokens <= ceiling;
}

/** Takes the candidates in their order until one had to be cut. What does not fit at all makes way for later ones. */
export function packCandidates(candidates: readonly PackingCandidate[], room: PackingRoom) {
  const packed: PackedBlock[] = [];
  const activatedFields: string[] = [];
  let used = room.coreSize;
  let isSpent = false;

  for (const candidate of candidates.filter(({ parts }) => parts.length > 0)) {
    const { worldUnit, omittedSource: source = "character_field" } = candidate;
    const omit = (field: string, reason: string) =>
      room.omitted.push({ source, id: worldUnit?.entry.entryId ?? field, reason });
    const fitted = (parts: readonly Part[]) => fitBlock(candidate, parts, used, room);

    let version = isSpent ? null : fitted(candidate.parts);
    if (!version && (isSpent || worldUnit)) for (const [field] of candidate.parts) omit(field, "budget");
    else if (!version) {
      const cut = cutAtParagraphs(candidate.parts, (parts) => fitted(parts) !== null, omit);
      version = cut.kept.length > 0 ? fitted(cut.kept) : null;
      isSpent = cut.isSpent;
    }
    if (!version) continue;
    used = version.size;
    packed.push({ block: version.block, worldUnit });
    if (!worldUnit) activatedFields.push(...version.parts.map(([field]) => field));
  }
  return { packed, activatedFields };
}

/** The block of these parts, with the size that the whole text has with it. Null when that is too large. */
function fitBlock(candidate: PackingCandidate, parts: readonly Part[], used: TextSize, room: PackingRoom) {
  if (parts.some(([, text]) => text.length > MAX_CHARACTER_CONTEXT_TEXT_CHARS)) return null;
  const fields = { ...candidate.extraFields, ...Object.fromEntries(parts) };
  const block = contextBlock(candidate, candidate.revisionId ?? room.sourceRevision, fields);
  const size = sizeOf(`,${stableJson(block)}`, used);
  return fitsCeiling(size, room.ceiling) ? { block, parts, size } : null;
}

function cutAtParagraphs(
  parts: readonly Part[],
  fits: (parts: readonly Part[]) => boolean,
  omit: (field: string, reason: string) => void,
): { kept: Part[]; isSpent: boolean } {
  const kept: Part[] = [];
  let isCut = false;
  for (const part of parts) {
    const [field, text] = part;
    const paragraphs = text
      .split(PARAGRAPH_BREAK)
      .map((paragraph) => paragraph.trim())
      .filter(Boolean);
    const leading = (count: number): Part => [field, paragraphs.slice(0, count).join("\n\n")];
    const evaluated = Math.min(paragraphs.length, MAX_FIELD_SEGMENTS);
    const count = largestCount(evaluated, (tried) => fits([...kept, leading(tried)]));

    // The text as written may hold white space that its paragraphs were tested without.
    if (count > 0) kept.push(count === paragraphs.length && fits([...kept, part]) ? part : leading(count));
    if (count < evaluated) omit(field, count > 0 ? "budget_partial" : "budget");
    else if (count < paragraphs.length) omit(field, "segment_cap");
    // A first part that took none of the budget leaves it to later candidates.
    isCut ||= count < evaluated && kept.length > 0;
  }
  return { kept, isSpent: isCut };
}

/** By halving, since each test writes and counts the whole block. More paragraphs never take less room. */
function largestCount(most: number, fits: (count: number) => boolean): number {
  let [low, high] = [0, most];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}
