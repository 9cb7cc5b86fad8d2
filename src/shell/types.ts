/**
 * The desktop shell: one window with one page, and the services of the user's system. This is all that the
 * application knows of it; how the window is made, and how page and main process speak, stays behind it.
 */

export interface StandardFolders {
  /** The user's home folder. */
  home: string;
  /** The user's documents folder (`XDG_DOCUMENTS_DIR` on Linux when it is set). */
  documents: string;
  /** Where applications keep their data: each one owns a sub-folder named after itself. */
  appData: string;
}

export interface ShellOptions {
  appName: string;
  /** Everything of the shell lives below it: browser profile, lock, sealed keys. */
  userDataDir: string;
  /** The folder with the built page and its `index.html`. */
  pageDir: string;
  /**
   * With it the window opens and its page loads while the application is still being built; `createWindow`
   * then takes that window over. Its requests wait for `channels.open()`.
   */
  window?: Pick<WindowOptions, "title" | "width" | "height" | "backgroundColor" | "iconPath">;
  /** Told of handlers that threw and of the shell's own faults; without it they go to standard error. */
  onError?(what: string, error: unknown): void;
}

/** Held by the one process that may use a data folder. */
export interface InstanceLock {
  /** Called each time a later launch asks the running application to show itself, early ones included. */
  onSecondLaunch(listener: () => void): void;
  /** For the time of closing: a later launch then waits for the release, and opens a window of its own. */
  beginEnd(): void;
  release(): void;
}

export interface ShellPageFiles {
  /** Whether the user has dropped, pasted or picked the file at this path, and the page knows the path from that. */
  hasPath(path: string): boolean;
}

export interface DesktopShell {
  readonly channels: ShellChannels;
  readonly schemes: ShellSchemes;
  readonly dialogs: ShellDialogs;
  readonly clipboard: ShellClipboard;
  readonly notifications: ShellNotifications;
  readonly pageFiles: ShellPageFiles;
  readonly system: ShellSystem;
  readonly secrets: ShellSecrets;
  readonly power: ShellPower;
  /** Opens the page in a window of its own. Rejects with a `WindowUnavailableError` when none can be shown. */
  createWindow(options: WindowOptions): Promise<ShellWindow>;
  /** Closes the window, ends the browser's process tree and every server of the shell. */
  close(): Promise<void>;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor: string;
  iconPath?: string;
  /** Called with the address of every navigation and new window that the page asks for and does not get. */
  onForeignLink(url: string): void;
  /** Receives console lines, crashes and failed loads of the page when support asks for them. */
  onPageDiagnostic?(line: string): void;
}

export interface ShellWindow {
  readonly isDestroyed: boolean;
  /** Restores, shows and focuses the window. */
  focus(): Promise<void>;
  isFocused(): Promise<boolean>;
  close(): Promise<void>;
  /** Called once, when the user or the application has closed the window or its browser has ended. */
  onClosed(listener: () => void): void;
  /** Called each time the page has loaded and its connection stands, reloads and an earlier load included. */
  onPageReady(listener: () => void): void;
}

/**
 * One ordered connection between page and main process. Requests that come before `open()` wait for it, so
 * that a page which is faster than the start-up never meets a missing channel.
 */
export interface ShellChannels {
  /** Serves a request channel. A second handler for one channel is a programming error and throws. */
  handle(channel: string, handler: (...args: unknown[]) => unknown): void;
  /** Serves a one-way channel. */
  receive(channel: string, listener: (...args: unknown[]) => void): void;
  /** Sends to the page; dropped while no page is connected, since a new page asks for the state anyway. */
  push(channel: string, payload: unknown): void;
  serves(channel: string): boolean;
  open(): void;
}

/**
 * Own URL schemes for media (`app-blob://…`). The page may use them in `img`, `video` and the like; code that
 * reads bytes asks the page half of the shell for the matching loopback address.
 */
export interface ShellSchemes {
  handle(scheme: string, handler: (url: URL) => Promise<SchemeAnswer>): void;
}

export type SchemeAnswer =
  /** An address that always names the same content may be kept by the page. */
  | { status: 200; filePath: string; mime: string; isImmutable?: true }
  | { status: 200; bytes: Uint8Array; mime: string }
  | { status: 400 | 403 | 404; reason: string };

export interface FileFilter {
  name: string;
  /** The dialog has names of its own for these, in the page's language, and shows those. */
  kind?: "supported" | "images" | "documents" | "code" | "all";
  /** Endings without the dot; `*` for every file. */
  extensions: string[];
}

export interface OpenDialogOptions {
  title?: string;
  buttonLabel?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  /** The place of the filter to begin with; else the first. */
  filter?: number;
  /** What may be chosen; both at once is allowed. */
  files: boolean;
  folders: boolean;
  multiple?: boolean;
}

export interface SaveDialogOptions {
  title?: string;
  buttonLabel?: string;
  /** A folder, or a folder with a proposed file name. */
  defaultPath?: string;
  filters?: FileFilter[];
}

export interface MessageDialogOptions {
  kind: "info" | "question" | "warning" | "error";
  title: string;
  detail?: string;
  /** The last word on order is the dialog's; the answer is the index in this list. */
  buttons: string[];
  defaultButton?: number;
  /** What Escape and the close button answer. */
  cancelButton?: number;
}

export interface ShellDialogs {
  /** The chosen paths, or null when the user closed the dialog. */
  open(options: OpenDialogOptions): Promise<string[] | null>;
  /** The chosen path, or null. Asks before an existing file is named. */
  save(options: SaveDialogOptions): Promise<string | null>;
  message(options: MessageDialogOptions): Promise<number>;
  /** For failures before or without a page: the system's own dialog where one can be had, and standard error. */
  fatal(title: string, detail: string): Promise<void>;
}

export interface ClipboardSnapshot {
  formats: string[];
  text: string;
  html: string;
  /** Files copied in the file manager. */
  filePaths: string[];
}

export interface ShellClipboard {
  /** What the page's latest paste carried. */
  read(): Promise<ClipboardSnapshot>;
  writeText(text: string): Promise<void>;
}

export interface NotificationOptions {
  title: string;
  body: string;
  silent?: boolean;
  /** A later notification with the same tag takes the place of the earlier one. */
  tag?: string;
}

export interface ShellNotifications {
  /** False when the system or the user does not allow notifications. */
  show(options: NotificationOptions, onClick?: () => void): Promise<boolean>;
}

export interface ShellSystem {
  /** Hands a web or mail address to the system's default program. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with its default program. Rejects with the reason when that fails. */
  openPath(filePath: string): Promise<void>;
  /** Shows a file selected in the file manager, or its folder where the file manager cannot select. */
  revealPath(filePath: string): Promise<void>;
  trash(...filePaths: readonly string[]): Promise<void>;
}

/** Protected storage: texts are sealed with a key that the system's key store holds. */
export interface ShellSecrets {
  isAvailable(): Promise<boolean>;
  seal(text: string): Promise<Uint8Array>;
  /** Rejects when the bytes were sealed elsewhere or damaged. */
  unseal(sealed: Uint8Array): Promise<string>;
}

export interface ShellPower {
  /** Seconds since the user's last input as far as the system tells; 0 when it does not. */
  idleSeconds(): number;
  /** Called after the machine has woken up. */
  onResume(listener: () => void): () => void;
}
