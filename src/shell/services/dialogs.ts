/*
 * Shows open, save and message dialogs in the page and turns its answers into results. A scripted
 * answer, where there is one, takes the place of the page. Otherwise DialogDesk sends the request
 * under a fresh id and waits until an answer passes its check or the page goes away; meanwhile the
 * page may list and create folders under that id. An answer that fails its check leaves the dialog
 * open for another try. The folder of the last choice is kept in memory and on disk as the start
 * of the next dialog.
 */
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { PageLink, ShellServiceContext } from "../internal.ts";
import type { FileFilter, OpenDialogOptions, ShellDialogs } from "../types.ts";
import { createFolder, listFolder, problemOf, saveTarget } from "./dialog-disk.ts";
import type { Answered, BrowseRequest, DialogAnswer, DialogRequest } from "./dialog-protocol.ts";
import { showFatal } from "./fatal.ts";
import { isFolder, listPlaces } from "./places.ts";
import { takeScriptedAnswer } from "./test-script.ts";

/** Turns what the page answers into the dialog's result, or says what is wrong with it. */
type AnswerCheck<Value> = (answer: DialogAnswer) => Promise<Answered<Value>>;

export function createDialogs({ link, userDataDir }: ShellServiceContext): ShellDialogs {
  const desk = new DialogDesk(link);
  /** Holds the last folder for the next start. */
  const keptFolder = path.join(userDataDir, "last-folder");
  // Null means that the file has not been read yet; an empty string means that there was nothing
  // to read, and stops further attempts.
  let lastFolder: string | null = null;

  function remember(folder: string): void {
    lastFolder = folder;
    try {
      writeFileSync(keptFolder, folder);
    } catch (error) {
      // The folder is already set in memory, so a failed write affects only later starts and must
      // not spoil the user's choice.
      console.warn("[dialogs] the folder is not kept:", error);
    }
  }

  async function startingPoint(defaultPath: string | undefined) {
    const places = await listPlaces();
    const usual = places.find((place) => place.kind === "documents")?.path ?? homedir();
    lastFolder ??= await readFile(keptFolder, "utf8").catch(() => "");
    // The remembered folder may have been removed since, so it is checked for each dialog.
    const base = lastFolder && (await isFolder(lastFolder)) ? lastFolder : usual;
    return { places, ...(await splitDefaultPath(base, defaultPath)) };
  }

  return {
    async open(options) {
      const scripted = takeScriptedAnswer(options.files ? "open" : "folder");
      // The answer comes wrapped, so a scripted null, which means cancelled, still counts as an
      // answer.
      if (scripted) return scriptedPaths(scripted.answer);

      const { files, folders, title, buttonLabel } = options;
      const filters = options.filters ?? [];
      const start = await startingPoint(options.defaultPath);
      const request: Omit<BrowseRequest, "id"> = {
        ...{ dialog: "open", title, buttonLabel, files, folders, filters, ...start },
        multiple: options.multiple ?? false,
        filter: options.filter ?? 0,
      };
      const chosen = await desk.ask<string[] | null>(request, null, async (answer) => {
        if ("closed" in answer) return { ok: true, value: null };
        if (!("paths" in answer)) return { ok: false, problem: "failed" };
        return checkChosenPaths(answer.paths, options);
      });
      // Where files can be chosen, the folder around the first path is kept: /a/b.txt leaves /a.
      // With folders alone it is the chosen folder itself.
      if (chosen?.[0]) remember(files ? path.dirname(chosen[0]) : chosen[0]);
      return chosen;
    },

    async save(options) {
      const scripted = takeScriptedAnswer("save");
      if (scripted) return scriptedPaths(scripted.answer)?.[0] ?? null;

      const { title, buttonLabel } = options;
      const filters: FileFilter[] = options.filters ?? [];
      const start = await startingPoint(options.defaultPath);
      const request: Omit<BrowseRequest, "id"> = {
        ...{ dialog: "save", title, buttonLabel, filters, ...start },
        ...{ files: true, folders: false, multiple: false, filter: 0 },
      };
      const target = await desk.ask<string | null>(request, null, async (answer) => {
        if ("closed" in answer) return { ok: true, value: null };
        if (!("folder" in answer)) return { ok: false, problem: "failed" };
        // An "exists" from here goes back to the page with the dialog still open, so it can answer
        // again with `replace` set. A filter index out of range means no filter.
        return saveTarget(answer.folder, answer.name, filters[answer.filter], answer.replace);
      });
      if (target) remember(path.dirname(target));
      return target;
    },

    async message(options) {
      const scripted = takeScriptedAnswer("message");
      if (scripted) return scriptedButton(scripted.answer, options.buttons);

      // Closing counts as the cancel button or as the only button. With two buttons and no
      // cancelButton it stays null, and closing is then no valid answer.
      const closedAs = options.cancelButton ?? (options.buttons.length === 1 ? 0 : null);
      const button = await desk.ask<number | null>(
        { dialog: "message", ...options },
        closedAs,
        async (answer) => {
          if ("closed" in answer && closedAs !== null) return { ok: true, value: closedAs };
          if (!("button" in answer) || !(answer.button in options.buttons))
            return { ok: false, problem: "failed" };
          return { ok: true, value: answer.button };
        },
      );
      // Null can only come from a page that went away, since the check above lets no null through.
      if (button === null) throw new Error("The page went away before its user had answered the question.");
      return button;
    },

    fatal: showFatal,
  };
}

