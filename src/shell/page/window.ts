import type { MainConnection } from "./connection.ts";

/** Keys that make the browser open a window, a page or a dialog of its own. */
const BROWSER_KEYS = new Set(["n", "t", "h", "j", "u", "o", "s", "d", "p", "g"]);
/** The same without the command key: its help, search, caret browsing and developer tools. */
const BROWSER_FUNCTION_KEYS = new Set(["F1", "F3", "F7", "F12"]);
/** With the window the application would end, and all that it is at. On a Mac it stays. */
const CLOSING_KEYS = new Set(["w", "q", "f4"]);
/** There the control key edits text. */
const IS_MAC = navigator.userAgent.includes("Mac OS X");
const RESIZE_SETTLED_MS = 150;

/**
 * Keeps the window on its page. The browser's side refuses foreign pages as well; caught here, they never
 * flash up, and addresses that the browser would hand to other programs are reported too.
 */
export function keepWindowOnPage(connection: MainConnection): void {
  const report = (url: string | URL | undefined) => {
    if (url) connection.notify("window:foreign-link", new URL(url, document.baseURI).href);
  };
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute("download")) return;
    if (isSamePage(link.href) && !link.target && event.type === "click" && !event.ctrlKey && !event.metaKey)
      return;
    event.preventDefault();
    if (!isSamePage(link.href)) report(link.href);
  };
  addEventListener("click", onClick);
  addEventListener("auxclick", (event) => event.button === 1 && onClick(event));
  const refuseKey = (event: KeyboardEvent) => isBrowserKey(event) && event.preventDefault();
  // Last in line, so that the application may have a use of its own for such a key.
  addEventListener("keydown", refuseKey);
  // The shell's dialogs let no key through to the listener above.
  addEventListener("keydown", (event) => isInShellDialog(event) && refuseKey(event), { capture: true });
  addEventListener("contextmenu", (event) => {
    if (!isTextPlace(event.target)) event.preventDefault();
  });
  window.open = (url) => {
    report(url);
    return null;
  };
  reportResizes(connection);
}

const isInShellDialog = ({ target }: Event): boolean =>
  target instanceof Element && target.matches(".shell-dialog");

function isBrowserKey({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (BROWSER_FUNCTION_KEYS.has(key)) return true;
  if (!(IS_MAC ? metaKey : ctrlKey) || altKey) return false;
  // It offers to clear the page's storage, where the drafts are.
  if (shiftKey && key === "Delete") return true;
  // On an Arabic or Russian keyboard the key gives another letter, and the browser goes by its place.
  const name = (/^\w+$/.test(key) ? key : code.replace(/^Key/, "")).toLowerCase();
  return BROWSER_KEYS.has(name) || (!IS_MAC && CLOSING_KEYS.has(name));
}

/** Where the browser's edit menu helps. Elsewhere it would offer to reload or to save the page. */
function isTextPlace(target: EventTarget | null): boolean {
  const editable =
    target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
  return editable || Boolean(getSelection()?.toString().trim());
}

/** The browser enforces no smallest size; the main process does after each resize that has settled. */
function reportResizes(connection: MainConnection): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  addEventListener("resize", () => {
    clearTimeout(timer);
    timer = setTimeout(() => connection.notify("window:resized"), RESIZE_SETTLED_MS);
  });
}

function isSamePage(href: string): boolean {
  const url = new URL(href);
  return url.origin === location.origin && url.pathname === location.pathname;
}
