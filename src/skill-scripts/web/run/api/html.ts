import { formsIn, joinUrl, tagsIn, withoutEntities } from "../../../../shared/web-systems/index.ts";

const UNSEEN = /<!--.*?-->|<(head|script|style|svg|template|select)\b.*?<\/\1>/gis;
const BLOCK_TAGS = /<\/?(?:p|div|br|li|tr|h\d|dt|dd|section|article|nav|main|form|table|pre)\b[^<>]*>/gi;
const COMPLAINTS =
  /<(div|ul|p|span)\b[^<>]*\b(?:id|class)=["'][^"']*(?:error|invalid|danger)[^<>]*>.*?<\/\1>/gis;

/** The markup of the form that posts to `actionUrl`. */
function formPostingTo(html: string, pageUrl: string, actionUrl: string): string | undefined {
  const withoutQuery = (url: string) => url.replace(/[?#].*/s, "");
  return formsIn(html).find((form) =>
    tagsIn(form, "form").some(
      (tag) =>
        tag.get("method")?.toLowerCase() === "post" &&
        withoutQuery(joinUrl(pageUrl, tag.get("action") ?? "")) === withoutQuery(actionUrl),
    ),
  );
}

/** Those of the whole page only when it has no such form, since each form may have a token of its own. */
export function hiddenFieldsOf(html: string, pageUrl: string, actionUrl: string): Map<string, string> {
  const inputs = tagsIn(formPostingTo(html, pageUrl, actionUrl) ?? html, "input");
  const hidden = inputs.filter((tag) => tag.get("type")?.toLowerCase() === "hidden");
  return new Map(hidden.map((tag) => [tag.get("name") ?? "", tag.get("value") ?? ""]));
}

/** One line for each block and table row, with " | " between the cells. */
export function readableText(html: string): string {
  const text = html
    .replace(UNSEEN, "")
    .replace(/\s+/g, " ")
    .replace(/<\/t[dh]>/gi, " | ")
    .replace(BLOCK_TAGS, "\n")
    .replace(/<\/?[a-z!](?:"[^"]*"|'[^']*'|[^<>"'])*>/gi, "");
  const lines = withoutEntities(text).split("\n");
  return lines
    .map((line) => line.replace(/ +/g, " ").trim())
    .filter(Boolean)
    .join("\n");
}

/** Many systems answer a form that they refuse with the status 200, the form again and a complaint. Empty without one. */
export function complaintAboutForm(html: string, actionUrl: string): string {
  if (!formPostingTo(html, actionUrl, actionUrl)) return "";
  const complaints = [...html.replace(UNSEEN, "").matchAll(COMPLAINTS)].map(([element]) =>
    readableText(element),
  );
  return complaints.filter(Boolean).join("\n");
}
