import { setTimeout as pause } from "node:timers/promises";
import type { Page, Request, Response } from "playwright-core";
import { decoderOf } from "../../../../shared/charsets/index.ts";
import { clamp } from "../../../../shared/values/index.ts";
import { isUrlAllowed, type ShownCall } from "../../../../shared/web-systems/index.ts";
import { errorText } from "../../../base/index.ts";
import { isRendered, SCAN_ID_ATTRIBUTE, takeSnapshot } from "../../in-page/page-snapshot.ts";
import { charsetOf } from "../../run/api/exchange.ts";
import { normalizeUrl, urlPattern } from "../common/addresses.ts";
import { dataSourceOf } from "./data-source.ts";
import { isFilter, tryFilters } from "./filter-trial.ts";
import { FirstShown } from "./first-shown.ts";
import type { SeenField } from "./form-records.ts";
import { doubtOfCall, type LinkAdviser } from "./link-adviser.ts";
import type { NetworkRecorder } from "./network-recorder.ts";
import { doubtsOf, extractPage, type ReadPage } from "./page-record.ts";
import type { ScanConfig } from "./scan-config.ts";

const POLL_MS = 50;
/** A rendered page is read when no request has begun or ended for this long. */
const SETTLE_MS = 300;
/** A page with little on it may still be drawing, and is given longer. */
const SPARSE_SETTLE_MS = 1500;

/** The page sent the browser to a host outside the allow-list, as a lapsed single sign-on does. */
export class LeftSystem extends Error {}

/** The system answered the address with an error page. */
export class ErrorStatus extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`The page answered with the status ${status}.`);
    this.status = status;
  }
}

/** The browser keeps no answer that was too large. */
async function htmlOf(response: Response): Promise<string> {
  const body = await response.body().catch(() => Buffer.alloc(0));
  // It has mostly decoded the page already, whatever charset that declares.
  const text = body.toString("utf8");
  if (!text.includes("\uFFFD")) return text;
  return decoderOf(charsetOf(body, response.headers()["content-type"] ?? ""))(body);
}

