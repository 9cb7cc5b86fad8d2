import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import TurndownService from "turndown";
import { gfm } from "turndown-plugin-gfm";
import { parseUrl } from "../../../shared/addresses/index.ts";
import { type SmallPlace, writtenSmall } from "../../../shared/small-signs/index.ts";
import { oneLine } from "../../../shared/values/index.ts";
import { blocksOf, textsAround } from "./around-article.ts";
import { fillMergedCells } from "./merged-cells.ts";
import type { Page, PageElement } from "./page-types.ts";
import { publicationData } from "./publication-data.ts";

/** The search for the article walks up from each element, so its time grows with the square of the depth. */
const MAX_SEARCHED_DEPTH = 300;

/** In line with what stands before it, a footnote's mark or a power would make another number. */
const SHIFTED = [
  [
    "sup, [style*='vertical-align:super' i], [style*='vertical-align: super' i], msup > :last-child, msubsup > :last-child",
    "sup",
  ],
  [
    "sub, [style*='vertical-align:sub' i], [style*='vertical-align: sub' i], msub > :last-child, msubsup > :nth-child(2)",
    "sub",
  ],
] as const;

/**
 * The page's article below what the page says of it, or the whole page when it has no article. Links are absolute, so that
 * they can be cited and followed.
 */
export function pageAsMarkdown(html: string, url: string): string {
  const page = parsePage(html, url);
  const published = publicationData(page);
  const { article, around } = articleOf(page);
  const body = createConverter().turndown(
    article?.content?.outerHTML || parsePage(html, url).documentElement.outerHTML,
  );
  // The extraction takes the heading out of the article, and a citation needs it.
  const title = article?.title && body && !body.startsWith("# ") ? article.title : "";
  const notes = [
    ["The page's data on its text:", published],
    ["Beside the text:", around.filter((text) => text !== title)],
  ] as const;
  const head = notes.flatMap(([name, lines]) => (lines.length > 0 ? [[name, ...lines].join("\n- ")] : []));
  return [title && `# ${title}`, ...head, head.length > 0 && "---", body].filter(Boolean).join("\n\n");
}

function articleOf(page: Page) {
  if (isNestedBeyond(MAX_SEARCHED_DEPTH, page.documentElement)) return { article: null, around: [] };
  const blocks = blocksOf(page.documentElement);
  const serializer = (node: unknown) => node as PageElement;
  const article = new Readability(page, { keepClasses: true, serializer }).parse();
  return { article, around: article?.content ? textsAround(article.content, blocks) : [] };
}

const createConverter = () =>
  new TurndownService({ headingStyle: "atx", codeBlockStyle: "fenced", bulletListMarker: "-" })
    .use(gfm)
    .addRule("tableCell", {
      filter: ["th", "td"],
      // A line break in a cell would end its row, and a bar would begin another cell.
      replacement: (content, cell) =>
        `${cell.previousSibling ? "" : "|"} ${oneLine(content).replaceAll("|", "\\|")} |`,
    })
    .remove(["script", "style", "head"]);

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
  // The brackets of a citation may stand outside of its link.
  for (const [selector, place] of SHIFTED)
    for (const element of document.querySelectorAll(selector))
      if (!element.textContent?.trim().startsWith("["))
        writeSmall(element, place, element.previousSibling?.textContent ?? "");
  for (const element of document.querySelectorAll("time[datetime]")) {
    const day = /^\d{4}-\d\d(?:-\d\d)?/.exec(element.getAttribute("datetime") ?? "")?.[0];
    // "7 years ago" is no date, and "4 May" only half of one.
    if (day && !element.textContent?.includes(day.slice(0, 4))) element.append(` (${day})`);
  }
  fillMergedCells(document);
  return document;
}

function writeSmall(element: PageElement, place: SmallPlace, before: string): void {
  for (const child of element.childNodes)
    if (child.nodeType === 3) child.textContent = writtenSmall(place, child.textContent ?? "", before);
    else writeSmall(child as PageElement, place, before);
}
