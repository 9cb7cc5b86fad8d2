/* In the templates of many reports each chapter begins a page. A short text, such as a memo, would get as many as it has headings. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { beginPage } from "../templates/new-pages.ts";
import { headingsOf, styleOf } from "./captions.ts";
import { MAIN } from "./clause-numbers.ts";
import { paragraphsWith } from "./running-heads.ts";

const EACH_ON_ITS_PAGE =
  'In this template each chapter begins a page, and so do these. If the text is to run on, as in a memo, write "newPages: none" in the head and make it again.';

/**
 * To be called before the new text comes, and its answer after that. Says so where several chapters begin a page by their
 * style, unless the text `runsOn`, and they don't.
 */
export async function watchChapterPages(
  form: OfficePackage,
): Promise<(runsOn: boolean) => Promise<{ readonly newPages?: string }>> {
  const text = await form.part(MAIN);
  const old = new Set(elementsIn(text, "p"));
  return async (runsOn) => {
    const [headings, isBroken] = [await headingsOf(form), await paragraphsWith(form, "pageBreakBefore")];
    const chapters = elementsIn(text, "p").filter(
      (one) =>
        !old.has(one) &&
        headings.has(styleOf(one)) &&
        !elementsIn(one, "pageBreakBefore").length &&
        isBroken(one),
    );
    if (!runsOn) return chapters.length > 1 ? { newPages: EACH_ON_ITS_PAGE } : {};
    for (const one of chapters) {
      beginPage(one);
      elementsIn(one, "pageBreakBefore")[0]?.setAttribute("w:val", "0");
    }
    return {};
  };
}
