import { formsIn, joinUrl, tagsIn, withoutEntities } from "../../../../shared/web-systems/index.ts";

const UNSEEN = /<!--.*?-->|<(head|script|style|svg|template|select)\b.*?<\/\1>/gis;
const BLOCK_TAGS = /<\/?(?:p|div|br|li|tr|h\d|dt|dd|section|article|nav|main|form|table|pre)\b[^<>]*>/gi;
const noticesNamed = (words: string) =>
  new RegExp(`<(div|ul|p|span)\\b[^<>]*\\b(?:id|class)=["'][^"']*(?:${words})[^<>]*>.*?</\\1>`, "gis");
const COMPLAINTS = noticesNamed("error|invalid|danger");
/** Not a mere green badge. */
const SUCCESSES = noticesNamed(
  "(?:alert|flash|message|toast|notif)[^\"']*success|success[^\"']*(?:alert|flash|message)|flash notice",
);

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

function noticesIn(html: string, notices: RegExp): string[] {
  return [...html.replace(UNSEEN, "").matchAll(notices)]
    .map(([element]) => readableText(element))
    .filter(Boolean);
}

/**
 * Many systems answer a form that they refuse with the status 200, the form again and a complaint. Empty without one.
 * `before` is the page as it was: a badge "3 overdue" that stood there too says nothing about the form. A notice of
 * success outweighs any complaint.
 */
export function complaintAboutForm(html: string, actionUrl: string, before = ""): string {
  if (!formPostingTo(html, actionUrl, actionUrl)) return "";
  const fresh = (notices: RegExp) => {
    const earlier = noticesIn(before, notices);
    return noticesIn(html, notices).filter((notice) => !earlier.includes(notice));
  };
  return fresh(SUCCESSES).length > 0 ? "" : fresh(COMPLAINTS).join("\n");
}
