import type { MainConnection } from "./connection.ts";

/** Keys that make the browser open a window, a page or a dialog of its own. */
const BROWSER_KEYS = new Set(["n", "t", "h", "j", "u", "o", "s", "d"]);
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
  addEventListener("keydown", (event) => {
    const isCommand = (IS_MAC ? event.metaKey : event.ctrlKey) && !event.altKey;
    if (isCommand && BROWSER_KEYS.has(event.key.toLowerCase())) event.preventDefault();
  });
  addEventListener("contextmenu", (event) => {
    if (!isTextPlace(event.target)) event.preventDefault();
  });
  window.open = (url) => {
    report(url);
    return null;
  };
  reportResizes(connection);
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
