import type { EvidenceEvent, ToolRecord } from "../../../shared/records/index.ts";
import { isResearch, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { toolResultText } from "../ledger/tool-outcome.ts";
import { comparable } from "../text-forms.ts";
import { type Page, Passages } from "./passages.ts";
import { extractHttpUrls, findLinks, type WrittenLink } from "./source-urls.ts";

const MAX_CORPUS_CHARS = 2_000_000;
/** Our scripts log the query and the service that they ask, and the shell mixes that into their output. */
const SCRIPT_LOG_LINE = /^\[[^\]\n]{1,40}\] \[(?:debug|info|warn|error)\b.*$/gm;

/** Our fetch script opens every address in this form, and an answer may cite either. */
const overTls = (url: string) => url.replace(/^http:/, "https:");

/** What our search script lists. The same command may have opened a page, too. */
const RESULT_TAG = /<\/?(?:search_results|title|url|snippet)>/g;
const SEARCH_RESULT = /<result>([\s\S]*?)<\/result>/g;

type CorpusPage = Page & { readonly isFromWeb: boolean };

const worthOf = ({ isFromWeb, isSnippet }: CorpusPage) => (isFromWeb ? Number(isSnippet) : 2);

function pagesOf(event: EvidenceEvent, text: string): CorpusPage[] {
  const isFromWeb = isResearch(event);
  const address = extractHttpUrls(event.query ?? "")[0] ?? event.path ?? "";
  const results = isFromWeb ? [...text.matchAll(SEARCH_RESULT)] : [];
  const rest = isFromWeb ? text.replace(SEARCH_RESULT, "").replace(RESULT_TAG, "") : text;
  return [
    { address, text: rest, isSnippet: event.kind === "web_search", isFromWeb },
    ...results.map(([, result = ""]) => ({
      address: extractHttpUrls(result)[0] ?? "",
      text: result
        .replace(RESULT_TAG, " ")
        .replace(/\s*\n\s*/g, "\n")
        .trim(),
      isSnippet: true,
      isFromWeb,
    })),
  ];
}

/** The texts that an answer may draw on. Each form of them is worked out once, when a check first asks for it. */
export class EvidenceCorpus {
  /** What the turn's successful tool calls brought. An error repeats the address that a model made up. */
  readonly observed: string;
  /** The addresses that the turn opened: a page seldom names its own. */
  readonly #opened: string;
  /** The user's message and attachments. */
  readonly supplied: string;
  /** Opened pages first, then what searches showed, and then everything else. */
  readonly #pages: readonly Page[];
  #urls: ReadonlySet<string> | undefined;
  #hosts: ReadonlySet<string> | undefined;
  #comparable: string | undefined;
  #passages: Promise<Passages> | undefined;

  constructor(tools: readonly ToolRecord[], userText: string, attachmentText = "") {
    const calls = tools
      .map((tool) => ({ event: normalizeToolEvidence(tool), result: tool.result }))
      .filter(({ event }) => event.success && event.kind !== "file_write");
    const pages = calls.flatMap(({ event, result }) =>
      pagesOf(event, toolResultText(result).replace(SCRIPT_LOG_LINE, "")),
    );
    // So that a bound cuts off a long build log and not a page.
    pages.sort((a, b) => worthOf(a) - worthOf(b));
    this.observed = pages
      .map(({ text }) => text)
      .join("\n")
      .slice(0, MAX_CORPUS_CHARS);
    this.#opened = calls
      .filter(({ event }) => isResearch(event) && event.kind !== "web_search")
      .map(({ event }) => event.query)
      .join("\n");
    this.supplied = `${userText}\n${attachmentText}`.slice(0, MAX_CORPUS_CHARS);
    this.#pages = [...pages, { address: "", text: attachmentText, isSnippet: false }];
  }

  passages(): Promise<Passages> {
    this.#passages ??= Passages.of(this.#pages);
    return this.#passages;
  }

  /** Also the home page of a site that the sources name. */
  holdsLink({ url, longUrl }: WrittenLink): boolean {
    this.#urls ??= new Set(
      [this.#opened, this.observed, this.supplied]
        .flatMap(findLinks)
        .flatMap((link) => [overTls(link.url), overTls(link.longUrl)]),
    );
    if (this.#urls.has(overTls(url)) || this.#urls.has(overTls(longUrl))) return true;
    const { host, pathname, search } = new URL(url);
    if (pathname !== "/" || search) return false;
    this.#hosts ??= new Set([...this.#urls].map((known) => new URL(known).host));
    return this.#hosts.has(host);
  }

  /** Whether the answer gives a page as its source that was opened, in this turn or before. */
  isSourceOf(answer: string): boolean {
    const opened = new Set(findLinks(this.#opened).map(({ url }) => overTls(url)));
    return findLinks(answer).some(({ url }) => opened.has(overTls(url)));
  }

  holdsText(text: string): boolean {
    if (this.observed.includes(text)) return true;
    this.#comparable ??= comparable(`${this.observed}\n${this.#opened}\n${this.supplied}`);
    return this.#comparable.includes(comparable(text));
  }
}
