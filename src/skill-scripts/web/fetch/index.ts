import * as z from "zod";
import { type Command, createLog, errorText } from "../../base/index.ts";
import { readPipedJson } from "../piped-input.ts";
import { readLogLevel } from "./log-level.ts";
import { pageAsMarkdown } from "./markdown.ts";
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
    terminal.print(
      "html" in page
        ? bounded(pageAsMarkdown(page.html, page.url))
        : `Redirect from ${page.url} to ${page.leavesTo} -- cross-host redirect not followed`,
    );
  } catch (error) {
    log("error", errorText(error));
    terminal.markFailed();
  }
};

function webAddress(address: string): URL {
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol))
    throw new Error(`Unsupported URL scheme: ${url.protocol}. Only HTTP and HTTPS are allowed.`);
  return url;
}

const bounded = (markdown: string) =>
  markdown.length > MAX_CHARACTERS
    ? `${markdown.slice(0, MAX_CHARACTERS)}\n\n[... content truncated ...]`
    : markdown;
