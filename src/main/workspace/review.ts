import { existsSync } from "node:fs";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, isFolderOrInside, isInsideFolder } from "../base/index.ts";
import type { EarlierFiles } from "./earlier-files.ts";
import {
  type Change,
  type FileDiffEntry,
  isEditedMove,
  isNamedAlike,
  isOpen,
  nameIn,
  withoutChange,
} from "./file-change.ts";
import { digestOf, type FileContent, readFileAsItIs, writtenAt } from "./file-content.ts";
import { contentIfReadable, type VersionFiles } from "./found-files.ts";
import { standsSince } from "./makers.ts";
import type { RecordedChanges, RejectedChanges } from "./recorded-changes.ts";
import { hasLines, isPartlyIn, standingOf } from "./standing.ts";
import { READ_TOGETHER } from "./take-back.ts";
import {
  byPlace,
  findMovedOn,
  findUndone,
  goesOnWith,
  isAsBefore,
  isNext,
  takesBack,
  withLinked,
} from "./undone-changes.ts";
import { CLOCK_STEP_MS } from "./versions/index.ts";

const log = getLogger("file-changes");
const NO_PLACES: ReadonlySet<string> = new Set();

interface Parts {
  readonly records: RecordedChanges;
  readonly earlier: EarlierFiles;
  readonly versions: VersionFiles;
}

/** What is up for review, and what ends that: the user's word, a later turn that undoes it, or git. */
export class Review {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  open(sessionId: string): FileDiffEntry[] {
    return this.#parts.records
      .of(sessionId)
      .changes.flatMap((change) => (isOpen(change) ? change.entry : []));
  }