/** The one browser tab in which a crawl works. */
export class ScanTab {
  readonly #page: Page;
  readonly #recorder: NetworkRecorder;
  readonly #config: ScanConfig;
  readonly #adviser: LinkAdviser;
  readonly #firstShown = new FirstShown();
  #foreignHost = "";
  /** That of the document which the tab shows. */
  #navigation: Request | undefined;
  /** Since the last page was opened, so what the page sends may be what a control orders. */
  wasClicked = false;
  /** While it tries what the page would send, nothing may leave the browser. */
  isTrying = false;
  /** The list that the page shows, when scripts fill it. */
  #list: {
    /** Two pages may show one list by different filters. */
    readonly key: string;
    readonly opening: Request;
    readonly fields: readonly SeenField[];
  } | null = null;

  constructor(page: Page, recorder: NetworkRecorder, config: ScanConfig, adviser: LinkAdviser) {
    this.#page = page;
    this.#recorder = recorder;
    this.#config = config;
    this.#adviser = adviser;
    recorder.attach(page, (request) => (this.wasClicked ? this.#firstShown.numbersOf(request) : undefined));
    page.on("popup", (popup) => void popup.close().catch(() => undefined));
    page.on("request", (request) => {
      const isOwnNavigation = request.isNavigationRequest() && request.frame() === page.mainFrame();
      if (isOwnNavigation && !isUrlAllowed(request.url(), config.allowedDomains))
        this.#foreignHost = new URL(request.url()).host;
      if (isOwnNavigation) this.#navigation = request;
    });
  }

  get url(): string {
    return normalizeUrl(this.#page.url(), this.#config.baseUrl);
  }

  async open(url: string): Promise<ReadPage> {
    // Another route alone would not load the page anew, and what a click has opened there would stay.
    if (url.includes("#")) await this.#goto("about:blank");
    this.#begin();
    this.wasClicked = false;
    const response = await this.#goto(url).finally(() => this.#assertInside());
    if (response && response.status() >= 400) throw new ErrorStatus(response.status());
    const page = await this.#readWhenReady();
    return this.#adviser.hasAllowedMore() || (await this.#learnsFilters()) ? this.open(url) : page;
  }

  /** Whether it has tried the filters of a list that scripts fill: the page has to be opened anew afterwards. */
  async #learnsFilters(): Promise<boolean> {
    if (!this.#list) return false;
    const { key, opening, fields } = this.#list;
    const { filters } = this.#adviser;
    if (filters[key] || !fields.some(isFilter)) return false;
    this.isTrying = true;
    try {
      // What a page does then says nothing about the page itself.
      filters[key] = await tryFilters(this.#page, fields, opening).catch(() => ({}));
      await this.#adviser.save();
    } finally {
      await this.#goto("about:blank").catch(() => undefined);
      this.isTrying = false;
    }
    return true;
  }

  async click(scanId: string): Promise<ReadPage> {
    this.#begin();
    this.wasClicked = true;
    const control = this.#page.locator(`[${SCAN_ID_ATTRIBUTE}="${scanId}"]`).first();
    // An event, not the mouse: that would hit whatever an open menu or dialog has laid over the control.
    await control.dispatchEvent("click", {}, { timeout: Math.min(this.#config.timeoutMs, 5000) });
    return this.#readWhenReady();
  }

  /** The browser shows its error page some time after an address has failed, which the library holds against the next. */
  async #goto(url: string, triesLeft = 2): Promise<Response | null> {
    const { timeoutMs, baseUrl } = this.#config;
    // Some systems take an address that no page of theirs has led to for a forged request.
    const referer = baseUrl.replace(/#.*/s, "");
    try {
      return await this.#page.goto(url, { waitUntil: "domcontentloaded", timeout: timeoutMs, referer });
    } catch (error) {
      if (triesLeft === 0 || !errorText(error).includes("interrupted by another navigation")) throw error;
      await this.#page
        .waitForURL(url, { waitUntil: "commit", timeout: SPARSE_SETTLE_MS })
        .catch(() => undefined);
      return this.#goto(url, triesLeft - 1);
    }
  }

  #begin(): void {
    this.#recorder.clear();
    this.#adviser.hasAllowedMore();
    this.#foreignHost = "";
  }

  #assertInside(): void {
    if (this.#foreignHost)
      throw new LeftSystem(`The page leads to ${this.#foreignHost}, which is not an allowed domain.`);
  }

  async #readWhenReady(): Promise<ReadPage> {
    await this.#waitForRender();
    this.#assertInside();
    const response = await this.#navigation?.response().catch(() => null);
    const html = response ? await htmlOf(response) : "";
    const shown = await this.#page.evaluate(takeSnapshot, SCAN_ID_ATTRIBUTE);
    if (!this.wasClicked) this.#firstShown.note(this.url, shown);
    const accessibilityTree = await this.#page
      .locator("body")
      .ariaSnapshot({ timeout: 5000 })
      .catch(() => "");
    const networkContracts = this.#recorder.snapshot();
    const { answers } = this.#recorder;
    const source = dataSourceOf(shown.shownData, html, answers);
    const filledBy = source === null ? "" : source?.endpoint;
    const key = `${urlPattern(this.url)} ${filledBy}`;
    const facts = this.#adviser.filters[key] ?? {};
    this.#list = source && !this.wasClicked ? { key, opening: source.request, fields: shown.inputs } : null;
    const inputs = shown.inputs.map((field) => ({ ...field, ...facts[field.place] }));
    const snapshot = { ...shown, inputs };
    const seen = { url: this.url, snapshot, accessibilityTree, networkContracts, html, filledBy };
    const unnamed = answers.flatMap(({ call }) => call ?? []);
    await this.#adviser.consider([...unnamed.map(doubtOfCall), ...doubtsOf(seen, this.#config)]);
    // What fills a page as it opens only reads. Of a request that a click has sent only the model can tell.
    const fills = (call: ShownCall) => call === source?.call && !this.wasClicked;
    const shownCalls = unnamed.filter(
      (call) => fills(call) || this.#adviser.verdictOn(doubtOfCall(call)) === true,
    );
    return extractPage({ ...seen, shownCalls }, this.#config, this.#adviser.verdictOn);
  }

  /** The menus of a single-page application stand long before its data, so the requests are waited for too. */
  async #waitForRender(): Promise<void> {
    const began = Date.now();
    const deadline = began + clamp(this.#config.timeoutMs, 1000, 12_000) + SETTLE_MS;
    while (Date.now() < deadline) {
      await pause(POLL_MS);
      const quietMs = this.#recorder.isBusy()
        ? 0
        : Date.now() - Math.max(began, this.#recorder.lastActivityAt);
      if (quietMs >= SPARSE_SETTLE_MS) return;
      if (quietMs >= SETTLE_MS && (await this.#page.evaluate(isRendered).catch(() => false))) return;
    }
  }
}
