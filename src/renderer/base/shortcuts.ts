import { hasOpenLayer, isComposing } from "./layers.ts";

export interface Shortcut {
  /** A letter, or a key's name such as "Escape". */
  key: string;
  /** With Ctrl or Cmd. */
  command?: boolean;
  shift?: boolean;
  run(event: KeyboardEvent): void;
}

const IS_MAC = typeof navigator !== "undefined" && navigator.userAgent.includes("Mac OS X");
const shortcuts = new Set<Shortcut>();

function fits(event: KeyboardEvent, shortcut: Shortcut): boolean {
  if ((event.ctrlKey || event.metaKey) !== Boolean(shortcut.command)) return false;
  if (event.shiftKey !== Boolean(shortcut.shift) || event.altKey) return false;
  const pressed = event.key.toLowerCase();
  if (pressed === shortcut.key.toLowerCase()) return true;
  // On an Arabic or Russian keyboard the key gives another letter; its place then says what is meant.
  const isLatin = /^[a-z]$/.test(pressed);
  return !isLatin && event.code === `Key${shortcut.key.toUpperCase()}`;
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || isComposing(event)) return;
  for (const shortcut of shortcuts) {
    if (!fits(event, shortcut)) continue;
    // Also while a dialog is open: the browser has a use of its own for some of them.
    event.preventDefault();
    if (!hasOpenLayer({ modal: true })) shortcut.run(event);
    return;
  }
}

/** Adds a shortcut for the whole page. It rests while a dialog is open. Answers a function that removes it. */
export function addShortcut(shortcut: Shortcut): () => void {
  if (shortcuts.size === 0) document.addEventListener("keydown", onKeyDown);
  shortcuts.add(shortcut);
  return () => {
    shortcuts.delete(shortcut);
    if (shortcuts.size === 0) document.removeEventListener("keydown", onKeyDown);
  };
}

/** How a shortcut is written in tooltips: "⌘K" on a Mac, "Ctrl+K" elsewhere. */
export function shortcutLabel({ key, command, shift }: Omit<Shortcut, "run">): string {
  const name = key.length === 1 ? key.toUpperCase() : key;
  if (IS_MAC) return `${shift ? "⇧" : ""}${command ? "⌘" : ""}${name}`;
  return `${command ? "Ctrl+" : ""}${shift ? "Shift+" : ""}${name}`;
}