  /** Ends the review of the file: it stays as it is, whichever turns have changed it. */
  accept(sessionId: string, filePath: string): void {
    const location = this.#parts.records.locate(sessionId, filePath);
    const open = this.#parts.records
      .of(sessionId)
      .changes.filter((change) => change.location === location && isOpen(change));
    const latest = open.at(-1);
    if (!latest) return;
    for (const change of open) change.isAccepted = true;
    const folder = this.#parts.records.folderOf(sessionId);
    if (folder) void this.#parts.versions.noteAccepted(folder, nameIn(folder, latest));
    this.#parts.records.of(sessionId).mixed.delete(latest.location);
    this.#parts.records.noteChange(sessionId);
    // A turn that is over changes nothing more that could go back to this.
    if (this.#parts.records.of(sessionId).comparedTurns.has(latest.entry.turnId)) return;
    try {
      latest.accepted = readFileAsItIs(latest.location);
    } catch (error) {
      log.warn("%s is accepted, but not kept: %s", latest.location, errorMessage(error));
    }
  }

  /**
   * Ends the review of what a turn has undone of earlier ones. What these had made and it has deleted can come back until
   * another turn changes something, unless it has also put back what they had changed: then all of that is undone. Nothing ends
   * where the turn has gone on with that work in another file, since all of it goes back together.
   */
  endUndone(sessionId: string, changes: readonly Change[]): void {
    const open = this.#parts.records.of(sessionId).changes.filter(isOpen);
    const recent = changes.filter(isOpen);
    const turnId = recent[0]?.entry.turnId;
    const ownGone = open.filter((change) => turnId && change.isOwnGone);
    // Also where nobody knows any more which turn had taken a file away.
    const back = recent.filter(({ original, originalDigest }) => !original && originalDigest === null);
    const undone = findUndone(recent, byPlace(open));
    const left = byPlace(open.filter((change) => !undone.has(change)));
    const isNeeded = recent[0] !== undefined && goesOnWith(recent[0], undone, left);
    const placesPutBack = isNeeded ? NO_PLACES : this.#placesPutBack(sessionId, turnId ?? "", undone);
    const ended = distinct([...undone, ...back, ...ownGone]);
    if (ended.length > 0) this.#parts.records.noteChange(sessionId);
    for (const change of ended) {
      const { turnId: maker, status, movedTo } = change.entry;
      const isUndone = placesPutBack.has(change.location);
      change.isOwnGone = maker === turnId && status === "deleted" && !movedTo && !isUndone;
      if (change.isOwnGone || (isNeeded && undone.has(change))) continue;
      change.isAccepted = true;
      this.#parts.records.tell(sessionId, change, { isBack: true });
    }
  }

  /**
   * Ends the review of files in which a turn has only put back what earlier ones had done, also where others have written there, or
   * have their own work in a stash again: a reject would bring the earlier work back in these files alone.
   */
  async endPutBack(sessionId: string, turnId: string): Promise<void> {
    const standing = this.#parts.records
      .of(sessionId)
      .changes.filter(
        (change) => isOpen(change) || (!change.isAccepted && change.lastLook?.standing === "away"),
      );
    const places = [...byPlace(standing).values()].filter((here) => {
      const last = here.at(-1);
      const isMoved = here.some(({ entry }) => entry.movedTo ?? entry.movedFrom);
      return here.length > 1 && !isMoved && last && isOpen(last) && last.entry.turnId === turnId;
    });
    const undone: Change[][] = [];
    for (let from = 0; from < places.length; from += READ_TOGETHER)
      undone.push(...(await this.#findPutBack(sessionId, places.slice(from, from + READ_TOGETHER))));
    const ended = this.#withoutNeeded(sessionId, undone);
    for (const changes of ended) this.end(sessionId, changes.filter(isOpen));
    const turns = new Set(ended.flat().map(({ entry }) => entry.turnId));
    turns.delete(turnId);
    this.#endGoneOf(sessionId, turns);
  }

  /** What these turns had made and the latest has deleted would come back alone, once their other work is put back. */
  #endGoneOf(sessionId: string, turns: ReadonlySet<string>): void {
    for (const changes of byPlace(this.#parts.records.of(sessionId).changes).values()) {
      const open = changes.filter(isOpen);
      if (open.some(({ isOwnGone }) => isOwnGone) && changes.some(({ entry }) => turns.has(entry.turnId)))
        this.end(sessionId, open);
    }
  }

  /** Each with the changes of one file. Answers those that are undone. */
  async #findPutBack(sessionId: string, places: readonly (readonly Change[])[]): Promise<Change[][]> {
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const originals = await this.#parts.earlier.of(sessionId, places.flat());
    const states = places.flatMap((here) => {
      const [last, ...earlier] = here.toReversed();
      const present = last && contentIfReadable(last.location);
      if (!present) return [];
      const file = nameIn(folder, last);
      let without = originals.get(last)?.content;
      return earlier.flatMap((change, index) => {
        const { entry } = change;
        const original = originals.get(change)?.content;
        without = digestOf(without) === entry.digest ? original : withoutChange(entry, without, original);
        if (!without && index === 0 && takesBack(last, change, present)) without = present;
        return without ? { file, without, present, undone: here.slice(-index - 2) } : [];
      });
    });
    const inStash = (content: "without" | "present", some: typeof states) =>
      this.#parts.versions.putAside(
        folder,
        some.map((state) => ({ ...state, read: () => state[content] })),
        0,
      );
    const isBack = states.filter(({ without, present }) => without.equals(present));
    const found = [...isBack, ...(await inStash("present", await inStash("without", states)))];
    return found.map(({ undone }) => undone);
  }

  /** Without those that must go back together with another file that is not put back. Each has the changes of one file. */
  #withoutNeeded(sessionId: string, undone: readonly (readonly Change[])[]): readonly (readonly Change[])[] {
    const all = new Set(undone.flat());
    const open = this.#parts.records.of(sessionId).changes.filter(isOpen);
    const others = byPlace(open.filter((change) => !all.has(change)));
    const left = new Map([...others].filter(([, changes]) => !isAsBefore(changes)));
    return undone.filter((changes) => {
      const last = changes.at(-1);
      return !last || !goesOnWith(last, changes, left);
    });
  }

