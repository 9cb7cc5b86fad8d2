import { SENTENCES } from "../../../shared/texts/index.ts";
import type { CodedMessage } from "../../../shared/values/index.ts";
import { hasText, registerTexts, t } from "./locale.ts";

registerTexts(SENTENCES);

/** The sentence for a code of the main process; null for a code without one, as an earlier version may have stored. */
export function sentenceFor({ code, params }: CodedMessage): string | null {
  const key = [params?.cause, code].map((name) => `code.${name}`).find(hasText);
  return key ? t(key, params) : null;
}

/** What a service or the system said of the matter, unless the sentence quotes it already. */
export function detailOf(message: CodedMessage): string {
  const detail = String(message.params?.detail ?? "");
  return sentenceFor(message)?.includes(detail) ? "" : detail;
}

/** Why a channel refused, in words for the user. `otherwise` says what failed, for a code without a sentence. */
export function refusalSentence(
  { error = "", params }: { readonly error?: string | undefined; readonly params?: CodedMessage["params"] },
  otherwise = t("errors.GENERIC"),
): string {
  const message = { code: error, params };
  const sentence = sentenceFor(message);
  const particulars = detailOf(message) || (sentence ? "" : error);
  return `${sentence ?? otherwise}${particulars && ` (${particulars})`}`;
}
