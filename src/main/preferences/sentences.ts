import ar from "../../renderer/base/texts/codes/ar.json" with { type: "json" };
import en from "../../renderer/base/texts/codes/en.json" with { type: "json" };
import zh from "../../renderer/base/texts/codes/zh-CN.json" with { type: "json" };
import type { CodedMessage } from "../../shared/values/index.ts";
import { getLocale } from "./locale-settings.ts";

/** The page's own table, so that a phone and a program read what the page says. */
const SENTENCES: Readonly<Record<ReturnType<typeof getLocale>, Readonly<Record<string, string>>>> = {
  ar,
  en,
  "zh-CN": zh,
};

/**
 * Our own words at the end of a turn, for all who read the stored answer: a phone, a program, the model. They are
 * written in Chinese or in English; whoever uses the interface in another language gets the sentence of the code.
 */
export function inUserLanguage(text: string, { code, params = {} }: CodedMessage): string {
  const locale = getLocale();
  const written = /\p{Script=Han}/u.test(text) ? "zh-CN" : "en";
  if (written === locale && text !== code) return text;
  const sentences = SENTENCES[locale];
  const sentence = sentences[`code.${params.cause}`] ?? sentences[`code.${code}`];
  if (!sentence) return text;
  const told = sentence.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    String(params[name] ?? placeholder),
  );
  const detail = String(params.detail ?? "");
  return told.includes(detail) ? told : `${told} (${detail})`;
}
