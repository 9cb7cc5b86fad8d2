import { withoutLinks } from "./source-urls.ts";
import { withWesternNumbers } from "./terms.ts";

/** Thousands, percentages, durations, decimals, versions, prices, and whatever has four digits. Small counts are left alone. */
const SIGNIFICANT_NUMBER =
  /(?<![\d.])(?:\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?(?:%| *(?:ms\b|毫秒))|\d+(?:\.\d+){1,2}|\d{4,}|(?<=[$€£¥￥])\d{2,3})/g;

export const significantNumbers = (text: string): string[] =>
  withWesternNumbers(withoutLinks(text)).match(SIGNIFICANT_NUMBER) ?? [];
