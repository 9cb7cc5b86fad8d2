import { existsSync } from "node:fs";
import path from "node:path";
import { z } from "zod";
import { EARLIER_FOLDER, FILE_VERDICTS_FILE, isPathIn } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, isFolderOrInside, JsonDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { UnfinishedWork } from "./versions/index.ts";

const verdictSchema = z.object({
  at: z.number(),
  /**
   * "in_use" names what could not be taken back or restored, "with_folder" what stays since its folder does, "in_stash" what a turn has left without some work,
   * "unfinished" the same for as long as git is in the middle of something, "in_conflict" where such work has come back
   * from a stash with conflicts, "cut_short" what a stopped command may have written in part, and "left" what turns have changed
   * that the conversation doesn't hold any more.
   */
  kind: z.enum([
    "taken_back",
    "in_use",
    "with_folder",
    "in_stash",
    "in_conflict",
    "cut_short",
    "unfinished",
    "brought_again",
    "restored",
    "left",
  ]),
  /** Without one it concerns every conversation of the folder. */
  sessionId: z.string().optional(),
  folder: z.string(),
  /** None for a whole version, or where git has put nothing aside. */
  files: z.array(z.string()),
  /** Those that are gone by it. */
  removed: z.array(z.string()).optional(),
  /** Of those taken back, the ones in which earlier changes still stand. */
  inPart: z.array(z.string()).optional(),
  /** Files in which the user may have written while a command ran. */
  doubtful: z.array(z.object({ files: z.array(z.string()) })).optional(),
  /** What git has not finished, as in `git merge`, in which folder, and which branch that has left for a single commit. */
  operation: z.string().optional(),
  project: z.string().optional(),
  branch: z.string().optional(),
  wayBack: z.string().optional(),
  /** The command that takes it out of the stash. */
  bringBack: z.string().optional(),
  /** When the version was saved that was restored. */
  savedAt: z.number().optional(),
});

type FileVerdict = z.infer<typeof verdictSchema>;

/** The oldest ones go: whoever wrote nothing for so long gets the files as they are. */
const KEPT_VERDICTS = 500;
const NAMED_FILES = 20;
/** Each of these stands for itself, with files or without. */
const MORE_THAN_FILES: ReadonlySet<FileVerdict["kind"]> = new Set(["restored", "unfinished"]);

/**
 * What has become of files without the model's doing, mostly what the user has done to its work. The engine's history does
 * not tell, so the conversation's next message does.
 */
export class FileVerdicts {
  readonly #document = new JsonDocument<FileVerdict[]>({
    file: () => userDataPath(FILE_VERDICTS_FILE),
    parse: (content) => z.array(verdictSchema).safeParse(content).data,
  });

  /** Never throws: what the user asked for is done. */
  add(verdict: Omit<FileVerdict, "at" | "removed">): void {
    const { kind, files } = verdict;
    if (!MORE_THAN_FILES.has(kind) && files.length === 0) return;
    const removed = kind === "taken_back" ? files.filter((file) => !existsSync(file)) : [];
    const added = { ...verdict, ...(removed.length > 0 && { removed }), at: Date.now() };
    try {
      this.#document.update((known = []) => [...known, added].slice(-KEPT_VERDICTS));
    } catch (error) {
      getLogger("file-changes").warn("the model will not be told: %s", errorMessage(error));
    }
  }

  /**
   * For the model: what has happened in the folder since the conversation's last message; "" for nothing. Null before its first
   * one, which may follow others that were all taken back: then it gets what has happened since those.
   * Whoever commits there has to know what another conversation has left `open` in git.
   */
  toldSince(
    since: number | null,
    sessionId: string,
    folder: string,
    open: readonly Pick<UnfinishedWork, "operation" | "project">[] = [],
  ): string {
    const isOpen = ({ operation, project = "" }: FileVerdict) =>
      open.some((work) => work.operation === operation && work.project === project);
    const all = this.#document
      .readOr([])
      .map((one) => ({ sessionId, ...one }))
      .filter((one) => one.at > (since ?? 0) && one.folder === folder);
    const isLeft = (one: FileVerdict) =>
      one.kind === "unfinished" && one.sessionId !== sessionId && isOpen(one);
    // It may have been left several times.
    const left = all.filter(isLeft).slice(-1);
    const own = all.filter((one) => one.kind === "restored" || one.sessionId === sessionId);
    const first = since === null ? own.findIndex((one) => one.kind !== "restored") : 0;
    const news = first < 0 ? [] : own.slice(first);
    return [
      ...news
        .reduce<FileVerdict[]>(withSame, [])
        .flatMap(withoutUndone)
        .map((one) => describe(one)),
      ...left.map((one) => describe(one, "A turn of another conversation")),
    ].join("\n");
  }

  /** Whether the user has had this removed, or files in it, and has not brought them back since. By its name in a workspace. */
  hasRemoved(name: string): boolean {
    const isAmong = (files: readonly string[], { folder }: FileVerdict) =>
      files.some((file) => isPathIn(path.join(folder, name), file));
    const latest = this.#document
      .readOr([])
      .findLast((one) => one.kind === "restored" || isAmong(one.files, one));
    return latest !== undefined && isAmong(latest.removed ?? [], latest);
  }

  /** Whether turns have left something unfinished in the folder's git, which may be over by now. */
  hasUnfinished(folder: string): boolean {
    return this.#document.readOr([]).some((one) => one.kind === "unfinished" && one.folder === folder);
  }
}

