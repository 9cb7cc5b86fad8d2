/*
 * Walks a web system from address to address until the queue is empty, the page limit is reached
 * or the login has lapsed. Crawl.run takes an address and visits it, then records the outcome or
 * stops at a sign-in wall. A page that was read feeds its links back into the queue, and clicks on
 * it may bring further pages. The findings are shared with the caller and also steer the crawl:
 * their pages count against the limit, and while there are none, the page at hand is treated as
 * the entry page.
 */
import { joinUrl } from "../../../../shared/web-systems/index.ts";
import type { FailedPageRecord, ScanDocument, ScanPageRecord } from "../../model/index.ts";
import { hashRouteOf } from "../common/addresses.ts";
import { isFurtherRecord } from "../common/record-kinds.ts";
import { mayOpen } from "../common/scope.ts";
import { withoutSecrets } from "../common/secrets.ts";
import { Exploration } from "./exploration.ts";
import type { LinkAdviser } from "./link-adviser.ts";
import type { ReadPage } from "./page-record.ts";
import { type LoginRequest, visitPage } from "./page-visit.ts";
import type { ScanConfig } from "./scan-config.ts";
import type { Findings } from "./scan-document.ts";
import type { EmitProgress } from "./scan-progress.ts";
import type { ScanTab } from "./scan-tab.ts";
import { SIGN_IN_WORDING } from "./sign-in-wall.ts";
import { RECORDS_OF_ONE_KIND, UrlQueue } from "./url-queue.ts";

const RECAPTURE_ADVICE =
  "Re-capture the login with capture_session and rerun learning; do not trust this scan's page coverage.";

/** After so many failed pages in a row the entry page is asked whether the system is still there. */
const FAILURES_BEFORE_CHECK = 3;

export interface CrawlNeeds {
  readonly config: ScanConfig;
  readonly tab: Pick<ScanTab, "open" | "click" | "url">;
  readonly adviser: LinkAdviser;
  /** Filled as the crawl goes. */
  readonly findings: Findings;
  readonly emit: EmitProgress;
  saveCheckpoint(status: ScanDocument["status"]): Promise<void>;
}

