import type { WindowAppearance } from "./browser/arguments.ts";
import { PageConnection } from "./connection/channels.ts";
import { MediaSchemes } from "./server/media.ts";
import { type PageServer, startPageServer } from "./server/page-server.ts";
import { createShellServices } from "./services/index.ts";
import type { DesktopShell, ShellOptions, WindowOptions } from "./types.ts";
import { AppWindow } from "./window.ts";

/** Opens the shell. With `options.window` the browser starts at once, beside whatever the caller does next. */
export async function startShell(options: ShellOptions): Promise<DesktopShell> {
  const onError = options.onError ?? ((what, error) => console.error(`[shell] ${what}:`, error));
  const connection = new PageConnection(onError);
  const schemes = new MediaSchemes();
  const server = await startPageServer({
    pageDir: options.pageDir,
    schemes,
    onError,
    onSocket: (socket) => connection.accept(socket),
  });
  const windows = new WindowKeeper(options, server);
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
  #opening: Promise<AppWindow> | null = null;

  constructor(options: ShellOptions, server: PageServer) {
    this.#options = options;
    this.#server = server;
  }

  prepare(appearance: WindowAppearance): void {
    this.#opening = this.#open(appearance);
    // Whoever creates the window meets the failure there.
    this.#opening.catch(() => undefined);
  }

  async create(options: WindowOptions): Promise<AppWindow> {
    if (this.current && !this.#opening) throw new Error("The application has a window already.");
    const opening = this.#opening ?? this.#open(options);
    this.#opening = null;
    const window = await opening;
    await window.adopt(options);
    return window;
  }

  async close(): Promise<void> {
    await this.#opening?.catch(() => undefined);
    await this.current?.close();
  }

  async #open(window: WindowAppearance): Promise<AppWindow> {
    const { userDataDir } = this.#options;
    const opened = await AppWindow.open({ userDataDir, serverPort: this.#server.port, window });
    this.current = opened;
    opened.onClosed(() => {
      if (this.current === opened) this.current = null;
    });
    await opened.load(this.#server.secret);
    return opened;
  }
}