/** Files that were taken back one after another are told together. */
function withSame(told: readonly FileVerdict[], next: FileVerdict): FileVerdict[] {
  const last = told.at(-1);
  return last && last.kind === next.kind && !MORE_THAN_FILES.has(next.kind)
    ? [
        ...told.slice(0, -1),
        {
          ...last,
          files: distinct([...last.files, ...next.files]),
          inPart: [
            ...(last.inPart ?? []).filter((file) => !next.files.includes(file)),
            ...(next.inPart ?? []),
          ],
          doubtful: [...(last.doubtful ?? []), ...(next.doubtful ?? [])],
        },
      ]
    : [...told, next];
}

/** What was left and has gone back since is told of as the user's latest word alone. */
function withoutUndone(one: FileVerdict, index: number, told: readonly FileVerdict[]): FileVerdict[] {
  if (one.kind !== "left" && one.kind !== "cut_short") return [one];
  const undone = told.slice(index).flatMap(({ kind, files }) => (kind === "taken_back" ? files : []));
  const files = one.files.filter((file) => !undone.includes(file));
  return files.length > 0 ? [{ ...one, files }] : [];
}

export function nameFiles(folder: string, files: readonly string[]): string {
  const names = files
    .slice(0, NAMED_FILES)
    .map((file) => JSON.stringify(isFolderOrInside(folder, file) ? path.relative(folder, file) : file));
  const more = files.length > names.length ? ` and ${files.length - names.length} more` : "";
  return names.join(", ") + more;
}

function describe(verdict: FileVerdict, turn = "Your turn"): string {
  const { kind, files, folder, inPart = [], doubtful = [], savedAt = 0 } = verdict;
  const { operation = "", project, branch } = verdict;
  const named = nameFiles(folder, files);
  const whole = files.filter((file) => !inPart.includes(file));
  if (kind === "taken_back")
    return [
      ...(whole.length > 0
        ? [
            `The user took back your latest changes to ${nameFiles(folder, whole)}, of one task or several. What stands there now is what they want: read it before you go on with it, and do not make the changes again unasked.`,
          ]
        : []),
      ...(inPart.length > 0
        ? [
            `Of your changes to ${nameFiles(folder, inPart)}, the user took back those that you made after somebody else had last saved there. ` +
              "What you had done before that still stands, so it may be half changed now. Do not make the changes again unasked: look at it, " +
              "tell the user what no longer fits together, and ask whether the rest is to go too.",
          ]
        : []),
      ...doubtful.map(
        (one) =>
          `A command of yours ran while ${nameFiles(folder, one.files)} changed. What the user may have written there meanwhile went too. ` +
          `Should they miss any of it, \`read\` \`${EARLIER_FOLDER}/PATH\`, which brings copies from before, and put back only their lines.`,
      ),
    ].join(" ");
  if (kind === "left")
    return (
      `The user has taken back messages, which you no longer see, but not what was done for them in ${named}. That still ` +
      "stands there: look at these files before you rely on what you remember of them, use them or send them. This message may " +
      "ask for the same once more, or correct it. Then do not do it on top of that: compare the files with their versions from " +
      "before, start from those, and keep what others have written there since."
    );
  if (kind === "cut_short")
    return (
      `Your turn was stopped while a command wrote ${named}, which is shorter now than before: the rest may be missing. The user ` +
      `knows that. Do not go on with what is left: \`read\` \`${EARLIER_FOLDER}/PATH\`, which brings a copy from before, and start ` +
      "from that, unless what stands there is whole."
    );
  if (kind === "brought_again") return `The user brought your changes to ${named} back in.`;
  if (kind === "in_use")
    return `The user wanted ${named} back as before, but a program or job that runs has these files open: they were left as they are.`;
  if (kind === "with_folder")
    return `The user wanted ${named} back as before, but the folder that you had moved could not go back whole: these files were left in it as they are.`;
  if (kind === "in_stash")
    return (
      `Your turn ended while open work in ${named} lay in a git stash. The user knows that, and sees these files without it. ` +
      `Look whether it is back. If not, bring it back with \`${verdict.bringBack ?? "git stash pop --index"}\` ` +
      (branch
        ? `after \`${verdict.wayBack}\`, since it may not fit any other commit`
        : operation
          ? `as soon as \`git ${operation}\` is finished or cancelled, since git refuses that before`
          : "before you go on") +
      ", unless they want it aside, and tell them."
    );
  if (kind === "in_conflict")
    return (
      `Your turn ended while open work of the user in ${named} had come back from a git stash with conflicts, and they know that. ` +
      "It stands there between conflict marks, and the stash is a copy, with what they had staged: do not pop it again. Unless they have settled that, do so before " +
      "you go on, and keep what they have written."
    );
  if (kind === "unfinished")
    return [
      `${turn} ended in the middle of \`git ${operation}\`${project ? ` in ${JSON.stringify(project)}` : ""}, and the user knows that it was left open.`,
      ...(branch
        ? [
            `It has gone from the branch ${JSON.stringify(branch)} to a single commit; \`${verdict.wayBack}\` leads back, which must come before any stash or commit.`,
          ]
        : []),
      "Look at `git status` before you change or commit anything there. If it is still open, finish or abort it as they wish, and ask them when you can't tell.",
      ...(files.length > 0 ? [`Git has put their open changes in ${named} aside until then.`] : []),
    ].join(" ");
  const what = files.length > 0 ? named : "the files of the workspace";
  return (
    `The user restored ${what} as saved on ${new Date(savedAt).toISOString()}. What you remember of them may no ` +
    "longer hold: read them before you rely on it, and do not make the lost changes again unasked."
  );
}
