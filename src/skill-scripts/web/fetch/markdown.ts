import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import TurndownService from "turndown";
import { gfm } from "turndown-plugin-gfm";

/** The page's article, or all of it when it has none. Links are absolute, so that they can be cited and followed. */
export function pageAsMarkdown(html: string, url: string): string {
  const article = new Readability(parsePage(html, url), { keepClasses: true }).parse();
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

function parsePage(html: string, url: string) {
  // The parser, unlike a browser's, does not add the elements that a page leaves out.
  const { document } = parseHTML(
    /<body[\s>]/i.test(html) && /<html[\s>]/i.test(html) ? html : `<html><body>${html}</body></html>`,
  );
  const absolute = (address: string, base: string) =>
    URL.canParse(address, base) ? new URL(address, base).href : address;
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
