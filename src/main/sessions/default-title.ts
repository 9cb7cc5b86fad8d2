import { getLocale } from "../preferences/index.ts";

const DEFAULT_TITLES: Readonly<Record<ReturnType<typeof getLocale>, string>> = {
  en: "New conversation",
  "zh-CN": "新对话",
  ar: "محادثة جديدة",
};

/** The title of a conversation that nobody has named, in the language of the interface. */
export const defaultSessionTitle = (): string => DEFAULT_TITLES[getLocale()];

/** Whether nobody has named it, in whatever language it was made. */
export const isDefaultTitle = (title: string): boolean => Object.values(DEFAULT_TITLES).includes(title);
