/*
 * Chinese claims and receipts have their amount in words, by a formula such as TEXT(D7,"[DBNum2][$-804]G/通用格式元"). LibreOffice
 * reads parts of these formats in another way, without an error: it shows "/通用格式元" for 叁佰柒拾肆元.
 */
import type { OfficePackage } from "../office-package.ts";

const WITH_FORMATS = /^xl\/(?:styles|charts\/chart\d*|worksheets\/[^/]+)\.xml$/;
/** What both Chinese editions and the Japanese one call `General` in formulas. */
const GENERAL = /G\/(?:通用格式|標準)/gi;
/** Excel takes `General` for what is missing behind them. */
const NUMERALS_ALONE = /\[DBNum\d\](?:\[\$-[^\]]*\])?(?=;|"?$)/gi;
const LANGUAGE = /\[\$-[^\]]*\]/g;
/** In these editions a `!` keeps the next sign as it is, such as the point of `0!.0,"万"`. */
const KEPT_POINT = /(?<=[0#])!(?=\.[0#])/g;

function asOthersRead(code: string): string {
  const plain = code
    .replace(GENERAL, "General")
    .replace(NUMERALS_ALONE, "$&General")
    .replace(KEPT_POINT, "\\")
    .replace(/\[\$-zh-CN\]/gi, "[$$-804]");
  // With a language, LibreOffice takes the letters of `General` in formulas for parts of a date.
  return /General/i.test(plain) ? plain.replace(LANGUAGE, "") : plain;
}

const WITHIN = [1, 2, 3, 4].reduce((inner) => `(?:[^()]|\\(${inner}*\\))`, "[^()]");
/** No other program has this function. */
const NUMBERSTRING = new RegExp(`\\bNUMBERSTRING\\((${WITHIN}*),\\s*([12])\\s*\\)`, "gi");
const WITH_POINT = new RegExp(`\\bTEXT\\(${WITHIN}*,\\s*"[^"点]*\\[DBNum\\d\\]General[^"点]*"\\s*\\)`, "gi");

const formulaForOthers = (formula: string): string =>
  formula
    .replaceAll("&quot;", '"')
    // An empty text is an error there, by which formulas know that there are no cents.
    .replace(NUMBERSTRING, 'TEXT(0+($1),"[DBNum$2]0")')
    .replace(/"(?:[^"]|"")*"/g, asOthersRead)
    // Excel keeps the point of 374.5 among Chinese numerals, and formulas look for it.
    .replace(WITH_POINT, 'SUBSTITUTE(SUBSTITUTE($&,"点","."),"．",".")');

/** Prepares a copy for a LibreOffice that runs in the workbook's own language. Answers whether there was anything to change. */
export async function setChineseNumerals(workbook: OfficePackage): Promise<boolean> {
  let isChanged = false;
  for (const part of workbook.names(WITH_FORMATS)) {
    const text = await workbook.text(part);
    if (!/DBNum|NUMBERSTRING|\bG\/|!\./i.test(text)) continue;
    const now = text
      .replace(/(?<=\bformatCode(?:="|>))[^"<]*/g, asOthersRead)
      .replace(/<f\b[^>]*>[^<]+/g, formulaForOthers);
    if (now === text) continue;
    workbook.write(part, now);
    isChanged = true;
  }
  return isChanged;
}
