/* Which web addresses a conversation may open without a question. */

import path from "node:path";
import type { Message, Part, ToolPart } from "@opencode-ai/sdk";
import { isFileUrl, parseUrl } from "../../shared/addresses/index.ts";
import {
  decodePercents,
  escapeRegExp,
  fieldsOf,
  type LooseRecord,
  textOf,
} from "../../shared/values/index.ts";

type Conversation = readonly { readonly info: Message; readonly parts: readonly Part[] }[];

const ADDRESS = /https?:\/\/[^\s"'`<>()[\]{}\\|^]+/gi;
/** What an address goes on with. Chinese and Arabic words may touch it without belonging to it. */
const GOES_ON = String.raw`[\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}\p{N}_@-]`;
/** People also write it without its scheme. */
const START = String.raw`(?:https?:\/\/|(?<!${GOES_ON}|[./]))(?:www\.)?`;
const END = `(?!${GOES_ON}|[.:]${GOES_ON}|[=%])`;
/** Their results come from outside, before anything could have been written into them. */
const WEB_TOOLS = /^(?:webfetch|websearch|playwright_|mail_)/;

/**
 * Tells whether a text holds an address. A text is not taken apart for that, since no rule knows where an address ends
 * that is followed by Chinese. One that goes on behind a whole word is held too: who opens less than what stands there
 * tells nobody anything.
 */
function finderOf(address: string): (text: string) => boolean {
  const whole = address.replace(/[.,;:!?]+$/, "");
  const url = parseUrl(whole);
  if (!url) return () => false;
  const { host, pathname, search } = url;
  const asWritten = /^https?:\/\/([^/?#]*)/i.exec(whole)?.[1]?.toLowerCase() ?? host;
  // A name and password before the host are sent too.
  const hosts = (asWritten.includes("@") ? [asWritten] : [host, asWritten]).map((name) =>
    escapeRegExp(name.replace(/^www\./, "")),
  );
  const pages = [pathname, readable(pathname)].map((path) => path.replace(/\/$/, ""));
  const searches = [search, readable(search)];
  const anyOf = (choices: readonly string[]) => `(${choices.map(escapeRegExp).join("|")})`;
  const pattern = new RegExp(
    `${START}(?:${hosts.join("|")})${anyOf(pages)}/?${anyOf(searches)}${END}`,
    "giu",
  );
  // Only hosts may be written in any case: that of other letters could carry a secret.
  return (text) =>
    Array.from(text.matchAll(pattern)).some(
      ([, page = "", query = ""]) => pages.includes(page) && searches.includes(query),
    );
}

/** With its Chinese letters, say, where it has them in the one form in which they are sent. */
function readable(part: string): string {
  const decoded = part.replace(/(?:%[89A-F][\dA-F])+/g, decodePercents);
  return decoded.replace(/[^\0-\x7f]+/g, encodeURIComponent) === part ? decoded : part;
}

export const addressesIn = (text: string): string[] => text.match(ADDRESS) ?? [];

interface Sources {
  /** A sub-agent's task is the assistant's own words. */
  readonly isChild: boolean;
  /** Where the browser keeps the pages that are too long for an answer; the assistant can't write there. */
  readonly pagesFolder: string;
  /** Relative paths start here. */
  readonly workspace: string;
}

/** The browser server's own words. What a page says cannot stand there. */
const SHOWN_PAGE = /^### Page\n- Page URL: (\S+)$/m;

/** The address of the page that a browser tool's result is about; empty where it doesn't say. */
export const shownPage = (tool: string, output: string): string =>
  (tool.startsWith("playwright_") && SHOWN_PAGE.exec(output)?.[1]) || "";

function textsNaming({ info, parts }: Conversation[number], sources: Sources): string[] {
  return parts.flatMap((part) => {
    if (info.role === "user") return !sources.isChild && part.type === "text" ? [part.text] : [];
    if (part.type !== "tool" || part.state.status !== "completed" || !isFromWeb(part, sources)) return [];
    // Some tools repeat what they were asked.
    const own = addressesIn(JSON.stringify(part.state.input));
    return [own.reduce((text, address) => text.replaceAll(address, " "), part.state.output)];
  });
}

/** Stands with the result of a command that prints nothing but what the web has answered. No command can write it. */
const ONLY_WEB = "tovixPrintsOnlyWeb";

/** The engine keeps it in the conversation's history, which outlives it. */
export function markWebResult(result: LooseRecord): void {
  result.metadata = { ...fieldsOf(result.metadata), [ONLY_WEB]: true };
}

function isFromWeb({ tool, state }: ToolPart, { pagesFolder, workspace }: Sources): boolean {
  const { url, filePath } = state.input;
  if (tool === "read")
    return pagesFolder !== "" && path.resolve(workspace, textOf(filePath)).startsWith(pagesFolder + path.sep);
  // The assistant may have written a page of this machine itself.
  const isLocal = url !== undefined && !/^https?:\/\/(?!localhost|127\.|\[::1\])/i.test(textOf(url));
  const isWebCommand = "metadata" in state && fieldsOf(state.metadata)[ONLY_WEB] === true;
  return isWebCommand || (WEB_TOOLS.test(tool) && !isLocal);
}

/** Without what a page has shown that is a file: the assistant may have written it. */
function withoutOwnPages(conversation: Conversation): Conversation {
  let page = "";
  const isOwn = (part: Part) => {
    if (part.type !== "tool" || !part.tool.startsWith("playwright_")) return false;
    if (part.state.status === "completed") page = shownPage(part.tool, part.state.output) || page;
    return isFileUrl(page);
  };
  return conversation.map(({ info, parts }) => ({ info, parts: parts.filter((part) => !isOwn(part)) }));
}

/** Those of the addresses that stand in no message of the user and no result from the web. */
export function unnamedAddresses(
  addresses: readonly string[],
  conversation: Conversation,
  sources: Sources,
): string[] {
  if (addresses.length === 0) return [];
  const texts = withoutOwnPages(conversation).flatMap((message) => textsNaming(message, sources));
  return addresses.filter((address) => !texts.some(finderOf(address)));
}
