import { isSharedLanguage, languageOfText } from "../language-of-text.ts";
import type { OfficePackage } from "../office-package.ts";

const MAIN_TEXT = "word/document.xml";
const PARTS = /^word\/(?:document|styles|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
const EASTERN_LANGUAGE = /(?<=<w:lang\b[^>]*\bw:eastAsia=")[^"]*/g;

/**
 * Programs that write documents often mark Chinese as English. LibreOffice then prints words behind a sign such as "☑" over
 * each other, unless the system's own language is Chinese. Answers whether a mark was changed.
 */
export async function correctLanguages(file: OfficePackage): Promise<boolean> {
  const isWrong = (language: string) => !isSharedLanguage(language);
  const parts: [name: string, xml: string][] = [];
  for (const name of file.names(PARTS)) {
    const xml = await file.text(name);
    if (xml.match(EASTERN_LANGUAGE)?.some(isWrong)) parts.push([name, xml]);
  }
  if (parts.length === 0) return false;
  const language = languageOfText((await file.text(MAIN_TEXT)).replace(/<[^>]*>/g, ""));
  if (!language) return false;
  for (const [name, xml] of parts)
    file.write(
      name,
      xml.replace(EASTERN_LANGUAGE, (said) => (isWrong(said) ? language : said)),
    );
  return true;
}
