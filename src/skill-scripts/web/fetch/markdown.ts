import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import TurndownService from "turndown";
import { gfm } from "turndown-plugin-gfm";
import { parseUrl } from "../../../shared/addresses/index.ts";

/** The search for the article walks up from each element, so its time grows with the square of the depth. */
const MAX_SEARCHED_DEPTH = 300;

/** The page's article, or all of it when it has none. Links are absolute, so that they can be cited and followed. */
export function pageAsMarkdown(html: string, url: string): string {
  const page = parsePage(html, url);
  const article = isNestedBeyond(MAX_SEARCHED_DEPTH, page.documentElement)
    ? null
    : new Readability(page, { keepClasses: true }).parse();
  const converter = new TurndownService({
    headingStyle: "atx",
    codeBlockStyle: "fenced",
    bulletListMarker: "-",
  })
    .use(gfm)
    .remove(["script", "style", "head"]);
  const body = converter.turndown(article?.content || parsePage(html, url).documentElement.outerHTML);
  // The extraction takes the heading out of the article, and a citation needs it.
  return article?.title && body && !body.startsWith("# ") ? `# ${article.title}\n\n${body}` : body;
}

/** Whether a reader without scripts finds anything. What stands in `noscript` mostly asks for them. */
export function hasWords(html: string, url: string): boolean {
  const page = parsePage(html, url);
  for (const element of page.querySelectorAll("head, title, script, style, template, noscript"))
    element.remove();
  return page.querySelector("img") !== null || /\S/.test(page.documentElement.textContent ?? "");
}

interface Nested {
  readonly children: Iterable<Nested>;
}

function isNestedBeyond(depth: number, root: Nested): boolean {
  let level: Nested[] = [root];
  for (let reached = 0; reached < depth && level.length; reached += 1)
    level = level.flatMap(({ children }) => [...children]);
  return level.length > 0;
}

function parsePage(html: string, url: string) {
  // The parser, unlike a browser's, does not add the elements that a page leaves out.
  const { document } = parseHTML(
    /<body[\s>]/i.test(html) && /<html[\s>]/i.test(html) ? html : `<html><body>${html}</body></html>`,
  );
  const absolute = (address: string, base: string) => parseUrl(address, base)?.href ?? address;
  const base = absolute(document.querySelector("base")?.getAttribute("href") ?? "", url);
  for (const [selector, name] of [
    ["a[href]", "href"],
    ["img[src]", "src"],
  ] as const)
    for (const element of document.querySelectorAll(selector)) {
      const address = element.getAttribute(name) ?? "";
      // One embedded picture could fill all the room that the page's words have.
      element.setAttribute(name, address.startsWith("data:") ? "" : absolute(address, base));
    }
  return document;
}
