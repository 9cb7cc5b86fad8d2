/* Which web addresses a conversation may open without a question. */

import path from "node:path";
import type { Message, Part, ToolPart } from "@opencode-ai/sdk";
import { textOf } from "../../shared/values/index.ts";

type Conversation = readonly { readonly info: Message; readonly parts: readonly Part[] }[];

const ADDRESS = /https?:\/\/[^\s"'`<>()[\]{}\\|^]+/gi;
/** As people write them. */
const BARE_ADDRESS = /(?<![\w@./-])(?:[\w-]+\.)+[a-z]{2,}(?:\/[^\s"'`<>()[\]{}\\|^]*)?/gi;
/** Their results come from outside, before anything could have been written into them. */
const WEB_TOOLS = /^(?:webfetch|websearch|playwright_|mail_)/;

/** One spelling for addresses that lead to the same page. */
function pageOf(address: string): string {
  const whole = address.includes("://") ? address : `https://${address}`;
  if (!URL.canParse(whole)) return "";
  const { host, pathname, search } = new URL(whole.replace(/[.,;:!?]+$/, ""));
  return `${host.replace(/^www\./, "")}${pathname.replace(/\/$/, "")}${search}`;
}

export const addressesIn = (text: string): string[] => text.match(ADDRESS) ?? [];

interface Sources {
  /** A sub-agent's task is the assistant's own words. */
  readonly isChild: boolean;
  /** The calls of commands that print nothing but what the web has answered. */
  readonly webCalls: ReadonlySet<string>;
  /** Where the browser keeps the pages that are too long for an answer; the assistant can't write there. */
  readonly pagesFolder: string;
  /** Relative paths start here. */
  readonly workspace: string;
}

function textsNaming({ info, parts }: Conversation[number], sources: Sources): string[] {
  return parts.flatMap((part) => {
    if (info.role === "user") return !sources.isChild && part.type === "text" ? [part.text] : [];
    if (part.type !== "tool" || part.state.status !== "completed" || !isFromWeb(part, sources)) return [];
    // Some tools repeat what they were asked.
    const own = addressesIn(JSON.stringify(part.state.input));
    return [own.reduce((text, address) => text.replaceAll(address, " "), part.state.output)];
  });
}

function isFromWeb(
  { tool, callID, state }: ToolPart,
  { webCalls, pagesFolder, workspace }: Sources,
): boolean {
  const { url, filePath } = state.input;
  if (tool === "read")
    return pagesFolder !== "" && path.resolve(workspace, textOf(filePath)).startsWith(pagesFolder + path.sep);
  // The assistant may have written a page of this machine itself.
  const isLocal = url !== undefined && !/^https?:\/\/(?!localhost|127\.|\[::1\])/i.test(textOf(url));
  return webCalls.has(callID) || (WEB_TOOLS.test(tool) && !isLocal);
}

/** Those of the addresses that stand in no message of the user and no result from the web. */
export function unnamedAddresses(
  addresses: readonly string[],
  conversation: Conversation,
  sources: Sources,
): string[] {
  if (addresses.length === 0) return [];
  const named = new Set(
    conversation
      .flatMap((message) => textsNaming(message, sources))
      .flatMap((text) => [...addressesIn(text), ...(text.match(BARE_ADDRESS) ?? [])])
      .map(pageOf),
  );
  return addresses.filter((address) => !named.has(pageOf(address)));
}
