import type { UpdateState } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { appVersion } from "../config/index.ts";
import {
  currentPlatformKey,
  deriveAutoFeedUrl,
  downloadsInBackground,
  isTrustedUpdateUrl,
} from "./addresses.ts";
import type { FeedRelease, Updater } from "./package-updater.ts";
import type { UpdateCheckResult } from "./sources.ts";
import { compareVersions } from "./versions.ts";

const IDLE_POLL_MS = 5_000;
/** Lets the answer and the last push reach the page. */
const QUIT_DELAY_MS = 150;

const log = getLogger("update-manager");

export interface UpdateSurroundings {
  checkForUpdates(): Promise<UpdateCheckResult>;
  serviceBaseUrl(): string;
  /** Null in a run from a clone. */
  readonly updater: Updater | null;
  isAnyTurnRunning(): boolean;
  openExternal(url: string): Promise<void>;
  /** Ends the application in order, and starts the active version. */
  restart(): void;
  onState(state: UpdateState): void;
}

/** Keeps the one state that the page mirrors, from finding a release to installing it. Failures go into that state. */
export class UpdateManager {
  readonly #around: UpdateSurroundings;
  #state: UpdateState;
  #stagedVersion: string | null = null;
  #autoDownloadStartedFor = "";
  #download: Promise<void> | null = null;
  /** Set from the request to install until the restart. */
  #installTimer: NodeJS.Timeout | undefined;

  constructor(around: UpdateSurroundings) {
    this.#around = around;
    this.#state = createBaseState(around.updater === null);
  }

  getUpdateState(): UpdateState {
    return this.#state;
  }

  /** A download or an installation under way keeps its phase: else the application would restart unannounced. */
  async checkForUpdatesState(): Promise<UpdateState> {
    if (this.#isUnderWay()) return this.#state;
    this.#setState({ ok: true, phase: "checking", error: null, progress: null });
    const found = await this.#around.checkForUpdates();
    if (this.#isUnderWay()) return this.#state;
    if (!found.ok) return this.#fail(found.error, found.detail, { hasUpdate: false, canAutoInstall: false });

    const feedUrl = this.#trustedFeed(found.feedUrl);
    const isStaged = this.#isStaged(found.latestVersion);
    const canAutoInstall = found.hasUpdate && feedUrl !== "" && this.#around.updater !== null;
    this.#setState({
      ...found,
      phase: found.hasUpdate ? (isStaged ? "downloaded" : "available") : "idle",
      feedUrl,
      canAutoInstall,
      canManualDownload: found.package !== null,
      error: null,
    });
    const isNew = !isStaged && this.#autoDownloadStartedFor !== found.latestVersion;
    if (canAutoInstall && isNew && downloadsInBackground()) {
      this.#autoDownloadStartedFor = found.latestVersion;
      void this.downloadUpdate();
    }
    return this.#state;
  }

  /** Joins a download that runs. Where the release cannot be installed in place, opens its download page. */
  async downloadUpdate(): Promise<UpdateState> {
    if (!this.#state.hasUpdate) await this.checkForUpdatesState();
    const { hasUpdate, canAutoInstall, latestVersion, package: manual } = this.#state;
    const { updater } = this.#around;
    if (!hasUpdate || this.#installTimer || this.#isStaged(latestVersion)) return this.#state;
    if (updater && canAutoInstall) {
      this.#download ??= this.#stageFromFeed(updater).finally(() => {
        this.#download = null;
      });
      await this.#download;
      return this.#state;
    }
    if (!manual) return this.#fail("NO_AUTO_UPDATE_FEED", "No automatic update feed is available.");
    const opened = await this.openUpdateDownload(manual.url);
    return opened.ok ? this.#state : this.#fail(opened.error);
  }