  /**
   * All files of the earlier turns of which this one has left any file as they had found it, or has brought back one that
   * they had taken away.
   */
  #placesPutBack(sessionId: string, turnId: string, undone: ReadonlySet<Change>): ReadonlySet<string> {
    const present = new Map(
      this.#parts.records
        .ofTurn(sessionId, turnId)
        .flatMap(({ location, entry }) =>
          entry.status === "deleted" ? [] : [[location, entry.digest] as const],
        ),
    );
    const { changes } = this.#parts.records.of(sessionId);
    const putBack = changes.filter((change) => {
      const digest = present.get(change.location);
      const { status } = change.entry;
      return digest && (status === "deleted" || undone.has(change) || digest === change.originalDigest);
    });
    const turns = new Set(putBack.map(({ entry }) => entry.turnId));
    turns.delete(turnId);
    return new Set(changes.flatMap(({ location, entry }) => (turns.has(entry.turnId) ? location : [])));
  }

  /**
   * What the user had in a file is back: ends the review of what has taken it away, and of what is not there any more. While a
   * turn is at work, it may only be back `forNow`. Answers whether no other change is left.
   */
  endTaken(
    sessionId: string,
    location: string,
    users: Change["originalDigest"],
    { forNow = false } = {},
  ): boolean {
    const { changes } = this.#parts.records.of(sessionId);
    const open = changes.filter((change) => change.location === location && isOpen(change));
    const present = contentIfReadable(location) ?? null;
    const isLeft = ({ entry }: Change) => !hasLines(entry) || isPartlyIn(entry, present);
    if (open.length > 0 && open[0]?.originalDigest !== users && open.some(isLeft)) return false;
    // A commit has these, perhaps on another branch. The user's lines in their place would pass for them.
    const committed = changes.filter(
      (change) =>
        change.location === location &&
        !change.isAccepted &&
        change.isSettled &&
        change.lastLook?.standing === "committed" &&
        !isLeft(change),
    );
    this.end(sessionId, [...open, ...committed]);
    for (const change of forNow ? open : [])
      Object.assign(change, { isAccepted: false, isSettled: true, wasBack: true });
    return true;
  }

  /** They stay with their turns. */
  end(sessionId: string, changes: readonly Change[]): void {
    for (const change of changes) {
      change.isAccepted = true;
      this.#parts.records.tell(sessionId, change, { isBack: true });
    }
    if (changes.length > 0) this.#parts.records.noteChange(sessionId);
  }

  /**
   * Follows files that have only got another place or name since, from the user or another conversation: else their changes could
   * neither be found nor taken back.
   */
  async followMoved(sessionId: string): Promise<void> {
    const { records, versions } = this.#parts;
    const folder = records.folderOf(sessionId) ?? "";
    const open = byPlace(records.of(sessionId).changes.filter(isOpen));
    const gone = [...open].flatMap(([place, changes]) => {
      // What the conversation itself has moved goes back by its own changes.
      const isOwnMove = changes.some(({ entry }) => entry.movedTo ?? entry.movedFrom);
      const last = changes.at(-1);
      return !isOwnMove && last?.entry.digest && isInsideFolder(folder, place) && !existsSync(place)
        ? last
        : [];
    });
    const [first] = gone;
    if (!first) return;
    const { turnId } = first.entry;
    const since = records.foldersOf(sessionId, turnId).workedSince ?? first.changedAt;
    const { revisionId, capturedAt } =
      versions.baselineOf(folder, turnId) ?? (await versions.baselineAt(folder, since, turnId)) ?? {};
    if (!revisionId) return;
    const touched = await versions.touchedSince(folder, revisionId, { capturedAt });
    // What the conversation has changed in its place has not come from elsewhere, though it may hold the same.
    const taken = new Set(open.keys());
    const digests = new Map<string, string | null>();
    for (const place of touched.map((file) => path.join(folder, file.path))) {
      if (taken.has(place) || !gone.some(({ location }) => isNamedAlike(place, location))) continue;
      await nextRound();
      const content = contentIfReadable(place);
      if (content?.length) digests.set(place, digestOf(content));
    }
    for (const { location, entry, changedAt } of gone) {
      // What was written later is another file with the same content.
      const isOld = (place: string) => (writtenAt(place) ?? 0) <= (changedAt || Number.POSITIVE_INFINITY);
      const [place, ...others] = [...digests.keys()].filter(
        (one) => digests.get(one) === entry.digest && isNamedAlike(one, location) && isOld(one),
      );
      if (!place || others.length > 0 || taken.has(place)) continue;
      taken.add(place);
      records.rename(sessionId, place, (change) => change.location === location);
    }
  }

  /**
   * What git has is not up for review, be it committed or fetched: to take that back is a matter of its history. Nor is what
   * a file lacks for now, as after a stash. What the disk and git hold decides that anew each time.
   */
  async endCommitted(sessionId: string): Promise<void> {
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const places = byPlace(this.#parts.records.of(sessionId).changes.filter(({ isAccepted }) => !isAccepted));
    const asked = [...places].flatMap(([place, changes]) => {
      // What one turn has left for the next is the assistant's, and what git had before was judged then.
      const begun = changes
        .filter(({ isSettled }) => !isSettled)
        .filter((change, index, unsettled) => !isNext(change, unsettled[index - 1]))
        // Git knows that by the other place, which is asked for too.
        .filter((change) => !isEditedMove(change));
      const readBefore = async ({ entry }: Change) => {
        const originals = await this.#parts.earlier.of(sessionId, begun);
        const contents = begun.map((change) => originals.get(change)?.content);
        // What a task had made is at the other place now, with all that the user has written there since.
        return entry.movedTo ? contents.slice(0, 1).filter((content) => content !== null) : contents;
      };
      return changes.flatMap((change) => {
        const { entry, isSettled: wasSettled = false } = change;
        if (entry.userWork === "between") return [];
        change.lastLook ??= {};
        return {
          ...{ change, wasSettled, lastLook: change.lastLook, hasLines: hasLines(entry) },
          file: nameIn(folder, change),
          read: () => contentIfReadable(place),
          readBefore: () => readBefore(change),
          changedAt: standsSince(place),
          since: this.#parts.records.foldersOf(sessionId, entry.turnId).workedSince ?? change.changedAt,
          standingIn: (committed: FileContent | undefined, present: FileContent) =>
            standingOf(entry, present, committed, wasSettled),
        };
      });
    });
    const settled = new Set((await this.#parts.versions.settled(folder, asked)).map(({ change }) => change));
    const all = [...places.values()].flat();
    // Where git did not answer, all stays as it was.
    const isFound = (change: Change) =>
      settled.has(change) || (change.isSettled && change.lastLook?.standing !== "open");
    const staying = withLinked(
      all.filter((change) => !isFound(change)),
      places,
    );
    const present = new Set(this.#parts.records.of(sessionId).changes);
    const turned = all.filter((change) => present.has(change) && isOpen(change) !== staying.has(change));
    for (const change of turned) {
      change.isSettled = !staying.has(change);
      this.#parts.records.tell(sessionId, change, { ...(change.isSettled && { isBack: true }) });
    }
    if (turned.length > 0) this.#parts.records.noteChange(sessionId);
    this.end(sessionId, [...findMovedOn(places)]);
  }

  /**
   * The user has had an earlier version back since then. Of the changes to its files, those are left that it has too, and what
   * they had rejected and have brought back waits for them again, also in the `foldersAgain` that stand where a task had moved
   * them. Answers the files that stand as an earlier reject has left them.
   */
  endRestored(sessionId: string, since: number, foldersAgain: readonly string[] = []): string[] {
    const { rejected } = this.#parts.records.of(sessionId);
    const isRestored = (place: string) =>
      foldersAgain.some((folder) => isFolderOrInside(folder, place)) ||
      (standsSince(place) ?? since) >= since - CLOCK_STEP_MS;
    const back = new Map<string, readonly RejectedChanges[]>();
    for (const [place, all] of [...rejected].filter(([place]) => isRestored(place))) {
      const present = digestOf(contentIfReadable(place));
      const count = all.findIndex(({ stood }) => stood === present) + 1;
      if (count === 0) continue;
      // Where several rejects followed each other, the later ones are undone with it.
      back.set(place, all.slice(0, count));
      rejected.set(place, all.slice(count));
    }
    this.#parts.records.reopen(
      sessionId,
      [...back.values()].flatMap((undone) => undone.flatMap(({ changes }) => changes)),
    );
    const open = this.#parts.records.of(sessionId).changes.filter(isOpen);
    for (const [place, changes] of byPlace(open)) {
      // What had been done there before the rejected changes stands below them again.
      if (back.has(place) || !isRestored(place)) continue;
      const present = digestOf(contentIfReadable(place));
      const left = changes.findLastIndex(({ entry }) => entry.digest === present);
      this.end(sessionId, changes.slice(left + 1));
    }
    return [...back].flatMap(([place, undone]) => (undone.at(-1)?.wasTakenBack ? place : []));
  }

  /**
   * Ends the review of files that hold again what they did before, whoever has put that back. Not while a turn is at work,
   * which may have moved them on.
   */
  async endAsBefore(sessionId: string): Promise<void> {
    const open = byPlace(this.#parts.records.of(sessionId).changes.filter(isOpen));
    const putBack: (readonly Change[])[] = [];
    for (const [place, changes] of open) {
      const [first, last] = [changes[0], changes.at(-1)];
      // A moved file goes back as a whole.
      if (changes.some(({ entry }) => entry.movedTo ?? entry.movedFrom)) {
        const { movedFrom = "", digest: left, leftAt } = last?.entry ?? {};
        const digest = last && isEditedMove(last) ? last.originalDigest : left;
        const both = [...(open.get(movedFrom) ?? []), ...changes];
        if (both.length !== 2 || !movedFrom || standsSince(place) !== null) continue;
        const isBack =
          leftAt === undefined
            ? digestOf(contentIfReadable(movedFrom)) === digest
            : writtenAt(movedFrom) === leftAt;
        if (isBack) this.end(sessionId, both);
        continue;
      }
      if (!first || !last) continue;
      // A clock's milliseconds are rounded down, and a file's time is not.
      const isUntouched = Math.floor(standsSince(place) ?? Number.POSITIVE_INFINITY) <= last.changedAt;
      // Most stand as they were left, and are not read. Of a large file no digest tells that a later turn has put it back.
      if (isUntouched && (first === last || last.entry.leftAt === undefined)) {
        // Another file that was open may have kept the review of this one from ending.
        if (isAsBefore(changes)) putBack.push(changes);
        continue;
      }
      const present = digestOf(contentIfReadable(place));
      const isAsLeft = present === last.entry.digest && (first === last || present === null);
      if (present === undefined) {
        const earlier = (await this.#parts.earlier.of(sessionId, [first])).get(first);
        if (await earlier?.isAt?.(place)) putBack.push(changes);
        continue;
      }
      if (isAsLeft) continue;
      if (first.originalDigest === undefined) await this.#readDigests(sessionId, [first]);
      if (present !== first.originalDigest) continue;
      if (present === last.entry.digest) putBack.push(changes);
      else this.endTaken(sessionId, place, present);
    }
    for (const changes of this.#withoutNeeded(sessionId, putBack))
      this.endTaken(sessionId, changes[0]?.location ?? "", changes[0]?.originalDigest);
  }

  /** Where several turns have changed a file, it takes the digests of all its states to say what is left of that. */
  async completeDigests(sessionId: string): Promise<void> {
    const open = byPlace(this.#parts.records.of(sessionId).changes.filter(({ isAccepted }) => !isAccepted));
    const unknown = [...open.values()].flatMap((changes) =>
      changes.length > 1 ? changes.filter(({ originalDigest }) => originalDigest === undefined) : [],
    );
    const unread = unknown.filter((change) => {
      const { movedTo, turnId } = change.entry;
      const target = open.get(movedTo ?? "")?.find(({ entry }) => entry.turnId === turnId);
      change.originalDigest = target && isEditedMove(target) ? target.originalDigest : target?.entry.digest;
      return change.originalDigest === undefined;
    });
    await this.#readDigests(sessionId, unread);
  }

  async #readDigests(sessionId: string, changes: readonly Change[]): Promise<void> {
    for (let from = 0; from < changes.length; from += READ_TOGETHER) {
      const some = changes.slice(from, from + READ_TOGETHER);
      for (const [change, { content }] of await this.#parts.earlier.of(sessionId, some))
        change.originalDigest = digestOf(content);
    }
  }
}
