import en from "./en.json";

/** The sentences for the codes of the main process, as the page takes them: one language at a time. */
export const SENTENCES = {
  en,
  "zh-CN": () => import("./zh-CN.json"),
  ar: () => import("./ar.json"),
};
