import { getLocale } from "../preferences/index.ts";

/** The title of a conversation that nobody has named, in the language of the interface. */
export function defaultSessionTitle(): string {
  const locale = getLocale();
  if (locale === "zh-CN") return "新对话";
  return locale === "ar" ? "محادثة جديدة" : "New conversation";
}
