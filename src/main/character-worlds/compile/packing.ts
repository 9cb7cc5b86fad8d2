import {
  MAX_CHARACTER_CONTEXT_TEXT_CHARS,
  type TextTally,
  tallyText,
  tokensOfTally,
} from "../../engine-text/index.ts";
import { stableJson } from "../plain-data/index.ts";
import { contextBlock } from "./envelope.ts";
import type { OmittedRow, PackedBlock, PackingCandidate, Part } from "./records.ts";

/** Of the budget. A text that takes no more is short: a longer one before it makes room for it. */
const SHARE_OF_SHORT_TEXT = 1 / 8;
/** Of what is left, however many texts come after the long one. */
const MOST_FOR_LATER_TEXTS = 1 / 2;
/** What a text's name and the block's own numbers may take beside it. */
const TOKENS_AROUND_TEXT = 16;
const PIECES = /[^\n]{1,40}\n?/gu;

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

/**
 * Takes the candidates in their order. A long text keeps its beginning, and leaves the short ones after it their room:
 * without its scene or its manner of speech a character would be another one.
 */
export function packCandidates(candidates: readonly PackingCandidate[], room: PackingRoom) {
  const packed: PackedBlock[] = [];
  const activatedFields: string[] = [];
  const filled = candidates.filter(({ parts }) => parts.length > 0);
  const wanted = filled.map((candidate) => {
    const bare = stableJson(sizedBlock(candidate, [], room.coreSize, room).block);
    return wantedBy([bare, ...candidate.parts.map(([, text]) => text)].join(""), room);
  });
  let used = room.coreSize;

  for (const [place, candidate] of filled.entries()) {
    const { worldUnit, omittedSource: source = "character_field" } = candidate;
    const omit = (field: string, reason: string) =>
      room.omitted.push({ source, id: worldUnit?.entry.entryId ?? field, reason });
    const wantedLater = totalOf(wanted.slice(place + 1));
    const parts = worldUnit ? candidate.parts : cutParts(candidate, { used, wantedLater }, room, omit);
    if (parts.length === 0) continue;
    const { block, size } = sizedBlock(candidate, parts, used, room);
    if (!fitsCeiling(size, room.ceiling)) {
      for (const [field] of parts) omit(field, "budget");
      continue;
    }
    used = size;
    packed.push({ block, worldUnit });
    if (!worldUnit) activatedFields.push(...parts.map(([field]) => field));
  }
  return { packed, activatedFields };
}

const totalOf = (tokens: readonly number[]) => tokens.reduce((sum, each) => sum + each, 0);

/** What a longer text before this one leaves to it. */
const wantedBy = (text: string, { ceiling }: PackingRoom) =>
  Math.min(sizeOf(text).tokens + TOKENS_AROUND_TEXT, ceiling * SHARE_OF_SHORT_TEXT);

/** The block of these parts, with the size that the whole text has with it. */
function sizedBlock(
  candidate: PackingCandidate,
  parts: readonly Part[],
  used: TextSize,
  { sourceRevision }: PackingRoom,
) {
  const fields = { ...candidate.extraFields, ...Object.fromEntries(parts) };
  const block = contextBlock(candidate, candidate.revisionId ?? sourceRevision, fields);
  return { block, size: sizeOf(`,${stableJson(block)}`, used) };
}

/** The parts as far as they fit. */
function cutParts(
  candidate: PackingCandidate,
  { used, wantedLater }: { readonly used: TextSize; readonly wantedLater: number },
  room: PackingRoom,
  omit: (field: string, reason: string) => void,
): Part[] {
  const kept: Part[] = [];
  const most = (room.ceiling - used.tokens) * MOST_FOR_LATER_TEXTS;
  for (const [index, [field, text]] of candidate.parts.entries()) {
    const later = candidate.parts.slice(index + 1).map((part) => wantedBy(part[1], room));
    const isShort = sizeOf(text).tokens <= room.ceiling * SHARE_OF_SHORT_TEXT;
    const ceiling = isShort ? room.ceiling : room.ceiling - Math.min(totalOf([wantedLater, ...later]), most);
    const { size } = sizedBlock(candidate, [...kept, [field, ""]], used, room);
    const { start, isWhole } = startWithin(text, size, ceiling - TOKENS_AROUND_TEXT);
    // An empty text tells that a newer version no longer has it.
    if (start || isWhole) kept.push([field, start]);
    if (!isWhole) omit(field, start ? "budget_partial" : "budget");
  }
  return kept;
}

/** Counted by small pieces, since a long text takes milliseconds each time. Blanks go before any text does. */
function startWithin(text: string, used: TextSize, ceiling: number) {
  const sizeWith = (more: string, before: TextSize) => sizeOf(stableJson(more).slice(1, -1), before);
  if (fitsCeiling(sizeWith(text, used), ceiling)) return { start: text, isWhole: true };
  const lines = text.split("\n").map((line) => line.trim());
  const dense = lines.filter(Boolean).join("\n");
  let length = 0;
  let size = used;
  for (const piece of dense.match(PIECES) ?? []) {
    size = sizeWith(piece, size);
    if (!fitsCeiling(size, ceiling)) return { start: wholeLines(dense, length), isWhole: false };
    length += piece.length;
  }
  return { start: dense, isWhole: true };
}

/** An entry is worth nothing by half. Only a line that is longer than all before it is cut. */
function wholeLines(text: string, length: number): string {
  const lineEnd = Math.max(0, text.lastIndexOf("\n", length));
  return length - lineEnd > lineEnd ? `${text.slice(0, length).trimEnd()}…` : text.slice(0, lineEnd);
}
