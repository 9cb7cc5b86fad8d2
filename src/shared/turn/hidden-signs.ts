/** Signs that show nothing or turn the text around them, and so could hide what a command does. */
const HIDDEN_SIGNS =
  /\r(?!\n)|[^\P{Cc}\t\n\r]|[\u061C\u200B\u200E\u200F\u202A-\u202E\u2060\u2066-\u2069\uFEFF]/gu;

export const showHiddenSigns = (text: string): string =>
  text.replace(HIDDEN_SIGNS, (sign) => `\\u{${(sign.codePointAt(0) ?? 0).toString(16).toUpperCase()}}`);
