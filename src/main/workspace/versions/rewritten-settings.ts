/* Settings and other small texts that git ignores stand in no version and no commit: what is written over them is told too. */
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import { COMPARED_BYTES, isMadeFrom, isWorkLost, linesOfAll, readTexts } from "./lost-files.ts";
import { readPast } from "./past-contents.ts";
import { type AskRepositories, idsOf } from "./repository.ts";
import type { KeptFile, StoredFiles, VersionStore } from "./store.ts";
import { examineFiles, type ProtectedFile } from "./walk.ts";

/** A file that holds something else than its copy. */
export interface ChangedFile {
  readonly file: string;
  readonly readCopy: () => Promise<KeptFile | undefined>;
  /** When what the copy holds was written there. */
  readonly findTimes: () => Promise<readonly number[]>;
}

interface Command {
  readonly since: number;
  readonly stored: StoredFiles["stored"];
  /** What stands in the workspace without a version, or differs from its own. */
  readonly others: () => Promise<readonly string[]>;
  readonly times: Pick<CommandTimes, "include" | "recall">;
  readonly ask: AskRepositories;
}

const MOST_COMMANDS = 1000;

/** When commands ran: what one had written, the next may write anew. */
export class CommandTimes {
  #all: readonly { readonly begun: number; ended: number }[] = [];
  #recalling: Promise<void> | undefined;

  /** Takes in those of earlier runs of the application. Never throws. */
  recall(store: Pick<VersionStore, "folder">): Promise<void> {
    this.#recalling ??= readPast(store, "commands").then(
      (records) => {
        const earlier = [...records].flatMap((record) => {
          // The records may have come with a stranger's folder.
          const [, ended, begun] = /^(\d{1,15}) (\d{1,15}) $/.exec(record) ?? [];
          return ended && begun ? { begun: Number(begun), ended: Number(ended) } : [];
        });
        this.#all = [...earlier, ...this.#all].slice(-MOST_COMMANDS);
      },
      () => undefined,
    );
    return this.#recalling;
  }

  /** Call the answer at its end. */
  begin(): () => void {
    const command = { begun: Date.now(), ended: Number.POSITIVE_INFINITY };
    this.#all = [...this.#all, command].slice(-MOST_COMMANDS);
    return () => {
      command.ended = Date.now();
    };
  }

  /** Whether a command is at work, of any conversation. */
  areRunning(): boolean {
    return this.include(Number.POSITIVE_INFINITY);
  }

  include(time: number, until = time): boolean {
    return this.#all.some(({ begun, ended }) => until >= begun && time <= ended);
  }
}

/** Those of the files where a command has written over lines that stand nowhere else. */
export async function findRewrittenSettings(
  store: VersionStore,
  root: string,
  changed: readonly ChangedFile[],
  { since, stored, others, times, ask }: Command,
): Promise<ReadonlySet<string>> {
  const present = await examineFiles(
    root,
    changed.map(({ file }) => file),
  );
  const fresh = present.filter(
    ({ changedAt, size, isClosed }) => changedAt >= since && size <= COMPARED_BYTES && !isClosed,
  );
  if (fresh.length === 0) return new Set();
  await times.recall(store);
  // A build writes all files of its folder anew.
  const countIn = (folder: string) =>
    fresh.filter(({ relative }) => path.posix.dirname(relative) === folder).length;
  const versioned = new Set([...stored.keys()].map((file) => path.posix.dirname(file)));
  const asked = fresh.filter(({ relative }) => {
    const folder = path.posix.dirname(relative);
    return versioned.has(folder) || countIn(folder) === 1;
  });
  if (asked.length === 0) return new Set();
  const names = new Set(asked.map(({ relative }) => relative));
  const folders = new Set(asked.map(({ relative }) => path.posix.dirname(relative)));
  const beside = [...stored.keys()].filter((file) => folders.has(path.posix.dirname(file)));
  const rest = await examineFiles(
    root,
    distinct([...(await others()), ...beside]).filter((one) => !one.endsWith("/") && !names.has(one)),
  );
  const isNew = ({ changedAt }: ProtectedFile) => changedAt >= since;
  const elsewhere = linesOfAll((await readTexts(rest.filter(isNew))).values());
  const templates = await readTexts(rest.filter((one) => !isNew(one)));
  const digests = new Set([...stored.values()].map(({ digest }) => digest));
  // No version has such a file, and yet it may be in a commit, as a template mostly is.
  const ids = await mapFew(asked, async ({ relative: file, absolute }) =>
    (await idsOf(await contentOf(absolute))).map((now) => ({ file, now })),
  );
  const commits: Buffer[] = [];
  const setBack = await ask(ids.flat(), async (project, own) => {
    commits.push(...(await project.committedContents(own)));
    return project.hadBefore(own, since);
  });
  const committed = linesOfAll(commits);
  const over = await mapFew(asked, async (one) => {
    const known = changed.find(({ file }) => file === one.relative);
    const [copy, written = []] = await Promise.all([known?.readCopy(), known?.findTimes()]);
    const now = await contentOf(one.absolute);
    const isOlder =
      one.writtenAt < since ||
      setBack.some(({ file }) => file === one.relative) ||
      digests.has((await store.digestOfFile(one)) ?? "") ||
      [...templates.values()].some((template) => isMadeFrom(template, now, { before: copy?.content }));
    // What was the user's stays theirs when a command puts it back.
    const isUsers = !written.every((time) => times.include(time));
    const texts = { before: copy?.content, now, found: undefined };
    const isOver = isUsers && isWorkLost({ ...texts, isOlder, isUsers }, { committed, elsewhere });
    return isOver ? one.relative : [];
  });
  return new Set(over.flat());
}
