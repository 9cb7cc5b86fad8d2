import type { Locale } from "../../shared/locales/index.ts";
import { errorCode, storageFailureOf } from "../base/index.ts";

/** SQLite calls a full disk an "I/O error" when it opens a database. */
const NO_ROOM: Record<Locale, string> = {
  en: "The disk is full or cannot be written to. Free some space, then start the application again.",
  "zh-CN": "磁盘已满或无法写入。请释放一些空间，然后重新启动应用。",
  ar: "القرص ممتلئ أو تتعذّر الكتابة عليه. حرّر بعض المساحة ثم شغّل التطبيق من جديد.",
};
const NO_RIGHT: Record<Locale, string> = {
  en: "The application may not write its own files. Make sure that they belong to you and that the disk is not write-protected, then start the application again.",
  "zh-CN": "应用没有权限写入自己的文件。请确认这些文件归你所有，且磁盘没有写保护，然后重新启动应用。",
  ar: "لا يُسمح للتطبيق بالكتابة في ملفاته. تأكّد من أنها ملكك وأن القرص غير محمي من الكتابة، ثم شغّل التطبيق من جديد.",
};
const RIGHT_IS_MISSING = /^(EACCES|EPERM|EROFS|SQLITE_(READONLY|CANTOPEN|PERM))/;

/**
 * What the user can do about files that cannot be written. Null when the failure is another one. Once the application
 * runs, a missing right may as well concern a file that is not its own.
 */
export function adviceAbout(failure: unknown, moment: "start" | "run", locale: Locale): string | null {
  const chain: unknown[] = [];
  for (let error = failure; error instanceof Error && !chain.includes(error); error = error.cause)
    chain.push(error);
  if (moment === "start" && chain.some((error) => RIGHT_IS_MISSING.test(errorCode(error))))
    return NO_RIGHT[locale];
  const isStorage = chain.map(storageFailureOf).some((code) => code && code !== "STORAGE_DAMAGED");
  return isStorage ? NO_ROOM[locale] : null;
}
