/*
 * Puts the shell together from a page server, the connection to the page, the media schemes, the
 * services and a keeper for the single window. The server comes first, because opening a window
 * needs its port and its secret. Services and link handlers look up `windows.current` at each
 * call, so they follow a change of window and find null when there is none. When a window closes,
 * the keeper clears it and has the connection forget the page.
 */
import type { WindowAppearance } from "./browser/arguments.ts";
import { PageConnection } from "./connection/channels.ts";
import { MediaSchemes } from "./server/media.ts";
import { type PageServer, startPageServer } from "./server/page-server.ts";
import { createShellServices } from "./services/index.ts";
import type { DesktopShell, ShellOptions, WindowOptions } from "./types.ts";
import { AppWindow } from "./window.ts";

/** Opens the shell. With `options.window` the browser starts at once, beside whatever the caller does next. */
export async function startShell(options: ShellOptions): Promise<DesktopShell> {
  const onError = options.onError ?? ((what, error) => console.error("[shell] %s:", what, error));
  const connection = new PageConnection(onError);
  const schemes = new MediaSchemes();
  const server = await startPageServer({
    pageDir: options.pageDir,
    schemes,
    onError,
    onSocket: (socket, greeting) => connection.accept(socket, greeting),
  });
  const windows = new WindowKeeper(options, server, () => connection.forgetPage());
  const services = createShellServices({
    appName: options.appName,
    userDataDir: options.userDataDir,
    link: connection.link,
    protocol: () => windows.current?.protocol ?? null,
    focusWindow: async () => windows.current?.focus(),
  });
  connection.link.handle("window:page-ready", () => windows.current?.pageReady());
  connection.link.handle("window:resized", () => windows.current?.holdSmallestSize());
  connection.link.handle("window:foreign-link", (url) => windows.current?.foreignLink(String(url)));
  if (options.window) windows.prepare(options.window);
  return {
    ...services,
    channels: connection,
    schemes,
    createWindow: (windowOptions) => windows.create(windowOptions),
    // The server ends last, since the page depends on it for as long as the window is closing.
    close: async () => {
      services.dispose();
      await windows.close();
      await server.close();
    },
  };
}

/** Holds the one window of the moment, and one that was opened ahead of its `create`. */
class WindowKeeper {
  current: AppWindow | null = null;
  readonly #options: ShellOptions;
  readonly #server: PageServer;
  readonly #onClosed: () => void;
  /**
   * Set by `prepare` and cleared by the first `create`, so a window opened ahead is handed out
   * once.
   */
  #opening: Promise<AppWindow> | null = null;
  /** The browser of a closed window still writes the page's storage. */
  #ending: Promise<void> | null = null;

  constructor(options: ShellOptions, server: PageServer, onClosed: () => void) {
    this.#options = options;
    this.#server = server;
    this.#onClosed = onClosed;
  }

  prepare(appearance: WindowAppearance): void {
    this.#opening = this.#open(appearance);
    // Whoever creates the window meets the failure there.
    this.#opening.catch(() => undefined);
  }

  async create(options: WindowOptions): Promise<AppWindow> {
    // A prepared window may be `current` already, and `#opening` tells it from one in use. After
    // `prepare` the first `create` passes and clears `#opening`; a second one finds only `current`
    // and throws.
    if (this.current && !this.#opening) throw new Error("The application has a window already.");
    const opening = this.#opening ?? this.#open(options);
    this.#opening = null;
    const window = await opening;
    await window.adopt(options);
    return window;
  }

  async close(): Promise<void> {
    // A prepared window that nobody has taken over is waited for, so that it is in `current` by
    // the next line and gets closed as well.
    await this.#opening?.catch(() => undefined);
    await this.current?.close();
    await this.#ending;
  }

  async #open(appearance: WindowAppearance): Promise<AppWindow> {
    const { appName, userDataDir } = this.#options;
    this.#server.iconPath = appearance.iconPath;
    // The next browser uses the same data folder, so the one before has to be done with it.
    await this.#ending;
    const window = await AppWindow.open({
      appName,
      userDataDir,
      serverPort: this.#server.port,
      window: appearance,
    });
    // Set before the page loads, because the page's first messages are passed to `current`.
    this.current = window;
    window.onClosed(() => {
      // A window that closes late must not clear one that has taken its place.
      if (this.current === window) this.current = null;
      this.#ending = window.close();
      this.#onClosed();
    });
    try {
      await window.load(this.#server.secret);
    } catch (error) {
      // Without this the browser of a page that failed to load would stay open, although the
      // caller gets an error and no window.
      await window.close();
      throw error;
    }
    return window;
  }
}
