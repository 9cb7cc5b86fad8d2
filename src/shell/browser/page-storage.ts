import { readFileSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { BrowserProtocol } from "../internal.ts";
import { PAGE_ORIGIN } from "../server/access.ts";

interface ItemEvent {
  storageId: { isLocalStorage: boolean };
  key: string;
  newValue: string;
}

/**
 * What the page stores, drafts and choices, in a file of our own. The browser writes its storage after seconds to
 * minutes: a crash costs all of that time, and closing the window does so now and then.
 */
export class PageStorage {
  readonly #file: string;
  readonly #protocol: BrowserProtocol;
  /** Null at the first start, until the page has told them. */
  #items: Map<string, string> | null = null;
  #hasChanged = false;
  #writing: Promise<void> | null = null;

  constructor(profileDir: string, protocol: BrowserProtocol) {
    this.#file = path.join(profileDir, "page-storage.json");
    this.#protocol = protocol;
  }

  /** Loads the page with what it had stored last, whatever the browser has kept of that. */
  async restoreInto(load: () => Promise<void>): Promise<void> {
    const protocol = this.#protocol;
    const follow = (name: string, apply: (items: Map<string, string>, event: ItemEvent) => void) =>
      protocol.onEvent(`DOMStorage.${name}`, (event: ItemEvent) => {
        if (!this.#items || !event.storageId.isLocalStorage) return;
        apply(this.#items, event);
        this.#keep();
      });
    follow("domStorageItemAdded", (items, { key, newValue }) => items.set(key, newValue));
    follow("domStorageItemUpdated", (items, { key, newValue }) => items.set(key, newValue));
    follow("domStorageItemRemoved", (items, { key }) => items.delete(key));
    follow("domStorageItemsCleared", (items) => items.clear());
    this.#items = this.#read();
    const source = this.#items ? restoringScript([...this.#items]) : "";
    // The page gets a process of its own, which knows only what was settled before.
    const [{ identifier }] = await Promise.all([
      protocol.command<{ identifier: string }>("Page.addScriptToEvaluateOnNewDocument", { source }),
      protocol.command("DOMStorage.enable"),
    ]);
    await load();
    // When the page is loaded again, it has stored more since.
    await protocol.command("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    if (this.#items) return;
    const storageId = { securityOrigin: PAGE_ORIGIN, isLocalStorage: true };
    const { entries } = await protocol.command<{ entries: [string, string][] }>(
      "DOMStorage.getDOMStorageItems",
      { storageId },
    );
    this.#items = new Map(entries);
    this.#keep();
  }

  /** Resolves when all that the page has told is in the file. */
  async written(): Promise<void> {
    await this.#writing;
  }

  #keep(): void {
    this.#hasChanged = true;
    this.#writing ??= this.#write().finally(() => {
      this.#writing = null;
    });
  }

  async #write(): Promise<void> {
    while (this.#hasChanged && this.#items) {
      this.#hasChanged = false;
      try {
        const text = JSON.stringify([...this.#items]);
        await writeFile(`${this.#file}.new`, text, { mode: 0o600 });
        await rename(`${this.#file}.new`, this.#file);
      } catch (error) {
        console.error("[shell] what the page stores is kept by the browser alone:", error);
        // An older state would come back in place of what the browser has.
        await rm(this.#file, { force: true }).catch(() => undefined);
      }
    }
  }

  #read(): Map<string, string> | null {
    try {
      return new Map(JSON.parse(readFileSync(this.#file, "utf8")));
    } catch {
      // At the first start there is no file: the browser's own storage holds.
      return null;
    }
  }
}

function restoringScript(entries: [string, string][]): string {
  return `if (origin === ${JSON.stringify(PAGE_ORIGIN)}) {
    const kept = new Map(${JSON.stringify(entries)});
    for (const key of Object.keys(localStorage)) if (!kept.has(key)) localStorage.removeItem(key);
    for (const [key, value] of kept) localStorage.setItem(key, value);
  }`;
}
