import { hasOpenLayer, isComposing } from "./layers.ts";

export interface Shortcut {
  /** A letter, or a key's name such as "Escape". */
  key: string;
  /** With Ctrl or Cmd. */
  command?: boolean;
  shift?: boolean;
  /** The key of the text that says what it does. Those that have one are listed in the help. */
  name?: string;
  run(event: KeyboardEvent): void;
}

const IS_MAC = typeof navigator !== "undefined" && navigator.userAgent.includes("Mac OS X");
const shortcuts = new Set<Shortcut>();

/** In a text field of a Mac the control key moves the cursor. */
const isCommand = ({ ctrlKey, metaKey, target }: KeyboardEvent): boolean =>
  metaKey || (ctrlKey && !(IS_MAC && target instanceof Element && target.matches("input, textarea")));

const codeOf = (key: string): string => (key === "," ? "Comma" : `Key${key.toUpperCase()}`);

function fits(event: KeyboardEvent, shortcut: Shortcut): boolean {
  if (isCommand(event) !== Boolean(shortcut.command)) return false;
  if (event.shiftKey !== Boolean(shortcut.shift) || event.altKey) return false;
  const pressed = event.key.toLowerCase();
  if (pressed === shortcut.key.toLowerCase()) return true;
  // On an Arabic or Russian keyboard the key gives another letter; its place then says what is meant.
  const isLatin = /^[a-z]$/.test(pressed);
  return !isLatin && event.code === codeOf(shortcut.key);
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

/** What the page's shortcuts do, each with its keys. */
export function namedShortcuts(): { name: string; keys: string }[] {
  return [...shortcuts].flatMap(({ name, ...shortcut }) =>
    name ? [{ name, keys: shortcutLabel(shortcut) }] : [],
  );
}

/** Lets a shortcut press a button, whose tooltip then tells it. */
export function addButtonShortcut(button: HTMLElement, shortcut: Omit<Shortcut, "run">): void {
  addShortcut({ ...shortcut, run: () => button.click() });
  button.dataset.shortcut = shortcutLabel(shortcut);
}

/** How a shortcut is written in tooltips: "⌘K" on a Mac, "Ctrl+K" elsewhere. */
export function shortcutLabel({ key, command, shift }: Omit<Shortcut, "run">): string {
  const name = key.length === 1 ? key.toUpperCase() : key;
  if (IS_MAC) return `${shift ? "⇧" : ""}${command ? "⌘" : ""}${name}`;
  return `${command ? "Ctrl+" : ""}${shift ? "Shift+" : ""}${name}`;
}