/** The dialogs that stand open. Nothing of the disk is told, and no answer taken, without the id of one. */
class DialogDesk {
  readonly #link: PageLink;
  /**
   * An entry lives from the moment its dialog is asked for until it is settled, and its id works
   * only for that time.
   */
  readonly #open = new Map<string, (answer: DialogAnswer) => Promise<Answered<null>>>();

  constructor(link: PageLink) {
    this.#link = link;
    link.handle("dialog:answer", (id, answer) => this.#find(id)(answer as DialogAnswer));
    link.handle("dialog:list", (id, base, typed) => {
      // Called for its error alone: without an open dialog the listing is never reached.
      this.#find(id);
      return listFolder(String(base), String(typed));
    });
    link.handle("dialog:create-folder", (id, parent, name) => {
      this.#find(id);
      return createFolder(String(parent), String(name));
    });
  }

  /** Shows a dialog and waits for its one answer; a page that goes away has answered `gone`. */
  ask<Value>(request: WithoutId<DialogRequest>, gone: Value, check: AnswerCheck<Value>): Promise<Value> {
    const id = randomUUID();
    return new Promise((resolve) => {
      const settle = (value: Value): boolean => {
        // Deleting succeeds only once, so of an answer and the end of the page the first one wins,
        // and the other changes nothing.
        const isFirst = this.#open.delete(id);
        if (isFirst) resolve(value);
        return isFirst;
      };
      // Registered before the page is told, so its first message already finds the dialog.
      this.#open.set(id, async (answer) => {
        // A check may throw, as when a chosen path no longer exists; the page then gets "missing"
        // rather than a failed call.
        const checked = await check(answer).catch(
          (error: unknown): Answered<Value> => ({ ok: false, problem: problemOf(error) }),
        );
        if (!checked.ok) return checked;
        // The page learns only that its answer was taken. If it went away during the check, the
        // answer comes too late and fails.
        return settle(checked.value) ? { ok: true, value: null } : { ok: false, problem: "failed" };
      });
      // Answered when the dialog has closed, so it ends early only with the page.
      this.#link.call("dialog:show", { ...request, id }).then(
        () => settle(gone),
        () => settle(gone),
      );
    });
  }

  #find(id: unknown): (answer: DialogAnswer) => Promise<Answered<null>> {
    const dialog = this.#open.get(String(id));
    if (!dialog) throw new Error("No such dialog is open.");
    return dialog;
  }
}

/**
 * The conditional applies Omit to each member of the union; a plain Omit would keep only the
 * fields that all members share.
 */
type WithoutId<Request> = Request extends unknown ? Omit<Request, "id"> : never;

async function checkChosenPaths(paths: string[], options: OpenDialogOptions): Promise<Answered<string[]>> {
  if (paths.length === 0 || (paths.length > 1 && !options.multiple)) return { ok: false, problem: "failed" };
  for (const chosen of paths) {
    // A relative path would be resolved against the working directory of this process, not the
    // folder that the user saw.
    if (!path.isAbsolute(chosen)) return { ok: false, problem: "failed" };
    const isChosenFolder = (await stat(chosen)).isDirectory();
    if (!(isChosenFolder ? options.folders : options.files)) {
      return { ok: false, problem: isChosenFolder ? "is-folder" : "not-folder" };
    }
  }
  return { ok: true, value: paths };
}

/** The nearest folder that exists, and the name that is left when the last part is a file or new. */
async function splitDefaultPath(base: string, defaultPath = ""): Promise<{ folder: string; name: string }> {
  const target = path.resolve(base, defaultPath);
  if (await isFolder(target)) return { folder: target, name: "" };
  let folder = path.dirname(target);
  // Climbs until a folder exists or the root is reached, which is its own parent. With only /docs
  // on disk, /docs/new/card.json gives the folder /docs and the name card.json; "new" is dropped.
  while (!(await isFolder(folder)) && path.dirname(folder) !== folder) folder = path.dirname(folder);
  return { folder, name: path.basename(target) };
}

function scriptedButton(answer: unknown, buttons: string[]): number {
  if (typeof answer === "number" && answer in buttons) return answer;
  throw new Error(`A scripted answer must be the index of one of these buttons: ${buttons.join(", ")}.`);
}

function scriptedPaths(answer: unknown): string[] | null {
  if (answer === null) return null;
  // A single path becomes a list of one, and a list stays as it is.
  const paths = [answer].flat();
  if (paths.every((entry) => typeof entry === "string")) return paths;
  throw new Error("A scripted answer must be a path, a list of paths or null.");
}
