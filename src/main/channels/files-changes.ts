/*
 * Lets the user accept, reject, revert and bring back what the agent changed in files, and foresee
 * a rejection or a revert without carrying it out. Before files go back, their present state is
 * kept in a version where possible, and the open changes are read, because the taking back ends
 * them. The actual work is done by fileChanges, which gets from withinWorkspace the functions that
 * decide where it may write and how it discards files. Afterwards the outcome is added to
 * fileVerdicts, from which the model learns what went back and what stayed.
 */
import { existsSync, rmSync } from "node:fs";
import path from "node:path";
import { z } from "zod";
import { assistantMembers, type RevertedFile } from "../../shared/channels/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { FileChange } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import {
  errorMessage,
  findFilesInUse,
  getLogger,
  hasWritesBeside,
  holdsSystem,
  isInsideFolder,
  realPathOf,
} from "../base/index.ts";
import { findPrivatePlaces, movePrivateBack, whetherPutBy } from "../files/index.ts";
import type {
  FileVerdicts,
  KeptBeforeReject,
  TurnFileChanges,
  WorkspaceVersionService,
} from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, optionalText, serve, text, unread } from "./serve.ts";

export interface FileChangeChannelContext extends ChannelContext {
  readonly fileChanges: TurnFileChanges;
  readonly fileVerdicts: FileVerdicts;
  /** Null where no versions can be kept. */
  readonly workspaceVersionService: Pick<WorkspaceVersionService, "keepBeforeReject" | "wouldKeep"> | null;
}

/**
 * Thrown as an error message in resolvePath and looked for as an error code in noteStaying, so
 * both must use the same word.
 */
const FILE_IN_USE = "FILE_IN_USE";

/**
 * The user's word on what the agent wrote. What is written back comes from the main process's own record, never
 * from the page, and only below the conversation's workspace folder. Elsewhere files only go back to where they were moved from.
 */
