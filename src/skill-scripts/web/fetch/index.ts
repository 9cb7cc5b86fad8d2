/*
 * Reads an address and a prompt from piped JSON, requests the page and prints it as Markdown. The
 * address must pass the schema and then the scheme check before anything is requested. Errors
 * thrown on the way end as one log line and a failed mark on the terminal.
 */
import * as z from "zod";
import { looksLikeLoginPage } from "../../../shared/web-systems/index.ts";
import { type Command, createLog, errorText } from "../../base/index.ts";
import { readPipedJson } from "../piped-input.ts";
import { readLogLevel } from "./log-level.ts";
import { hasWords, pageAsMarkdown } from "./markdown.ts";
import { requestPage } from "./request-page.ts";

const MAX_CHARACTERS = 100_000;

const inputSchema = z.strictObject({
  url: z.url("Invalid URL format"),
  prompt: z.string("Prompt is required").min(1, "Prompt is required"),
});

/** Prints one page as Markdown. */
export const fetchPage: Command = async (terminal) => {
  const level = readLogLevel(terminal);
  const log = createLog(terminal, "webfetch", level);
  try {
    const { data, error } = inputSchema.safeParse(await readPipedJson(terminal));
    if (error) throw new Error(error.issues.map(({ message }) => message).join("; "));
    log("info", `Fetching: ${data.url}`);
    const page = await requestPage(webAddress(data.url), createLog(terminal, "fetch", level));
    // Another host ends the run without a failure: both addresses are printed, so that the new one
    // can be asked for on purpose.
    if ("leavesTo" in page)
      return terminal.print(
        `Redirect from ${page.url} to ${page.leavesTo} -- cross-host redirect not followed`,
      );
    if (!hasWords(page.html, page.url))
      throw new Error(
        `${page.url} has no text of its own: its scripts load it, or it leads on to another page. A browser tool can show it; else say that it could not be read.`,
      );
    if (looksLikeLoginPage(page.html))
      log("warn", `${page.url} asks for a login, so this may not be the page that was wanted.`);
    terminal.print(bounded(pageAsMarkdown(page.html, page.url)));
  } catch (error) {
    log("error", errorText(error));
    terminal.markFailed();
  }
};

/**
 * The schema also takes schemes such as ftp:, so they are turned away here, before a request.
 */
function webAddress(address: string): URL {
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol))
    throw new Error(`Unsupported URL scheme: ${url.protocol}. Only HTTP and HTTPS are allowed.`);
  return url;
}

/**
 * The limit counts characters of Markdown, not of HTML: 100,050 of them print as the first 100,000
 * and the notice.
 */
const bounded = (markdown: string) =>
  markdown.length > MAX_CHARACTERS
    ? `${markdown.slice(0, MAX_CHARACTERS)}\n\n[... content truncated ...]`
    : markdown;
