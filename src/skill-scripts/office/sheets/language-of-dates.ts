/*
 * Of a date, a workbook mostly says only "the usual one" or "with its weekday", and each program takes the computer's
 * language. On an English computer LibreOffice prints a Chinese 1月2日 星期六 as 10月23日 Shabbat, by the Hebrew calendar.
 */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";

const STYLES = "xl/styles.xml";
/** Its beginning tells the language of a part. */
const MOST_SIGNS = 500_000;
/** Chinese letters or weekdays, and the built-in dates that only East Asian editions have. */
const EASTERN_FORMAT =
  /formatCode="[^"]*(?:aaa|\p{Script=Han})|numFmtId="(?:2[7-9]|3[0-6]|5[0-8])"|<f\b[^>]*>[^<]*(?:aaa|\p{Script=Han})/iu;

const countOf = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

/** Undefined where the computer's own is as good as any. */
async function languageOf(workbook: OfficePackage): Promise<"zh-CN" | "ja-JP" | undefined> {
  const parts = workbook.names(/^xl\/(?:styles|sharedStrings|worksheets\/[^/]+)\.xml$/);
  const xml = await Promise.all(
    parts.map(async (part) =>
      // Some libraries write each Chinese letter as its number.
      (await workbook.text(part)).slice(0, MOST_SIGNS).replace(/&#\w+;/g, decodeXml),
    ),
  );
  const texts = xml.flatMap((part) => part.match(/(?<=<t\b[^>]*>)[^<]+/g) ?? []).join("\n");
  const chinese = countOf(texts, /\p{Script=Han}/gu);
  if (countOf(texts, /[\p{Script=Hiragana}\p{Script=Katakana}]/gu) > chinese / 4) return "ja-JP";
  const isChinese = chinese > countOf(texts, /\p{Script=Latin}{2,}/gu);
  return isChinese || xml.some((part) => EASTERN_FORMAT.test(part)) ? "zh-CN" : undefined;
}

/** As a Chinese Excel reads it: `e` is the year in full, and only `aaa` gives Chinese names. */
function asInChinese(code: string): string {
  const bare = code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, "");
  const isJapaneseOrTaiwanese = /\[\$-\w*4(?:04|11)\]/.test(code);
  const full = isJapaneseOrTaiwanese ? code : code.replace(/^((?:\[[^\]]*\])*)e+(?![a-z+])/i, "$1yyyy");
  const hasEnglishNames = /mmm|ddd|am\/pm/i.test(bare) && !/aaa|\p{Script=Han}/iu.test(code);
  return hasEnglishNames && !code.includes("[$-") ? `[$-409]${full}` : full;
}

/** With any other calls as its first argument. */
const FORMAT_IN_FORMULA =
  /(\bTEXT\((?:[^()"<]|"[^"<]*"|\((?:[^()<]|\([^()<]*\))*\))*,\s*")([^"<]*)(?="\s*\))/gi;

/** Prepares a copy for LibreOffice, and answers the language in which that is to run. */
export async function setLanguageOfDates(workbook: OfficePackage) {
  const language = await languageOf(workbook);
  const ofComputer = Intl.DateTimeFormat().resolvedOptions().locale;
  if (!(language ?? ofComputer).startsWith("zh")) return { language, isChanged: false };
  let isChanged = false;
  const change = async (part: string, changed: (text: string) => string) => {
    const text = await workbook.text(part);
    const now = changed(text);
    if (now === text) return;
    workbook.write(part, now);
    isChanged = true;
  };
  if (workbook.has(STYLES))
    await change(STYLES, (text) =>
      text.replace(/(?<=formatCode=")[^"]*/g, (code) =>
        asInChinese(code.replaceAll("&quot;", '"')).replaceAll('"', "&quot;"),
      ),
    );
  for (const sheet of workbook.names(/^xl\/worksheets\/[^/]+\.xml$/))
    await change(sheet, (text) =>
      text.replace(/(?<=<f\b[^>]*>)[^<]*TEXT\([^<]*/gi, (formula) =>
        formula
          .replaceAll("&quot;", '"')
          .replace(FORMAT_IN_FORMULA, (_, call: string, code: string) => call + asInChinese(code)),
      ),
    );
  return { language, isChanged };
}