export function registerFileChangeChannels(context: FileChangeChannelContext): void {
  const { shell, fileChanges, fileVerdicts } = context;
  const { channels } = shell;
  const members = assistantMembers;
  const oneFile = [fields({ sessionId: text, filePath: text })] as const;
  const oneTurn = [fields({ sessionId: text, turnId: text })] as const;

  serve(channels, members.openChanges, [fields({ sessionId: text })]).with(({ sessionId }) => {
    // An unknown conversation has no changes. It is not an error here.
    if (!context.sessions.findById(sessionId)) return { ok: true, changes: [] };
    // The user may have committed some of them. The page is told of each.
    void fileChanges.endCommitted(sessionId);
    // Does not wait for the check on commits, so the list may still hold changes that the check is
    // about to end.
    return { ok: true, changes: fileChanges.openChanges(sessionId) };
  });
  const fileOfTurn = fields({ sessionId: text, filePath: text, turnId: text });
  serve(channels, members.compareDocument, [fileOfTurn]).with(async ({ sessionId, filePath, turnId }) => ({
    ok: true,
    ...(await fileChanges.compareDocument(sessionId, filePath, turnId)),
  }));
  serve(channels, members.acceptChange, oneFile).with(({ sessionId, filePath }) => {
    fileChanges.removeAcceptedDiff(sessionId, filePath);
    return { ok: true };
  });
  const openIn = (sessionId: string, filePaths: readonly string[]) =>
    fileChanges.openChanges(sessionId).filter(({ filePath }) => filePaths.includes(filePath));
  const rejected = fields({ sessionId: text, filePath: text, content: unread, status: unread });
  serve(channels, members.rejectChange, [rejected]).with(async ({ sessionId, filePath }) => {
    try {
      // Keeping comes first, as the rejection overwrites or removes the present content. The
      // result also goes into withinWorkspace, whose discard depends on it.
      const kept = await keepPresentFiles(context, sessionId, [filePath]);
      // The open changes are passed in before the rejection, which takes them off the list.
      const tell = tellingTakenBack(context, sessionId, openIn(sessionId, [filePath]));
      const within = await withinWorkspace(context, sessionId, kept);
      const result = await fileChanges.rejectChange(sessionId, filePath, within);
      tell(result ? [result] : []);
      return { ok: true };
    } catch (error) {
      // The message of a thrown error serves as the error code, which is how a file in use reaches
      // noteStaying.
      const refused = { ok: false, error: errorMessage(error) } as const;
      noteStaying(context, sessionId, [{ filePath, ...refused }]);
      return refused;
    }
  });
  /** When those ran whose open changes are all among these. */
  const turnsWithin = (sessionId: string, filePaths: readonly string[], turnId = "") => {
    // A moved file goes back by the name that it has now.
    const open = fileChanges.openChanges(sessionId).filter((change) => !change.movedTo);
    // If a turn changed a and b, rejecting a alone leaves b open and the turn is not whole.
    // Rejecting both makes it whole.
    const isWhole = (turn: string) =>
      open.every((change) => change.turnId !== turn || filePaths.includes(change.filePath));
    const turns = turnId ? [turnId] : distinct(open.map((change) => change.turnId));
    return turns.filter(isWhole).map((turn) => {
      const { startedAt, endedAt } = recordWithChanges(context, sessionId, turn) ?? {};
      // With no known start the span begins at Infinity and holds no moment at all. With a start
      // but no end it stays open towards later times.
      return { startedAt: startedAt ?? Infinity, endedAt: endedAt ?? Infinity };
    });
  };
  const several = fields({ sessionId: text, filePaths: z.array(text), turnId: optionalText });
  serve(channels, members.foreseeReject, [several]).with(async ({ sessionId, filePaths, turnId }) => {
    // No kept version is passed, since a trial is not meant to discard anything.
    const trial = { ...(await withinWorkspace(context, sessionId)), turnId, isTrial: true };
    const isUnkept = tellingUnkept(
      await foreseeKept(context, sessionId, filePaths),
      openIn(sessionId, filePaths),
    );
    const results = (await fileChanges.rejectChanges(sessionId, filePaths, trial)).map(isUnkept);
    // Counted only for a request about several files. For a single one the answer is 0.
    const unclear = filePaths.length > 1 ? fileChanges.countUnclear(sessionId) : 0;
    return { ok: results.every(({ ok }) => ok), results, unclear };
  });
  serve(channels, members.rejectChanges, [several]).with(async ({ sessionId, filePaths, turnId }) => {
    const kept = await keepPresentFiles(context, sessionId, filePaths);
    const within = await withinWorkspace(context, sessionId, kept);
    const tell = tellingTakenBack(context, sessionId, openIn(sessionId, filePaths));
    const isUnkept = tellingUnkept(kept, openIn(sessionId, filePaths));
    // Worked out before the rejection, because afterwards the turns would have no open changes
    // left to compare. A single file gives no turns.
    const whole = filePaths.length > 1 ? turnsWithin(sessionId, filePaths, turnId) : [];
    const rejected = await fileChanges.rejectChanges(sessionId, filePaths, { ...within, turnId });
    const results = rejected.map(isUnkept);
    tell(results);
    // Private files move back only when every file of the request went back. After a partial
    // failure they stay where they are.
    if (results.every(({ ok }) => ok))
      await movePrivateBack(workspaceOf(context, sessionId) ?? "", sessionId, whole);
    noteStaying(context, sessionId, results);
    return { ok: results.every(({ ok }) => ok), results, ...(kept && { revision: kept.revision }) };
  });
  // Trial and real revert share this path, so that what is foreseen follows the same rules as what
  // is done.
  const revert = async (sessionId: string, turnId: string, { isTrial = false, kept }: Reverting) =>
    fileChanges.revertTurnChanges(sessionId, turnId, {
      ...(await withinWorkspace(context, sessionId, kept)),
      isTrial,
      recorded() {
        const { persistenceCompact, fileChanges, startedAt } =
          recordWithChanges(context, sessionId, turnId) ?? {};
        // A record marked persistenceCompact hands over no changes, even if it lists some. The
        // start time is given either way.
        return { changes: persistenceCompact ? [] : (fileChanges ?? []), startedAt };
      },
    });
  serve(channels, members.foreseeRevert, oneTurn).with(async ({ sessionId, turnId }) => {
    const foreseen = await revert(sessionId, turnId, { isTrial: true });
    const changes = recordWithChanges(context, sessionId, turnId)?.fileChanges ?? [];
    const files = foreseen.map(({ filePath }) => filePath);
    const results = foreseen.map(tellingUnkept(await foreseeKept(context, sessionId, files), changes));
    return { ok: results.every(({ ok }) => ok), results };
  });
  serve(channels, members.revertTurn, oneTurn).with(async ({ sessionId, turnId }) => {
    // No files are named here, unlike for a rejection, so the choice of what to keep is left to
    // the version service.
    const kept = await keepPresentFiles(context, sessionId);
    const changes = recordWithChanges(context, sessionId, turnId)?.fileChanges ?? [];
    const tell = tellingTakenBack(context, sessionId, changes);
    const results = await revert(sessionId, turnId, { kept });
    tell(results);
    noteStaying(context, sessionId, results);
    const failed = results.filter(({ ok }) => !ok);
    // Needs its own answer: with no results there are no failures either, and the line below would
    // report success.
    if (results.length === 0) return { ok: false, error: "NOTHING_TO_REVERT", results, failed };
    return { ok: failed.length === 0, results, failed };
  });
  serve(channels, members.unrevertTurn, oneTurn).with(async ({ sessionId, turnId }) => {
    const within = await withinWorkspace(context, sessionId);
    const answer = await fileChanges.undoRevertTurn(sessionId, turnId, within);
    const folder = workspaceOf(context, sessionId) ?? "";
    // Only files that really came back are named, so the model is not told of one that failed.
    fileVerdicts.add({ kind: "brought_again", sessionId, folder, files: doneOf(answer.results) });
    return answer;
  });
}

