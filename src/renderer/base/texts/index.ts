import en from "./en.json";
import { registerTexts } from "./locale.ts";

registerTexts({ en, "zh-CN": () => import("./zh-CN.json"), ar: () => import("./ar.json") });

export { detailOf, refusalSentence, sentenceFor } from "./codes.ts";
export { isolated, isolatedPath, withNamesIsolated } from "./direction.ts";
export { fileErrorMessage } from "./errors.ts";
export {
  type AreaTexts,
  applyDomI18n,
  getDateLocale,
  getLocale,
  hasText,
  initI18n,
  isRtl,
  LOCALE_STORAGE_KEY,
  loadLateTexts,
  onLocaleChange,
  registerTexts,
  setLocale,
  type TextTable,
  t,
  tellNames,
  tellSideBySide,
} from "./locale.ts";
export {
  type Named,
  tModel,
  tModelDesc,
  tPermission,
  tPermissionDesc,
  tSearchProvider,
  tSearchProviderDesc,
  tSkillCategory,
} from "./names.ts";
