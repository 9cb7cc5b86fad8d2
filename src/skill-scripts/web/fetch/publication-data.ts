import { fieldsOf, oneLine } from "../../../shared/values/index.ts";
import type { Page } from "./page-types.ts";

/** What libraries, news and search services read. Not the works that a paper cites, nor its authors' addresses. */
const NAMED_DATA =
  /^(?:author|date|og:site_name|article:(?:author|published_time|modified_time)|dc(?:terms)?\.(?:creator|date|issued|modified|publisher|identifier|source)|citation_(?!reference|abstract|keywords|author_|.*url).+)$/i;
const LINKED_DATA = ["author", "publisher", "datePublished", "dateModified"];
const MAX_LENGTH = 200;

/** Who published the page's text, when and where, as its own data say it: one line for each field. */
export function publicationData(page: Page): string[] {
  const fields = new Map<string, Set<string>>();
  const add = (name: string, value: unknown) => {
    const text = typeof value === "string" ? oneLine(value).slice(0, MAX_LENGTH) : "";
    if (text) fields.set(name, (fields.get(name) ?? new Set()).add(text));
  };
  for (const element of page.querySelectorAll("meta[content]")) {
    const name = element.getAttribute("name") ?? element.getAttribute("property") ?? "";
    if (NAMED_DATA.test(name)) add(name, element.getAttribute("content"));
  }
  for (const script of page.querySelectorAll('script[type="application/ld+json"]'))
    for (const thing of thingsIn(script.textContent ?? ""))
      for (const name of LINKED_DATA)
        for (const value of [fieldsOf(thing)[name]].flat()) add(name, fieldsOf(value).name ?? value);
  return [...fields].map(([name, values]) => `${name}: ${[...values].join("; ")}`);
}

function thingsIn(json: string): unknown[] {
  try {
    return [JSON.parse(json)].flat().flatMap((thing) => [thing, fieldsOf(thing)["@graph"]].flat());
  } catch {
    return [];
  }
}
