/*
 * What closes a private file to a command lies over that file, not over its name. Most editors save by putting a new file in the
 * place of the old one, and that would be open to the commands that run. So the names are watched, and what comes there is closed
 * within milliseconds, in every command at once.
 */
import { type FSWatcher, lstatSync, statSync, watch } from "node:fs";
import path from "node:path";
import {
  type PrivatePlaces as FoundPrivatePlaces,
  isPathIn,
  PASSED_OVER_LIST,
} from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { findPrivatePlaces, writtenAtWork } from "../../files/index.ts";
import { dataToClose } from "./closed-data.ts";
import type { SharedSurroundings } from "./shared-surroundings.ts";

/** Editors empty a list before they write it, and for that moment it names nothing. */
const SAVED_WITHIN_MS = 300;

type Covers = Pick<SharedSurroundings, "cover" | "uncover" | "closeData">;

export class LaterCovers {
  readonly #surroundings: Covers;
  readonly #watched = new Map<string, { readonly identity: string; readonly watcher: FSWatcher }>();
  /** What stands in the private places, and is closed. */
  readonly #closed = new Map<string, string>();
  readonly #covered = new Set<string>();
  #workspace = "";
  #hasCommands = false;
  /** Whether a command may run for which the application's own folder is open. */
  #isDataOpen = false;
  /** What was closed of it to all at once stays so, also once nothing is private any more. */
  #closedData: FoundPrivatePlaces["data"] = null;
  #timer: NodeJS.Timeout | undefined;

  constructor(surroundings: Covers) {
    this.#surroundings = surroundings;
  }

  /**
   * Call it before a command begins, and close to that what it answers. The first one closes by itself what is there by then, and the
   * later ones are not alone.
   */
  followFor(workspace: string, found: FoundPrivatePlaces): FoundPrivatePlaces {
    this.#workspace = workspace;
    this.#close(found, !this.#hasCommands);
    this.#openOthers(found);
    this.#hasCommands = true;
    const data = found.data ?? this.#closedData;
    this.#isDataOpen ||= data === null;
    return { ...found, data };
  }

  /** For commands that run already, of which nobody knows what was closed to them. */
  coverAll(workspace: string): void {
    this.#workspace = workspace;
    this.#isDataOpen = true;
    this.#close(findPrivatePlaces(workspace));
  }

  close(): void {
    clearTimeout(this.#timer);
    for (const { watcher } of this.#watched.values()) watcher.close();
    this.#watched.clear();
  }

  #close(found: FoundPrivatePlaces, isClosedAlready = false): void {
    const { workspaces, data } = found;
    if (data && this.#isDataOpen) {
      this.#surroundings.closeData(dataToClose(data));
      this.#isDataOpen = false;
      this.#closedData = data;
    }
    const names = namesToClose(found);
    // First, so that nothing comes unseen between the two looks.
    this.#watch(distinct([...workspaces, ...names.flatMap((name) => foldersTo(name, workspaces))]));
    for (const name of names) {
      if (isClosedAlready) this.#closed.set(name, identityOf(name));
      else this.#coverIfNew(name);
    }
  }

  #openOthers(found: FoundPrivatePlaces): void {
    const names = namesToClose(found);
    for (const name of this.#closed.keys()) {
      if (names.includes(name)) continue;
      this.#closed.delete(name);
      if (this.#covered.delete(name)) this.#surroundings.uncover(name);
    }
  }

  #coverIfNew(name: string): void {
    const identity = identityOf(name);
    if (identity && identity !== this.#closed.get(name)) {
      this.#surroundings.cover(name, statSync(name, { throwIfNoEntry: false })?.isDirectory() ?? false);
      this.#covered.add(name);
    }
    this.#closed.set(name, identity);
  }

  #watch(folders: readonly string[]): void {
    for (const [folder, { identity, watcher }] of this.#watched) {
      if (folders.includes(folder) && identityOf(folder) === identity) continue;
      watcher.close();
      this.#watched.delete(folder);
    }
    for (const folder of folders) {
      const identity = identityOf(folder);
      if (!identity || this.#watched.has(folder)) continue;
      try {
        const watcher = watch(folder, { persistent: false }, (event, name) => {
          const place = path.join(folder, name ?? "");
          const meant =
            event === "rename" ? [...this.#closed.keys()].filter((one) => isPathIn(place, one)) : [];
          // At once: until then it is open.
          for (const one of meant) this.#coverIfNew(one);
          if (meant.length === 0 && name !== PASSED_OVER_LIST) return;
          this.#close(findPrivatePlaces(this.#workspace));
          clearTimeout(this.#timer);
          const open = () => this.#openOthers(findPrivatePlaces(this.#workspace));
          this.#timer = setTimeout(open, SAVED_WITHIN_MS).unref();
        });
        watcher.on("error", () => watcher.close());
        this.#watched.set(folder, { identity, watcher });
      } catch (error) {
        getLogger("confinement").warn("a private place is not watched: %s", errorMessage(error));
      }
    }
  }
}

/**
 * What is laid over a place closes it to all commands that run. Copies are open to some conversations, a workspace to its own commands, and
 * to whoever is at work what it has written.
 */
function namesToClose({ workspaces, lists, places, copies }: FoundPrivatePlaces): string[] {
  if (lists.length === 0) return [];
  const written = writtenAtWork();
  const isSame = (place: string) =>
    !copies.includes(place) &&
    !written.has(place.normalize()) &&
    !workspaces.some((folder) => isPathIn(place, folder));
  return outermost(places).filter(isSame);
}

/** Nothing can be laid over what lies in a folder that is closed already. */
export const outermost = (places: readonly string[]): string[] =>
  places.filter((place) => !places.some((other) => other !== place && isPathIn(other, place)));

/** The number of a deleted file goes to a new one, which is younger. Empty where there is none. */
function identityOf(place: string): string {
  const stats = lstatSync(place, { bigint: true, throwIfNoEntry: false });
  return stats ? `${stats.dev}:${stats.ino}:${stats.birthtimeNs}` : "";
}

/** Each of them may be replaced, or come only now. */
function foldersTo(place: string, workspaces: readonly string[]): string[] {
  const folder = path.dirname(place);
  const isInside = workspaces.some((workspace) => workspace !== folder && isPathIn(workspace, folder));
  return isInside ? [...foldersTo(folder, workspaces), folder] : [folder];
}