/** Answers what tells the model of the files that went back, be it in part, and where something of the user's may have gone too. */
function tellingTakenBack(
  context: FileChangeChannelContext,
  sessionId: string,
  changes: readonly Pick<FileChange, "filePath" | "turnId" | "userWork">[],
): (results: readonly RevertedFile[]) => void {
  // A file is doubtful if a change to it held work of the user and that change was among those
  // taken back. If the result names only turn 2 and the user's work was in turn 1, it is not
  // doubtful. Without named turns any change to the file counts, and a file that went back by half
  // is left out.
  const isDoubtful = ({ filePath, became, turns }: RevertedFile) =>
    became !== "half" &&
    changes.some(
      (change) =>
        change.filePath === filePath && change.userWork && (!turns || turns.includes(change.turnId)),
    );
  return (results) => {
    // Doubtful files are named only where a version service exists.
    const kept = context.workspaceVersionService ? doneOf(results.filter(isDoubtful)) : [];
    const inPart = results.filter(({ became }) => became === "half" || became === "partly");
    const folder = workspaceOf(context, sessionId) ?? "";
    context.fileVerdicts.add({
      ...{ kind: "taken_back", sessionId, folder, files: doneOf(results), inPart: doneOf(inPart) },
      doubtful: kept.length > 0 ? [{ files: kept }] : [],
    });
  };
}

const doneOf = (results: readonly RevertedFile[]): string[] =>
  results.filter(({ ok }) => ok).map(({ filePath }) => filePath);

/** Of these the model would think that they went back with the others. */
function noteStaying(
  context: FileChangeChannelContext,
  sessionId: string,
  results: readonly RevertedFile[],
): void {
  const folder = workspaceOf(context, sessionId) ?? "";
  // The code must match exactly. Results with another error, or with none, drop out through the
  // empty array.
  const filesWith = (code: string) =>
    results.flatMap(({ filePath, error }) => (error === code ? filePath : []));
  context.fileVerdicts.add({ kind: "in_use", sessionId, folder, files: filesWith(FILE_IN_USE) });
  context.fileVerdicts.add({ kind: "with_folder", sessionId, folder, files: filesWith("FOLDER_STAYS") });
}

/**
 * Undefined when the conversation or its workspace is not found. Callers that need a string for
 * the verdicts put "" in its place.
 */
const workspaceOf = ({ sessions, projects }: ChannelContext, sessionId: string): string | undefined =>
  projects.find(sessions.findById(sessionId)?.projectId)?.path;

interface Reverting {
  readonly isTrial?: boolean;
  readonly kept?: KeptBeforeReject | undefined;
}

/** What the user takes back stays in a version. Without one the user's word counts all the same. */
async function keepPresentFiles(
  context: FileChangeChannelContext,
  sessionId: string,
  files?: readonly string[],
): Promise<KeptBeforeReject | undefined> {
  const folder = workspaceOf(context, sessionId);
  if (!folder) return undefined;
  try {
    // The await matters: a bare return of the promise would let its rejection pass by the catch
    // below. Without a version service the result is undefined, as after a failure.
    return await context.workspaceVersionService?.keepBeforeReject(folder, files);
  } catch (error) {
    getLogger("file-changes").warn("no version of %s: %s", folder, errorMessage(error));
    return undefined;
  }
}

