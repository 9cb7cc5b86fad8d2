import type { DesktopShell, ShellWindow } from "../../shell/index.ts";
import { getLogger } from "../base/index.ts";
import { resolveRuntimeIconPath } from "./icon.ts";
import { openExternalUrl } from "./links.ts";

const log = getLogger("main-window");

/** What the browser needs to open the window before the application behind it stands. */
export const mainWindowFrame = () => ({
  title: "Tovix Workbench",
  width: 1400,
  height: 900,
  backgroundColor: "#0f1119",
  iconPath: resolveRuntimeIconPath(),
});

/** The one main window. It stays on its page: every other address goes to the user's system. */
export class MainWindow {
  current: ShellWindow | null = null;
  readonly #shell: DesktopShell;
  readonly #onClosed: () => void;
  #opening: Promise<void> | null = null;

  constructor(shell: DesktopShell, onClosed: () => void) {
    this.#shell = shell;
    this.#onClosed = onClosed;
  }

  /** Callers during the opening join it. */
  open(): Promise<void> {
    this.#opening ??= this.#open().finally(() => {
      this.#opening = null;
    });
    return this.#opening;
  }

  async #open(): Promise<void> {
    const window = await this.#shell.createWindow({
      ...mainWindowFrame(),
      minWidth: 1024,
      minHeight: 640,
      onForeignLink: (url) => openExternalUrl(this.#shell.system, url),
      onPageDiagnostic: process.env.TOVIX_DEBUG_RENDERER
        ? (line) => process.stdout.write(`${line}\n`)
        : undefined,
    });
    this.current = window;
    window.onClosed(() => {
      if (this.current === window) this.current = null;
      this.#onClosed();
    });
  }

  focus(): void {
    this.current?.focus().catch((error) => log.warn("focus failed: %s", error));
  }
}
