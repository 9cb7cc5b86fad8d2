/** Seams inside the shell: what its services need of the window and of the connection. */

/** The browser's protocol, spoken over a pipe that only this process holds. */
export interface BrowserProtocol {
  command<Result = unknown>(method: string, params?: object): Promise<Result>;
  onEvent(method: string, listener: (params: never) => void): () => void;
}

/**
 * Calls between the two halves of the shell, over the same ordered connection as the application's channels
 * but invisible to them.
 */
export interface PageLink {
  /** Rejects when no page is connected or the page goes away before it has answered. */
  call(name: string, ...args: unknown[]): Promise<unknown>;
  handle(name: string, handler: (...args: unknown[]) => unknown): void;
}

/** What a service of the shell is built from. The protocol speaks to the page's own target. */
export interface ShellServiceContext {
  appName: string;
  userDataDir: string;
  link: PageLink;
  /** Null while there is no window. */
  protocol(): BrowserProtocol | null;
  focusWindow(): Promise<void>;
}

/** What the page half tells of the latest paste: files by the ids under which it holds them. */
export interface PastedContent {
  formats: string[];
  text: string;
  html: string;
  fileIds: string[];
}
