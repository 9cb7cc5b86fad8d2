import { existsSync } from "node:fs";
import { isInsideFolder } from "../base/index.ts";
import type { EarlierFiles } from "./earlier-files.ts";
import { type Change, endsConflict, factsOf, isEditedMove, isOpen, nameIn, textLeft } from "./file-change.ts";
import { digestOf, type FileContent } from "./file-content.ts";
import { contentIfReadable, type EndedWork, type VersionFiles } from "./found-files.ts";
import type { Makers } from "./makers.ts";
import { mergeTexts } from "./merge.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import type { Review } from "./review.ts";
import { isNext } from "./undone-changes.ts";
import { linesOfAll } from "./versions/index.ts";

interface Parts {
  readonly records: RecordedChanges;
  readonly earlier: EarlierFiles;
  readonly review: Review;
  readonly versions: VersionFiles;
  readonly makers: Makers;
}

/**
 * The assistant's work where others have committed something else for the same lines, and a turn has put the two together. What
 * the file would hold without that work stood there at no time: it is what the user had before, with the others' commits.
 */
export class MergedWork {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** At a turn's end: holds the work in each such file against that, as one change of the task that had begun it. */
  async take(sessionId: string, folder: string, { turnId, baseline }: EndedWork): Promise<void> {
    const { records, versions } = this.#parts;
    const { revisionId } = baseline() ?? {};
    await this.#takeDeleted(sessionId, folder);
    for (const change of revisionId ? records.ofTurn(sessionId, turnId) : []) {
      const open = this.#openWith(sessionId, folder, change);
      const [first] = open;
      if (first === change && (await this.#takeStopped(sessionId, folder, change, revisionId ?? "")))
        continue;
      const isUnclear = change.original === null || endsConflict(change.entry);
      if (!first || (first === change && !isUnclear)) continue;
      const name = nameIn(folder, change);
      const since = records.foldersOf(sessionId, first.entry.turnId).workedSince ?? first.changedAt;
      // Neither of the two that are put together here has what came out of a stash.
      const isNoConflict = first === change && !endsConflict(change.entry);
      if (isNoConflict && (await versions.hasTakenOut(folder, name))) continue;
      // Others know it by the name that it had before the work.
      const { movedFrom } = first.entry;
      const place = movedFrom ? nameIn(folder, { location: movedFrom }) : name;
      const commits = await versions.committedSince(folder, place, since);
      if (!commits) continue;
      const files = await versions.readFiles(folder, revisionId ?? "", [name]).catch(() => null);
      const found = files?.get(name)?.content;
      const before = open.at(-2);
      // What the user has written between the tasks would go with the assistant's work.
      const isTheirs = before && before.entry.digest !== digestOf(found);
      if (!found || (isTheirs && !isConflictOf(found, [textLeft(before.entry), commits.now]))) continue;
      // Git has merged it by itself.
      const merged = mergeTexts(commits.before, found, commits.now);
      if (!isUnclear && merged && digestOf(merged) === change.originalDigest) continue;
      const begun = first === change ? found : await this.#readBefore(sessionId, first);
      const original = begun && mergeTexts(commits.before, begun, commits.now);
      const after = contentIfReadable(change.location);
      if (!original || !after || digestOf(after) !== change.entry.digest) continue;
      this.#parts.review.end(sessionId, open.slice(1));
      records.record(sessionId, {
        ...{ ...factsOf(first), original: { content: original }, originalDigest: digestOf(original) },
        ...{ accepted: undefined, before: original, after, ...(movedFrom && { movedFrom }) },
      });
    }
  }

  /**
   * A request that was stopped in the middle of a merge, and is at work again, finds what git has made of the user's files. What they
   * had themselves, its first turn has found. Answers whether that is so.
   */
  async #takeStopped(sessionId: string, folder: string, change: Change, revision: string): Promise<boolean> {
    const { records, versions, makers } = this.#parts;
    const { entry, location } = change;
    const { firstTurnId = "" } = entry;
    const { revisionId } = (firstTurnId && versions.baselineOf(folder, firstTurnId)) || {};
    const after = revisionId && contentIfReadable(location);
    if (!after || digestOf(after) !== entry.digest) return false;
    const isAccepted = records
      .ofTurn(sessionId, firstTurnId)
      .some((one) => one.location === location && one.isAccepted);
    if (isAccepted) return false;
    const name = nameIn(folder, change);
    const writtenAt = (await versions.writtenTimes(folder, revision)).get(name) ?? 0;
    if (!makers.commandsAt(writtenAt, folder).some(({ turnId }) => turnId === firstTurnId)) return false;
    const files = await versions.readFiles(folder, revisionId, [name]).catch(() => null);
    const found = files?.get(name)?.content;
    if (!found) return false;
    const { workedSince = change.changedAt } = records.foldersOf(sessionId, firstTurnId);
    const commits = await versions.committedSince(folder, name, workedSince);
    // Where they and a commit have changed the same lines, nothing goes back.
    const content = commits ? mergeTexts(commits.before, found, commits.now) : found;
    records.record(sessionId, {
      ...{ ...factsOf(change), original: content && { content }, accepted: undefined },
      ...(!content && { hasOthersLines: true }),
      ...{ originalDigest: content ? digestOf(content) : undefined, before: content ?? undefined, after },
    });
    return true;
  }

  /**
   * Where others have gone on with a file that a task had deleted, git brings it back until it is deleted again. The user then
   * gets it with the others' commits.
   */
  async #takeDeleted(sessionId: string, folder: string): Promise<void> {
    const { records, versions } = this.#parts;
    for (const change of records.of(sessionId).changes) {
      const { entry, isAccepted, wasBack, location } = change;
      const isGone = entry.status === "deleted" && !entry.movedTo && !existsSync(location);
      if (!wasBack || isAccepted || !isGone) continue;
      const since = records.foldersOf(sessionId, entry.turnId).workedSince ?? change.changedAt;
      const commits = await versions.committedSince(folder, nameIn(folder, change), since);
      const begun = commits && (await this.#readBefore(sessionId, change));
      const original = begun && mergeTexts(commits.before, begun, commits.now);
      if (!original) continue;
      const facts = { ...factsOf(change), accepted: undefined, before: original, after: null };
      const whole = { original: { content: original }, originalDigest: digestOf(original) };
      records.record(sessionId, { ...facts, ...whole }, change);
    }
  }

  /** All of the file that is up for review, where the change is the last of it and nobody else has written in between. */
  #openWith(sessionId: string, folder: string, change: Change): readonly Change[] {
    const { changes, mixed } = this.#parts.records.of(sessionId);
    const open = changes.filter((one) => one.location === change.location && isOpen(one));
    const isWhole =
      open.at(-1) === change &&
      isInsideFolder(folder, change.location) &&
      !mixed.has(change.location) &&
      open.every(
        (one, index) =>
          (!(one.entry.movedFrom ?? one.entry.movedTo) || (index === 0 && isEditedMove(one))) &&
          one.entry.userWork !== "between" &&
          (index === 0 || one === change || isNext(one, open[index - 1])),
      );
    return isWhole ? open : [];
  }

  async #readBefore(sessionId: string, change: Change): Promise<FileContent | undefined> {
    const original = (await this.#parts.earlier.of(sessionId, [change])).get(change);
    return (change.accepted ?? original)?.content;
  }
}

/** Git has put it together from these, and nobody else has written a line of it. */
function isConflictOf(content: Buffer, sides: readonly FileContent[]): boolean {
  const known = linesOfAll(sides.flatMap((side) => side ?? []));
  const lines = [...linesOfAll([content])];
  const own = lines.filter(([, line]) => !/^(?:<{7}|\|{7}|>{7}) /.test(line));
  return own.length < lines.length && own.every(([letters]) => known.has(letters));
}
