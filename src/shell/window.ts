/*
 * Opens a browser window, loads a page into it, and tells listeners when that page is ready or the
 * window is gone. `open` launches and attaches, `load` fills the page, and `adopt` brings the
 * rules, which may come later, so whatever uses them copes with null. The browser's end and the
 * target's destruction both lead to one flag, which lets the closed listeners be told once. A
 * crash takes the ready state back until `pageReady` is called again.
 */
import { withinTime } from "../shared/time-limit/index.ts";
import { attachToPage, loadPage, type PageTarget } from "./browser/browser-window.ts";
import { reportDiagnostics } from "./browser/diagnostics.ts";
import { type Browser, type LaunchOptions, launchBrowser } from "./browser/launch-browser.ts";
import { PageStorage } from "./browser/page-storage.ts";
import type { BrowserProtocol } from "./internal.ts";
import type { ShellWindow, WindowOptions } from "./types.ts";
import { WindowUnavailableError } from "./unavailable.ts";

/**
 * Counts from the finished launch and covers only the attaching to a page.
 */
const START_PATIENCE_MS = 60_000;
const FOCUS_PATIENCE_MS = 1_000;
/** A page that crashes sooner than this after a reload would only go on crashing. */
const CRASH_PAUSE_MS = 10_000;

type WindowRules = Pick<WindowOptions, "minWidth" | "minHeight" | "onForeignLink" | "onPageDiagnostic">;

interface WindowBounds {
  windowId: number;
  bounds: {
    width?: number;
    height?: number;
    windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
  };
}

/** One window with its browser: both live and end together. */
export class AppWindow implements ShellWindow {
  readonly protocol: BrowserProtocol;
  readonly #browser: Browser;
  readonly #target: PageTarget;
  readonly #storage: PageStorage;
  readonly #closedListeners: (() => void)[] = [];
  readonly #readyListeners: (() => void)[] = [];
  #rules: WindowRules | null = null;
  #isReady = false;
  #isClosed = false;
  /**
   * Makes the first crash count as not recent, however early it comes; 0 would fail for one in the
   * first ten seconds.
   */
  #crashedAt = Number.NEGATIVE_INFINITY;

  private constructor(browser: Browser, target: PageTarget) {
    this.#browser = browser;
    this.#target = target;
    this.protocol = target.protocol;
    this.#storage = new PageStorage(browser.profileDir, target.protocol);
    browser.ended.then(() => this.#announceClosed());
    browser.protocol.session().onEvent("Target.targetDestroyed", ({ targetId }: { targetId: string }) => {
      if (targetId === target.targetId) this.#announceClosed();
    });
  }

  /** The window stands when this resolves; its page is loaded with `load`. */
  static async open(options: LaunchOptions): Promise<AppWindow> {
    const browser = await launchBrowser(options);
    // A failed attachment becomes null instead of rejecting, so the browser is still closed below.
    // Its own end settles the race too, which saves waiting out the full minute.
    const attached = Promise.race([attachToPage(browser.protocol).catch(() => null), browser.ended]);
    const target = await withinTime(attached, START_PATIENCE_MS, () => null);
    if (target) return new AppWindow(browser, target);
    await browser.close();
    throw new WindowUnavailableError(
      `The browser shows no window. Started in a terminal, it says why: ${browser.executable}`,
    );
  }

  async load(secret: string): Promise<void> {
    // Registered before `Inspector.enable` is sent, so that no crash reported from then on goes
    // unheard.
    this.protocol.onEvent("Inspector.targetCrashed", () => this.#reloadAfterCrash());
    await Promise.all([
      this.protocol.command("Inspector.enable"),
      this.#storage.restoreInto(() =>
        loadPage(this.#target, secret, (url) => this.#rules?.onForeignLink(url)),
      ),
    ]);
  }

  /** The application's part, which may come after the page has begun to load. */
  async adopt(rules: WindowRules): Promise<void> {
    // Set before the wait, so links and sizes follow the rules while the diagnostics are still
    // being set up.
    this.#rules = rules;
    if (rules.onPageDiagnostic) await reportDiagnostics(this.protocol, rules.onPageDiagnostic);
  }

  get isDestroyed(): boolean {
    return this.#isClosed;
  }

  async focus(): Promise<void> {
    const { windowId, bounds } = await this.#bounds();
    // Only a minimized window changes its state; a maximized or fullscreen one stays as it is.
    if (bounds.windowState === "minimized") {
      await this.protocol.command("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    }
    await this.protocol.command("Page.bringToFront");
  }

  /**
   * Never rejects for a failed evaluation: a closed window, an error or a late answer all count as
   * not focused.
   */
  async isFocused(): Promise<boolean> {
    if (this.#isClosed) return false;
    const answer = this.protocol
      .command<{ result: { value?: unknown } }>("Runtime.evaluate", { expression: "document.hasFocus()" })
      .then(
        ({ result }) => result.value === true,
        () => false,
      );
    // A page that is busy for this long is not being used.
    return withinTime(answer, FOCUS_PATIENCE_MS, () => false);
  }

  async close(): Promise<void> {
    await this.#browser.close();
    await this.#storage.written();
  }

  onClosed(listener: () => void): void {
    // Even a late listener is called, but not before `onClosed` has returned.
    if (this.#isClosed) queueMicrotask(listener);
    else this.#closedListeners.push(listener);
  }

  onPageReady(listener: () => void): void {
    // Kept even when the page is ready already, because each reload can make it ready again and
    // calls the listener anew.
    this.#readyListeners.push(listener);
    if (this.#isReady) queueMicrotask(listener);
  }

  // What the page reports

  pageReady(): void {
    this.#isReady = true;
    // Without this, "back" would lead to the empty page that the window opened with.
    this.protocol.command("Page.resetNavigationHistory").catch(() => undefined);
    for (const listener of this.#readyListeners) listener();
  }

  foreignLink(url: string): void {
    this.#rules?.onForeignLink(url);
  }

  /** The browser lets the user make the window as small as they like. */
  async holdSmallestSize(): Promise<void> {
    if (!this.#rules) return;
    const { windowId, bounds } = await this.#bounds();
    const { width = 0, height = 0, windowState } = bounds;
    const { minWidth, minHeight } = this.#rules;
    if (windowState !== "normal" || (width >= minWidth && height >= minHeight)) return;
    // Only the side that is too small grows: with a minimum of 800 by 600, a window of 700 by 900
    // becomes 800 by 900.
    const held = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    await this.protocol.command("Browser.setWindowBounds", { windowId, bounds: held });
  }

  #bounds(): Promise<WindowBounds> {
    return this.protocol.command("Browser.getWindowForTarget", { targetId: this.#target.targetId });
  }

  /**
   * Every crash renews the time, reloaded or not. After crashes at 50 s, 55 s and 62 s only the
   * first reloads, since the others follow within ten seconds of the one before.
   */
  #reloadAfterCrash(): void {
    this.#isReady = false;
    this.#rules?.onPageDiagnostic?.("[renderer-gone] the page's process crashed");
    const wasRecent = performance.now() - this.#crashedAt < CRASH_PAUSE_MS;
    this.#crashedAt = performance.now();
    // The browser then shows its own page, which offers to load again.
    if (!wasRecent) this.protocol.command("Page.reload").catch(() => this.close());
  }

  #announceClosed(): void {
    if (this.#isClosed) return;
    // Set before the browser is closed, since its end calls this method again.
    this.#isClosed = true;
    void this.#browser.close();
    for (const listener of this.#closedListeners) listener();
  }
}
