/*
 * Turns text into features that can be compared without a language model. Retrieval tokens are a
 * short list of distinct words, while vector features also hold word beginnings, longer ideograph
 * windows and shared concepts. The features are hashed into a fixed number of slots, so the same
 * text gives the same vector in each run.
 */
import { createHash } from "node:crypto";
import CONCEPT_ALIASES from "./concept-aliases.json";

export const DEFAULT_DIMENSIONS = 128;
const MAX_FEATURES = 700;
const STEM_CHARS = 4;
const MAX_RETRIEVAL_TOKENS = 80;
const IDEOGRAPH = /[\u3400-\u9fff\uf900-\ufaff]/;

/** Chinese has no blanks between its words, so every run of `size` characters with an ideograph stands for one. */
export function ideographWindows(text: string, size: number): string[] {
  if (!IDEOGRAPH.test(text)) return [];
  const joined = text.replace(/\s+/g, "");
  // For size 3, 给王经理 gives 给王经 and 王经理. A text shorter than the size gives a negative length,
  // which Array.from treats as 0.
  const windows = Array.from({ length: joined.length - size + 1 }, (_, start) =>
    joined.slice(start, start + size),
  );
  return windows.filter((window) => IDEOGRAPH.test(window));
}

export function tokenizeForRetrieval(text: string): string[] {
  const lowered = text.toLowerCase();
  const words = lowered.match(/[a-z0-9_.:/-]{3,}/g) ?? [];
  // Words come before windows, so the limit cuts windows first.
  return [...new Set([...words, ...ideographWindows(lowered, 2)])].slice(0, MAX_RETRIEVAL_TOKENS);
}

function lexicalFeatures(text: string): string[] {
  const lowered = text.toLowerCase();
  const words = lowered.match(/[a-z0-9_.:/-]{2,}/g) ?? [];
  const concepts = CONCEPT_ALIASES.filter((group) => group.some((alias) => lowered.includes(alias)));
  // Repeats are kept and add weight. The first four letters let related forms meet: tulip and
  // tulips both yield tuli. The limit cuts from the end, so concepts go first.
  return [
    ...words.flatMap((word) => (word.length > STEM_CHARS ? [word, word.slice(0, STEM_CHARS)] : word)),
    ...ideographWindows(lowered, 2),
    ...ideographWindows(lowered, 3),
    ...concepts.flatMap((group) => group.slice(0, 2).map((name) => `concept:${name}`)),
  ].slice(0, MAX_FEATURES);
}

/** A vector of unit length, hashed from the text's words; all zeros for a text without any. */
export function embedText(text: string): number[] {
  const sums = new Array<number>(DEFAULT_DIMENSIONS).fill(0);
  for (const feature of lexicalFeatures(text)) {
    const code = createHash("sha1").update(feature).digest().readUInt32BE();
    // A code of 130 adds 1 to slot 2, and 131 takes 1 from slot 3.
    sums[code % DEFAULT_DIMENSIONS] = (sums[code % DEFAULT_DIMENSIONS] ?? 0) + (code % 2 === 0 ? 1 : -1);
  }
  // A text without features has norm 0; dividing by 1 keeps its zeros from becoming NaN.
  const norm = Math.hypot(...sums) || 1;
  return sums.map((sum) => Math.round((sum / norm) * 1e6) / 1e6);
}