/** The same for the question before. */
async function foreseeKept(
  context: FileChangeChannelContext,
  sessionId: string,
  files: readonly string[],
): Promise<Kept | undefined> {
  const folder = workspaceOf(context, sessionId);
  if (!folder || !context.workspaceVersionService) return undefined;
  try {
    // The paths are resolved through links here and again in tellingUnkept, so that both sides ask
    // about the same file under the same name.
    return { isKept: await context.workspaceVersionService.wouldKeep(folder, files.map(realPathOf)) };
  } catch (error) {
    getLogger("file-changes").warn("no version of %s: %s", folder, errorMessage(error));
    return undefined;
  }
}

type Kept = Pick<KeptBeforeReject, "isKept">;

/** Asked before anything goes. Marks the files that no version has as they are then, but for those that only move back. */
function tellingUnkept(
  kept: Kept | undefined,
  changes: readonly Pick<FileChange, "filePath" | "movedFrom" | "status">[],
): (result: RevertedFile) => RevertedFile {
  const onlyMoved = changes.filter(({ movedFrom, status }) => movedFrom && status === "added");
  // Filled at once and not when a result comes in, because by then the file may be gone and
  // existsSync would say so. If nothing was kept at all, every changed file that exists counts as
  // unkept.
  const unkept = new Set(
    changes.flatMap(({ filePath }) =>
      existsSync(filePath) && !kept?.isKept(realPathOf(filePath)) ? filePath : [],
    ),
  );
  // A file that was only moved goes back to its old place with its content, so nothing of it is
  // lost without a version.
  for (const { filePath } of onlyMoved) unkept.delete(filePath);
  return (result) => (result.ok && unkept.has(result.filePath) ? { ...result, isUnkept: true } : result);
}

/**
 * Several messages can carry the same turn id. The last one whose record lists file changes is
 * taken, and the others are passed over.
 */
const recordWithChanges = ({ sessions }: ChannelContext, sessionId: string, turnId: string) =>
  sessions
    .getConversation(sessionId)
    .findLast((message) => message.turnId === turnId && message.record?.fileChanges)?.record;

async function withinWorkspace(context: ChannelContext, sessionId: string, kept?: KeptBeforeReject) {
  const root = workspaceOf(context, sessionId);
  // Asked once for the whole workspace, so the answer is as old as this call. Build these
  // functions anew for each operation.
  const isInUse = root ? await findFilesInUse(root) : () => false;
  const { places } = root ? findPrivatePlaces(root, sessionId) : { places: [] };
  const isPut = whetherPutBy(sessionId);
  return {
    isPrivate(filePath: string): boolean {
      const real = realPathOf(filePath);
      // A file in a private place still counts as not private when it was put there by this
      // conversation.
      return places.some((place) => isPathIn(place, real)) && !isPut(real);
    },
    /** A program may have brought the user's own file here, and whoever misses one looks in the trash first. */
    async discard(files: readonly string[]): Promise<void> {
      try {
        await context.shell.system.trash(...files);
      } catch (error) {
        getLogger("file-changes").warn("not moved to the trash: %s", errorMessage(error));
        // If the trash fails, only files whose content is in the kept version are deleted for
        // good. The others stay, and with no version all of them do. With force, a file that is
        // already gone raises no error.
        for (const file of files) if (kept?.isKept(file)) rmSync(file, { force: true });
      }
    },
    resolvePath(filePath: string): string | null {
      const target = containedTarget(root, filePath);
      // Throws instead of returning null, so that the caller learns the reason. Null means that
      // the path has no permitted target.
      if (target && isInUse(target)) throw new Error(FILE_IN_USE);
      if (target && hasWritesBeside(target)) throw new Error("FILE_CHANGED_SINCE");
      return target;
    },
    /** Its record names the place without links. One that stands there now may lead anywhere. */
    resolveMoved: (filePath: string) => (realPathOf(filePath) === filePath ? filePath : null),
  };
}

/** Where a write to the path ends, or null when that is outside: a link in the workspace may lead anywhere. */
export function containedTarget(root: string | undefined, filePath: string): string | null {
  // An empty path has to stop here, since resolving it would give the workspace folder itself.
  if (!root || !filePath) return null;
  // The root is resolved through links as well. Otherwise a workspace that is reached by a link
  // would not contain its own files.
  const folder = realPathOf(root);
  // The file's own folder may have been removed with it.
  const target = realPathOf(path.resolve(folder, filePath));
  // With the workspace at /w, "a.txt" ends at /w/a.txt and is allowed, while "../x" ends at /x and
  // gives null. If holdsSystem is true of the workspace folder, no path in it is allowed.
  return isInsideFolder(folder, target) && !holdsSystem(folder) ? target : null;
}
