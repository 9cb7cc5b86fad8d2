import { joinUrl } from "../../../../shared/web-systems/index.ts";

const ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function withoutEntities(text: string): string {
  return text.replace(/&(?:#(x[\da-f]{1,5}|\d{1,6})|(\w+));/gi, (written, number?: string, name = "") =>
    number ? String.fromCodePoint(Number(`0${number}`)) : (ENTITIES[name] ?? written),
  );
}

/** The attributes of each such start tag. A parser of HTML would double the size of a program that must start fast. */
function tagsIn(html: string, tagName: string): Map<string, string>[] {
  const tags = html.match(new RegExp(`<${tagName}\\b(?:"[^"]*"|'[^']*'|[^<>"'])*>`, "gi")) ?? [];
  return tags.map((tag) => {
    const attributes = [...tag.matchAll(/\s([\w-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/g)];
    return new Map(
      attributes.map(([, name = "", ...values]) => [name.toLowerCase(), withoutEntities(values.join(""))]),
    );
  });
}

/** Of the form that posts to `actionUrl`, since each form of a page may have a token of its own; else of the page. */
export function hiddenFieldsOf(html: string, pageUrl: string, actionUrl: string): Map<string, string> {
  const withoutQuery = (url: string) => url.replace(/[?#].*/s, "");
  const forms = html.split(/(?=<form\b)/i).map((form) => form.split(/<\/form/i)[0] ?? "");
  const own = forms.find((form) =>
    tagsIn(form, "form").some(
      (tag) =>
        tag.get("method")?.toLowerCase() === "post" &&
        withoutQuery(joinUrl(pageUrl, tag.get("action") ?? "")) === withoutQuery(actionUrl),
    ),
  );
  const hidden = tagsIn(own ?? html, "input").filter((tag) => tag.get("type")?.toLowerCase() === "hidden");
  return new Map(hidden.map((tag) => [tag.get("name") ?? "", tag.get("value") ?? ""]));
}
