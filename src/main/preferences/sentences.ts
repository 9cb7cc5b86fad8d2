import { fillPlaceholders } from "../../shared/locales/index.ts";
import { ALL_SENTENCES } from "../../shared/texts/all-languages.ts";
import type { CodedMessage } from "../../shared/values/index.ts";
import { getLocale } from "./locale-settings.ts";

/**
 * Our own words at the end of a turn, for all who read the stored answer: a phone, a program, the model. They are
 * written in Chinese or in English; whoever uses the interface in another language gets the sentence of the code.
 */
export function inUserLanguage(text: string, { code, params = {} }: CodedMessage): string {
  const locale = getLocale();
  const written = /\p{Script=Han}/u.test(text) ? "zh-CN" : "en";
  if (written === locale && text !== code) return text;
  const sentences = ALL_SENTENCES[locale];
  const sentence = sentences[`code.${params.cause}`] ?? sentences[`code.${code}`];
  if (!sentence) return text;
  const told = fillPlaceholders(sentence, params);
  const detail = String(params.detail ?? "");
  return told.includes(detail) ? told : `${told} (${detail})`;
}
