import type { Locale } from "../locales/index.ts";
import ar from "./ar.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import zh from "./zh-CN.json" with { type: "json" };

/** The same for the main process, which writes a sentence down at once, in the language that the user has just then. */
export const ALL_SENTENCES: Readonly<Record<Locale, Readonly<Record<string, string>>>> = {
  ar,
  en,
  "zh-CN": zh,
};
