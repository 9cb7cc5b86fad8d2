import { convert } from "html-to-text";

/** Never fails: the converter gives up on markup that is nested too deeply. */
export function stripHtml(html: string): string {
  try {
    const selectors = [
      { selector: "a", options: { ignoreHref: true } },
      { selector: "img", format: "skip" },
    ];
    return convert(html, { wordwrap: false, selectors }).trim();
  } catch {
    return html.replace(/<[^<>]*>/g, "").trim();
  }
}
