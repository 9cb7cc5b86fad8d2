import type { ToolRecord } from "../../../shared/records/index.ts";
import { isResearch, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { toolResultText } from "../ledger/tool-outcome.ts";
import { comparable } from "../text-forms.ts";
import { valuesIn } from "./number-values.ts";
import { extractHttpUrls, findLinks, type WrittenLink, withoutLinks } from "./source-urls.ts";

const MAX_CORPUS_CHARS = 2_000_000;
const MAX_NUMBER_CHARS = 40;
/** Our scripts log the query and the service that they ask, and the shell mixes that into their output. */
const SCRIPT_LOG_LINE = /^\[[^\]\n]{1,40}\] \[(?:debug|info|warn|error)\b.*$/gm;
const SCRIPTS = [/\p{Script=Han}/u, /\p{Script=Arabic}/u, /\p{Script=Latin}/u];
const FILLER = "[\\s\\p{P}\\p{S}]*";

/** Our fetch script opens every address in this form, and an answer may cite either. */
const overTls = (url: string) => url.replace(/^http:/, "https:");

/** The texts that an answer may draw on. Each form of them is worked out once, when a check first asks for it. */
export class EvidenceCorpus {
  /** What the turn's successful tool calls brought. An error repeats the address that a model made up. */
  readonly observed: string;
  /** The addresses that the turn opened: a page seldom names its own. */
  readonly #opened: string;
  /** The user's message and attachments. */
  readonly #supplied: string;
  #urls: ReadonlySet<string> | undefined;
  #comparable: string | undefined;
  #values: readonly number[] | undefined;
  readonly #written = new Map<string, boolean>();
  readonly #scripts = new Map<RegExp, boolean>();

  constructor(tools: readonly ToolRecord[], supplied: string) {
    const calls = tools
      .map((tool) => ({ event: normalizeToolEvidence(tool), result: tool.result }))
      .filter(({ event }) => event.success && event.kind !== "file_write");
    // Research first, so that the bound cuts off a long build log and not a page.
    const ordered = calls.toSorted((a, b) => Number(isResearch(b.event)) - Number(isResearch(a.event)));
    this.observed = ordered
      .map(({ result }) => toolResultText(result).replace(SCRIPT_LOG_LINE, ""))
      .join("\n")
      .slice(0, MAX_CORPUS_CHARS);
    this.#opened = calls
      .filter(({ event }) => isResearch(event) && event.kind !== "web_search")
      .map(({ event }) => event.query)
      .join("\n");
    this.#supplied = supplied.slice(0, MAX_CORPUS_CHARS);
  }

  /** The pages that were opened, then the links that tools returned. */
  sources(): string[] {
    return findLinks(`${this.#opened}\n${this.observed}`).map(({ longUrl }) => longUrl);
  }

  holdsLink({ url, longUrl }: WrittenLink): boolean {
    // Most links are copied as they stand, which spares parsing all the others.
    if (this.#standsAsWritten(url)) return true;
    this.#urls ??= new Set(
      [this.#opened, this.observed, this.#supplied]
        .flatMap(findLinks)
        .flatMap((link) => [overTls(link.url), overTls(link.longUrl)]),
    );
    return this.#urls.has(overTls(url)) || this.#urls.has(overTls(longUrl));
  }

  #standsAsWritten(url: string): boolean {
    const known = this.#written.get(url);
    if (known !== undefined) return known;
    const start = this.observed.indexOf(url);
    const stands =
      start >= 0 && findLinks(this.observed.slice(start, start + 2 * url.length))[0]?.url === url;
    this.#written.set(url, stands);
    return stands;
  }

  wasOpened({ url }: WrittenLink): boolean {
    return extractHttpUrls(this.#opened).includes(url);
  }

  holdsName(label: string): boolean {
    if (this.observed.includes(label)) return true;
    this.#comparable ??= comparable(`${this.observed}\n${this.#opened}\n${this.#supplied}`);
    return this.#comparable.includes(comparable(label));
  }

  /** A Chinese answer from English pages translates its names, so their absence says nothing. */
  lacksScriptOf(label: string): boolean {
    const script = SCRIPTS.find((candidate) => candidate.test(label));
    if (!script || !this.observed) return false;
    if (!this.#scripts.has(script)) this.#scripts.set(script, script.test(withoutLinks(this.observed)));
    return !this.#scripts.get(script);
  }

  /** `digits` is written without separators and unit. It must stand as a number of its own: 13.25 does not hold 3.2. */
  holdsNumber(digits: string): boolean {
    if (digits.length > MAX_NUMBER_CHARS) return this.observed.includes(digits);
    const spelling = digits.replace(/\B(?=(?:\d{3})+(?!\d))/g, ",?").replaceAll(".", "\\.");
    const goesOn = digits.includes(".") ? "\\d" : "\\.?\\d";
    const number = new RegExp(`(?<!\\d\\.?)${spelling}(?!${goesOn})`);
    return number.test(this.observed) || number.test(this.#supplied);
  }

  values(): readonly number[] {
    this.#values ??= valuesIn(`${this.observed}\n${this.#supplied}`);
    return this.#values;
  }

  /** The first passages around a name, however the evidence spaces or punctuates it. */
  evidenceWindows(label: string, radius: number, limit: number): string[] {
    // The comparable form holds no sign that a pattern would read.
    const name = new RegExp([...comparable(label)].join(FILLER), "giu");
    const windows: string[] = [];
    for (const { 0: found, index } of this.observed.matchAll(name)) {
      windows.push(this.observed.slice(Math.max(0, index - radius), index + found.length + radius));
      if (windows.length === limit) break;
    }
    return windows;
  }
}