/** The routes of the scripts as addresses: behind "#" when the entry page keeps its own there. */
function seedUrlsFor({ record, followUpUrls }: ReadPage, { baseUrl, seedRoutes }: ScanConfig): string[] {
  const document = record.url.replace(/#.*/s, "");
  // The first address of this same document with a hash shows how the system routes. With an empty
  // mark the routes are joined to the base URL instead.
  const routed = [record.url, ...followUpUrls].find((url) => url.startsWith(`${document}#`));
  const mark = hashRouteOf(routed ?? "").replace(/\/.*/s, "");
  return seedRoutes.map((route) => (mark ? document + mark + route : joinUrl(baseUrl, route)));
}

export class Crawl {
  readonly #needs: CrawlNeeds;
  readonly #queue: UrlQueue;
  /**
   * One for the whole crawl, since it remembers what was clicked on earlier pages.
   */
  readonly #exploration: Exploration;
  /**
   * Back to zero after a visit that did not fail, even one that met a wall, and after the entry
   * page has answered.
   */
  #failuresInRow = 0;

  constructor(needs: CrawlNeeds) {
    this.#needs = needs;
    this.#queue = new UrlQueue(needs.config);
    this.#exploration = new Exploration(needs.tab, needs.emit);
  }

  async run(): Promise<"complete" | "auth_blocked"> {
    const { config, findings, emit } = this.#needs;
    while (this.#pagesLeft() > 0) {
      const url = this.#queue.take();
      if (!url) break;
      // Skipped before it is announced or opened, so it costs neither a request nor a page of the
      // limit.
      if (isFurtherRecord(url, findings.pages, RECORDS_OF_ONE_KIND)) continue;
      const counts = {
        seen: this.#queue.visitedCount,
        queued: this.#queue.length,
        maxPages: config.maxPages,
      };
      emit("page_start", { url: withoutSecrets(url), pageIndex: findings.pages.length + 1, ...counts });
      const wall = await this.#visit(url, config.sessionFile !== "");
      if (wall) return this.#stopAtWall(wall);
    }
    return "complete";
  }

  /** Records the page, unless it is a sign-in wall: that is answered. */
  async #visit(url: string, watchesForWall: boolean): Promise<LoginRequest | null> {
    const visit = await visitPage(this.#needs.tab, url, watchesForWall);
    this.#failuresInRow = visit.kind === "failed" ? this.#failuresInRow + 1 : 0;
    // Equality is enough, since the check either throws or sets the count back to zero. It comes
    // before the failure is recorded, so after a throw the third failed page is missing from the
    // findings.
    if (this.#failuresInRow === FAILURES_BEFORE_CHECK) await this.#assertAnswering();
    // A request to log in ends the crawl only if the entry page does not vouch for the session.
    // Otherwise a page with mere sign-in wording is opened again without the watch, as the tab may
    // now stand on the entry page, and a password page is recorded as a failure that does not add
    // to the row.
    if (visit.kind === "read") await this.#takeIn(visit.page, url);
    else if (visit.kind === "failed") await this.#recordFailure(visit.record);
    else if (!(await this.#isStillSignedIn())) return visit;
    else if (visit.why === SIGN_IN_WORDING) return this.#visit(url, false);
    else await this.#recordFailure(visit.record, "PASSWORD_PAGE");
    return null;
  }

  /** Else each page that is left would wait out its limit, and the few that were read would replace a whole skill. */
  async #assertAnswering(): Promise<void> {
    const entry = await visitPage(this.#needs.tab, this.#needs.config.baseUrl, false);
    if (entry.kind === "failed")
      throw new Error(`SYSTEM_NOT_ANSWERING: ${entry.record.detail ?? entry.record.error}`);
    this.#failuresInRow = 0;
  }

  #pagesLeft(): number {
    // Failed pages are in the findings too, and use up the limit like those that were read.
    return this.#needs.config.maxPages - this.#needs.findings.pages.length;
  }

  /** Most systems link a page that changes the password. The login has lapsed only when the entry page asks for it. */
  async #isStillSignedIn(): Promise<boolean> {
    const { config, tab, findings } = this.#needs;
    // While no page is recorded, nothing shows that the login ever worked, so the answer is no
    // without another request. Later, an entry page that merely fails to open still counts as
    // signed in.
    return findings.pages.length > 0 && (await visitPage(tab, config.baseUrl, true)).kind !== "asksForLogin";
  }

  async #takeIn(page: ReadPage, requestedUrl: string): Promise<void> {
    const { config, tab, findings } = this.#needs;
    // After a redirect the tab stands on another address than the requested one. If that was
    // visited before, the page is dropped together with its links, and takes nothing from the
    // limit.
    const isRepeat = tab.url !== requestedUrl && !this.#queue.markVisited(tab.url);
    if (isRepeat) return;
    this.#queueFollowUps(page);
    // After the entry page's own links, since scripts name many paths that are no pages.
    if (findings.pages.length === 0) await this.#seedQueue(page);
    // Has to follow the seeding, which knows the entry page by the empty findings, and to precede
    // the exploration, whose allowance counts this page as used: with a limit of 10 and 4
    // recorded, 6 remain.
    await this.#record(page.record);
    if (!config.interactiveReadonly || this.#pagesLeft() === 0) return;
    for (const found of await this.#exploration.explore(page, this.#pagesLeft())) {
      this.#queueFollowUps(found);
      await this.#record(found.record);
    }
  }

  #queueFollowUps({ followUpUrls }: ReadPage): void {
    for (const url of followUpUrls) this.#queue.add(url);
  }

  async #seedQueue(entry: ReadPage): Promise<void> {
    const { config, findings, emit, adviser } = this.#needs;
    const named = seedUrlsFor(entry, config).filter((url) => this.#queue.accepts(url));
    // With a limit of 50 pages, at most the first 100 addresses are put to the adviser.
    const doubts = named
      .slice(0, 2 * config.maxPages)
      .map((url) => ({ url: withoutSecrets(url), texts: [] }));
    await adviser.consider(doubts);
    // Only a missing verdict falls through to the scope rule; a false one is final. The address is
    // stripped of secrets just as it was for the adviser, so that both calls name the same link.
    const seeds = named.filter(
      (url) =>
        adviser.verdictOn({ url: withoutSecrets(url), texts: [] }) ??
        mayOpen(config.baseUrl, { url, isLink: true }),
    );
    findings.seedUrlCount = seeds.length;
    for (const url of seeds) this.#queue.add(url);
    emit("queue_seeded", {
      seedUrls: seeds.length,
      routeHints: config.routeHintCount,
      frontendSource: config.sourceMapFile !== "",
    });
  }

  async #recordFailure(record: FailedPageRecord, code: string = record.error): Promise<void> {
    const { url, detail } = record;
    // Added before the record, so that the findings hold the warning when the checkpoint is saved.
    this.#needs.findings.warnings.push({ url, code, ...(detail && { detail }) });
    await this.#record(record);
  }

  async #record(record: ScanPageRecord | FailedPageRecord): Promise<void> {
    const { config, findings, emit, saveCheckpoint } = this.#needs;
    findings.pages.push(record);
    await saveCheckpoint("running");
    const { url, source, error = "", buttons = [], forms = [], networkContracts = [] } = record;
    emit("page_done", {
      url,
      pages: findings.pages.length,
      queued: this.#queue.length,
      maxPages: config.maxPages,
      buttons: buttons.length,
      forms: forms.length,
      networkContracts: networkContracts.length,
      ...(source ? { source } : { warning: error }),
    });
  }

  async #stopAtWall({ record, why }: LoginRequest): Promise<"auth_blocked"> {
    const { findings, emit, saveCheckpoint } = this.#needs;
    const wall = { code: record.error, url: record.url };
    findings.warnings.push({ ...wall, detail: `${why} ${RECAPTURE_ADVICE}` });
    // Added directly, since #record would save the status "running" and report the page as done.
    findings.pages.push(record);
    await saveCheckpoint("auth_blocked");
    emit("auth_wall_detected", wall);
    return "auth_blocked";
  }
}