  installUpdate({ force = false } = {}): UpdateState {
    if (this.#stagedVersion === null || this.#download)
      return this.#fail("UPDATE_NOT_DOWNLOADED", "Update must be downloaded before installing.");
    clearTimeout(this.#installTimer);
    const mustWait = () => !force && this.#around.isAnyTurnRunning();
    const tryAgain = () => this.installUpdate();
    if (mustWait()) {
      this.#installTimer = setTimeout(tryAgain, IDLE_POLL_MS);
      if (this.#state.phase === "restart_pending") return this.#state;
      return this.#setState({ ok: true, phase: "restart_pending", waitingForIdle: true, error: null });
    }
    // A turn may begin during the delay.
    this.#installTimer = setTimeout(
      () => (mustWait() ? tryAgain() : this.#installAndRestart()),
      QUIT_DELAY_MS,
    );
    return this.#setState({ ok: true, phase: "installing", waitingForIdle: false, error: null });
  }

  async openUpdateDownload(address: string) {
    const url = address.trim();
    if (!/^https?:\/\//i.test(url)) return { ok: false, error: "INVALID_URL" } as const;
    if (!this.#isTrusted(url)) return { ok: false, error: "UNTRUSTED_DOWNLOAD_ORIGIN" } as const;
    try {
      await this.#around.openExternal(url);
      return { ok: true } as const;
    } catch (error) {
      log.warn("the download page did not open: %s", errorMessage(error));
      return { ok: false, error: "OPEN_FAILED" } as const;
    }
  }

  /** At the application's end. A staged version is the one that the next start runs. */
  close(): void {
    clearTimeout(this.#installTimer);
    this.#activateStaged();
  }

  async #stageFromFeed(updater: Updater): Promise<void> {
    const progress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 };
    this.#setState({ ok: true, phase: "downloading", progress, error: null });
    try {
      const release = await updater.readFeed(this.#state.feedUrl);
      // The feed of an earlier release has a good signature too.
      if (compareVersions(release.version, appVersion()) <= 0) throw new Error("FEED_NOT_NEWER");
      const kept = this.#isStaged(release.version) ? this.#stagedVersion : null;
      if (kept === null) await updater.stage(release, this.#progressOf(release));
      this.#stagedVersion = kept ?? release.version;
      this.#setState({ phase: "downloaded", latestVersion: this.#stagedVersion });
    } catch (reason) {
      const error = { code: "AUTO_FEED_FAILED", detail: errorMessage(reason) };
      log.warn("download failed: %s", error.detail);
      this.#setState({ phase: "available", canAutoInstall: false, progress: null, error });
    }
  }

  /** Pushes once for each whole percent: a package comes in thousands of pieces. */
  #progressOf({ size: total }: FeedRelease): (transferred: number) => void {
    const startedAt = Date.now();
    return (transferred) => {
      const percent = Math.floor((transferred / total) * 100);
      if (percent === this.#state.progress?.percent) return;
      const bytesPerSecond = Math.round((transferred * 1000) / Math.max(1, Date.now() - startedAt));
      this.#setState({ progress: { percent, transferred, total, bytesPerSecond } });
    };
  }

  #installAndRestart(): void {
    try {
      this.#activateStaged();
      this.#around.restart();
    } catch (error) {
      this.#installTimer = undefined;
      // Its files may be gone, so it has to be downloaded again.
      this.#stagedVersion = null;
      this.#fail("INSTALL_FAILED", errorMessage(error));
    }
  }

  #activateStaged(): void {
    if (this.#stagedVersion !== null) this.#around.updater?.activate(this.#stagedVersion);
  }

  #isUnderWay(): boolean {
    return this.#download !== null || this.#installTimer !== undefined;
  }

  #isStaged(version: string): boolean {
    return this.#stagedVersion !== null && compareVersions(this.#stagedVersion, version) >= 0;
  }

  #isTrusted(url: string): boolean {
    return isTrustedUpdateUrl(url, this.#around.serviceBaseUrl());
  }

  #trustedFeed(feedUrl: string): string {
    if (!feedUrl || this.#isTrusted(feedUrl)) return feedUrl;
    log.warn("untrusted feed url rejected: %s", feedUrl);
    return deriveAutoFeedUrl();
  }

  #fail(code: string, detail = "", more: Partial<UpdateState> = {}): UpdateState {
    return this.#setState({ ok: false, phase: "error", error: { code, detail }, ...more });
  }

  /** Each state is stamped later than the one before, since the page tells a late answer by that. */
  #setState(patch: Partial<UpdateState>): UpdateState {
    const updatedAt = new Date(Math.max(Date.now(), Date.parse(this.#state.updatedAt) + 1)).toISOString();
    this.#state = { ...this.#state, ...patch, updatedAt };
    this.#around.onState(this.#state);
    return this.#state;
  }
}

function createBaseState(isClone: boolean): UpdateState {
  return {
    ok: true,
    phase: "idle",
    isClone,
    currentVersion: appVersion(),
    latestVersion: appVersion(),
    platformKey: currentPlatformKey(),
    hasUpdate: false,
    source: null,
    package: null,
    notes: "",
    force: false,
    feedUrl: "",
    canAutoInstall: false,
    canManualDownload: false,
    waitingForIdle: false,
    progress: null,
    error: null,
    updatedAt: new Date().toISOString(),
  };
}
