import { estimateTokensForText, MAX_CHARACTER_CONTEXT_TEXT_CHARS } from "../../engine-text/index.ts";
import { contextBlock, contextText, type EnvelopeHead } from "./envelope.ts";
import type { ContextBlock, OmittedRow, PackedBlock, PackingCandidate, Part } from "./records.ts";

const MAX_FIELD_SEGMENTS = 256;

export interface PackingRoom {
  readonly head: EnvelopeHead;
  readonly core: readonly ContextBlock[];
  readonly sourceRevision: string;
  readonly ceiling: number;
  readonly omitted: OmittedRow[];
}

/** White space counts no tokens, so the length has a limit of its own. */
export function fitsCeiling(text: string, ceiling: number): boolean {
  return text.length <= MAX_CHARACTER_CONTEXT_TEXT_CHARS && estimateTokensForText(text).tokens <= ceiling;
}

/** Takes the candidates in their order until one had to be cut. What does not fit at all makes way for later ones. */
export function packCandidates(candidates: readonly PackingCandidate[], room: PackingRoom) {
  const packed: PackedBlock[] = [];
  const activatedFields: string[] = [];
  let isSpent = false;

  for (const candidate of candidates.filter(({ parts }) => parts.length > 0)) {
    const { worldUnit, omittedSource: source = "character_field" } = candidate;
    const omit = (field: string, reason: string) =>
      room.omitted.push({ source, id: worldUnit?.entry.entryId ?? field, reason });
    const blockOf = (parts: readonly Part[]) =>
      contextBlock(candidate, candidate.revisionId ?? room.sourceRevision, {
        ...candidate.extraFields,
        ...Object.fromEntries(parts),
      });
    const fits = (parts: readonly Part[]) =>
      parts.every(([, text]) => text.length <= MAX_CHARACTER_CONTEXT_TEXT_CHARS) &&
      fitsCeiling(
        contextText(room.head, [...room.core, ...packed.map(({ block }) => block), blockOf(parts)]),
        room.ceiling,
      );

    let kept: readonly Part[] = [];
    if (!isSpent && fits(candidate.parts)) kept = candidate.parts;
    else if (isSpent || worldUnit) for (const [field] of candidate.parts) omit(field, "budget");
    else ({ kept, isSpent } = cutAtParagraphs(candidate.parts, fits, omit));

    if (kept.length > 0) packed.push({ block: blockOf(kept), worldUnit });
    if (!worldUnit) activatedFields.push(...kept.map(([field]) => field));
  }
  return { packed, activatedFields };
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
      .split(/\n{2,}/)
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

/** By halving, since each test writes the whole envelope. More paragraphs never take less room. */
function largestCount(most: number, fits: (count: number) => boolean): number {
  let [low, high] = [0, most];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}
