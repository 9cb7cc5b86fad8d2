/** Nobody reads what stands in these. A head often has no end of its own. */
const UNREAD = /<(?:title|style|script)\b|<!--/iy;
const TAG = /<\/?[a-z][\w:-]*/iy;
const KEPT_ATTRIBUTE = /\s(?:href|alt|colspan|rowspan|start)\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+)/gi;

/**
 * What an HTML mail says, with its links and tables, but without how it looks. That is most of a newsletter, and the user
 * pays for each character that the model reads. What has no end hides all that follows, as in a browser.
 */
export function withoutLook(html: string): string {
  const pieces: string[] = [];
  let at = 0;
  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    return pattern.exec(html)?.[0];
  };
  while (at < html.length) {
    const next = html.indexOf("<", at);
    if (next !== at) {
      pieces.push(html.slice(at, next < 0 ? html.length : next));
      at = next < 0 ? html.length : next;
      continue;
    }
    const unread = take(UNREAD);
    if (unread) {
      const close = unread === "<!--" ? /-->/g : new RegExp(`</${unread.slice(1)}[^>]*>`, "gi");
      at = take(close) === undefined ? html.length : close.lastIndex;
      continue;
    }
    const tag = take(TAG);
    const end = tag ? endOfTag(html, at + tag.length) : at + 1;
    const attributes = tag ? html.slice(at + tag.length, end).match(KEPT_ATTRIBUTE) : null;
    pieces.push(tag ? `${tag}${(attributes ?? []).join("")}>` : "<");
    at = end;
  }
  return pieces.join("").replace(/\s+/g, " ").trim();
}

/** An attribute may hold a ">". A quotation mark opens one only after "=". */
function endOfTag(html: string, from: number): number {
  let quote = "";
  let before = "";
  for (let at = from; at < html.length; at += 1) {
    const character = html.charAt(at);
    if (quote) quote = character === quote ? "" : quote;
    else if (before === "=" && (character === '"' || character === "'")) quote = character;
    else if (character === ">") return at + 1;
    if (character.trim()) before = character;
  }
  return html.length;
}
