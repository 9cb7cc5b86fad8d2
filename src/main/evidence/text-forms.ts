import { shorten } from "../../shared/values/index.ts";
import { redactSecrets } from "../base/index.ts";

/** A secret that begins before a cut ends within this many characters after it. */
const LONGEST_SECRET_CHARS = 4096;

/** A text in the form in which width, letter case, spacing and punctuation decide no comparison. */
export function comparable(text: string): string {
  return text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[\s\p{P}\p{S}]+/gu, "");
}

/** For what is stored. Masked before it is cut: half a key is no longer recognised as one. */
export const maskedExcerpt = (text: string, limit: number): string =>
  shorten(redactSecrets(text.trimStart().slice(0, limit + LONGEST_SECRET_CHARS)), limit);

export const isQuestion = (text: string): boolean => /[?？؟]\s*$/.test(text);

/** With which a text ends. "" when it ends otherwise. */
export function closingQuestion(text: string): string {
  const last = sentencesOf(text.trim()).at(-1) ?? "";
  return isQuestion(last) ? last : "";
}

/** Each with its closing mark. */
export const sentencesOf = (text: string): string[] => text.split(/(?<=[。！？؟\n]|[.!?](?=\s))/);
