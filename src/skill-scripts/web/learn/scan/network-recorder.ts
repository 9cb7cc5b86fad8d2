import type { Page, Request } from "playwright-core";
import { isUrlAllowed, shownCallOf } from "../../../../shared/web-systems/index.ts";
import type { NetworkContract } from "../../model/index.ts";
import { readableText } from "../../run/api/html.ts";
import { withoutSecrets } from "../common/secrets.ts";
import { type HarEntry, isPagePart, secretParametersOf } from "../traffic/har.ts";
import type { PageAnswer } from "./data-source.ts";
import { networkContract } from "./network-contract.ts";
import type { ScanConfig } from "./scan-config.ts";

const MAX_CONTRACTS_PER_PAGE = 80;

/** A request that is open for longer is taken for a long poll, which a page never finishes. */
const LONGEST_AWAITED_MS = 4000;

/** A page that sends one request more often is polling, and would never come to rest. */
const MOST_AWAITED_REPEATS = 3;

/** A document that says less before its scripts have run is the frame of a single page, and no answer to anything. */
const SHORTEST_PAGE_TEXT = 40;

async function isEmptyFrame(request: Request): Promise<boolean> {
  if (request.resourceType() !== "document") return false;
  const html = (await (await request.response())?.text().catch(() => "")) ?? "";
  const text = readableText(html.replace(/<(noscript|title)\b.*?<\/\1>/gis, ""));
  return /<(?:script|frameset)\b/i.test(html) && text.length < SHORTEST_PAGE_TEXT;
}

const isDataRequest = (request: Request) => ["xhr", "fetch"].includes(request.resourceType());

/** The browser's own list of headers has no cookies, so none reaches the recording. */
async function entryOf(request: Request): Promise<HarEntry | null> {
  if (await isEmptyFrame(request)) return null;
  const response = await request.response();
  const mimeType = response?.headers()["content-type"] ?? "";
  const isReadLater =
    request.resourceType() === "script" ||
    /json/i.test(mimeType) ||
    (isDataRequest(request) && /^(?:text\/|$)/.test(mimeType));
  const text = isReadLater && response?.ok() ? await response.text().catch(() => "") : "";
  const requestBody = { text: request.postData() ?? "", mimeType: request.headers()["content-type"] ?? "" };
  return {
    url: request.url(),
    method: request.method(),
    headers: Object.entries(request.headers()).map(([name, value]) => ({ name, value })),
    requestBody,
    status: response?.status() ?? null,
    responseBody: { text, mimeType },
    isBase64: false,
    resourceType: request.resourceType(),
    secretParameters: secretParametersOf(request.url(), requestBody),
  };
}

/** Watches the documents, scripts and data requests of one page. */
export class NetworkRecorder {
  readonly #config: ScanConfig;
  readonly #record: (entry: HarEntry) => void;
  readonly #contracts = new Map<string, NetworkContract>();
  /** What the page's scripts were answered, by request. */
  readonly #answers = new Map<string, PageAnswer>();
  readonly #recordedScripts = new Set<string>();
  /** Requests that are under way or being read, each with the time at which it began. */
  readonly #open = new Map<Request, number>();
  /** How often this page has sent each request. */
  readonly #sent = new Map<string, number>();
  /** Counts the calls of `clear`, so that a late answer is not put down to the next page. */
  #round = 0;
  /** Of requests that a click has caused. */
  readonly #atFirst = new WeakMap<Request, Record<string, string>>();
  /** When a request last began or ended. */
  lastActivityAt = 0;

  constructor(config: ScanConfig, record: (entry: HarEntry) => void) {
    this.#config = config;
    this.#record = record;
  }

  /** `atFirst` tells of a request what `HarEntry` keeps of it. */
  attach(page: Page, atFirst: (request: Request) => Record<string, string> | undefined): void {
    page.on("request", (request) => {
      const before = atFirst(request);
      if (before) this.#atFirst.set(request, before);
      if (!isDataRequest(request) && !["document", "script"].includes(request.resourceType())) return;
      if (this.#isPolling(request)) return;
      this.lastActivityAt = Date.now();
      this.#open.set(request, this.lastActivityAt);
    });
    page.on("requestfinished", (request) => this.#takeIn(request));
    // The browser also calls a request failed whose answer the page has not read.
    page.on("requestfailed", (request) => this.#takeIn(request));
  }

  isBusy(): boolean {
    return [...this.#open.values()].some((began) => Date.now() - began < LONGEST_AWAITED_MS);
  }

  clear(): void {
    this.#round++;
    this.#contracts.clear();
    this.#answers.clear();
    this.#sent.clear();
  }

  get answers(): PageAnswer[] {
    return [...this.#answers.values()];
  }

  snapshot(): NetworkContract[] {
    return [...this.#contracts.values()].slice(0, MAX_CONTRACTS_PER_PAGE);
  }

  /** Numbers are left out of the comparison, since a poll often carries the time. */
  #isPolling(request: Request): boolean {
    const key = `${request.url()} ${request.postData()}`.replace(/\d+/g, "");
    const count = (this.#sent.get(key) ?? 0) + 1;
    this.#sent.set(key, count);
    return isDataRequest(request) && count > MOST_AWAITED_REPEATS;
  }

  async #takeIn(request: Request): Promise<void> {
    if (!this.#open.has(request)) return;
    const round = this.#round;
    const entry = this.#isWanted(request) && (await entryOf(request).catch(() => null));
    this.#open.delete(request);
    this.lastActivityAt = Date.now();
    if (!entry || entry.status === null) return;
    this.#record({ ...entry, atFirst: this.#atFirst.get(request) });
    if (!isDataRequest(request) || round !== this.#round || isPagePart(entry)) return;
    const contract = networkContract(entry, this.#config.learningMode);
    this.#contracts.set(contract.id, contract);
    const { method, requestBody } = entry;
    const call = shownCallOf({ method, url: withoutSecrets(entry.url), body: requestBody.text });
    const { endpoint, risk } = contract;
    const text = entry.responseBody.text;
    this.#answers.set(call.call, { endpoint, request, text, ...(risk !== "read" && { call }) });
  }

  /** Each script once, however many pages load it. */
  #isWanted(request: Request): boolean {
    const url = request.url();
    if (!isUrlAllowed(url, this.#config.allowedDomains) || this.#recordedScripts.has(url)) return false;
    if (request.resourceType() === "script") this.#recordedScripts.add(url);
    return true;
  }
}
