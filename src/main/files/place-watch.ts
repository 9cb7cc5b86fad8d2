import { type FSWatcher, watch } from "node:fs";
import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger } from "../base/index.ts";

/** Office programs save in several steps, between which the file is nowhere. */
const SAVED_WITHIN_MS = 300;
/** Systems give each user a limited number. What lies beyond is looked at when a command begins. */
const MOST_WATCHED = 200;
/** Windows lets nobody rename a folder while one inside it is watched, so there the outermost tell of all that is in them. */
const IS_RECURSIVE = process.platform === "win32";

function outermost(places: readonly string[]): string[] {
  const outer: string[] = [];
  for (const place of [...places].sort((one, other) => one.length - other.length))
    if (!outer.some((folder) => isPathIn(folder, place))) outer.push(place);
  return outer;
}

/** Tells when something comes to certain places, leaves them or is written there. */
export class PlaceWatch {
  readonly #onChange: () => void;
  readonly #watchers = new Map<string, FSWatcher>();
  #places: ReadonlySet<string> = new Set();
  #timer: NodeJS.Timeout | undefined;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  /** Folders with all that is directly in them, and single files. None ends the watch. */
  watch(places: readonly string[]): void {
    this.#places = new Set(places);
    const all = distinct([...places.map((place) => path.dirname(place)), ...places]);
    const folders = (IS_RECURSIVE ? outermost(all) : all).slice(0, MOST_WATCHED);
    for (const [folder, watcher] of this.#watchers) {
      if (folders.includes(folder)) continue;
      watcher.close();
      this.#watchers.delete(folder);
    }
    for (const folder of folders) if (!this.#watchers.has(folder)) this.#watchFolder(folder);
    if (places.length === 0) clearTimeout(this.#timer);
  }

  #watchFolder(folder: string): void {
    const forget = () => {
      this.#watchers.get(folder)?.close();
      this.#watchers.delete(folder);
    };
    try {
      const watcher = watch(folder, { persistent: false, recursive: IS_RECURSIVE }, (_event, name) => {
        const place = path.join(folder, name ?? "");
        if (!this.#places.has(place) && !this.#places.has(path.dirname(place))) return;
        // A folder that is replaced takes its watcher along.
        if (name === path.basename(folder)) forget();
        this.#tellSoon();
      });
      watcher.on("error", forget);
      this.#watchers.set(folder, watcher);
    } catch (error) {
      if (errorCode(error) !== "ENOENT")
        getLogger("files").warn("%s is not watched: %s", folder, errorMessage(error));
    }
  }

  #tellSoon(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.#onChange, SAVED_WITHIN_MS);
    this.#timer.unref();
  }
}
