import { existsSync } from "node:fs";
import path from "node:path";
import type { WorkspaceVersionBaseline } from "../../shared/records/index.ts";
import { distinct, fieldsOf, listOf } from "../../shared/values/index.ts";
import { isInsideFolder } from "../base/index.ts";
import type { ByHand, Doubt } from "./by-hand.ts";
import {
  type ChangingCall,
  callThatChanged,
  lastChangeOf,
  namesFile,
  readCommand,
  spellsOut,
  usersPartIn,
} from "./changing-call.ts";
import type { EarlierFiles } from "./earlier-files.ts";
import {
  type Change,
  type FileBefore,
  factsOf,
  isEditedMove,
  isNamedAlike,
  isOpen,
  NO_FILE,
  nameIn,
  textLeft,
} from "./file-change.ts";
import { digestOf, type FileContent, writtenAt } from "./file-content.ts";
import {
  contentIfReadable,
  type EndedWork,
  type FoundFile,
  findChangedFiles,
  MAX_TEXT_BYTES,
  type Search,
  type VersionFiles,
} from "./found-files.ts";
import { type Makers, UNCLEAR } from "./makers.ts";
import type { OthersWork } from "./others-work.ts";
import { isAtWorkIn, type OwnFiles } from "./own-files.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import type { Review } from "./review.ts";
import type { TypedLines } from "./typed-lines.ts";
import { isCopyOfIgnored, linesOfAll } from "./versions/index.ts";
import { workIn } from "./work-places.ts";

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly others: OthersWork;
  readonly earlier: EarlierFiles;
  readonly review: Review;
  readonly versions: VersionFiles;
  readonly byHand: ByHand;
  readonly typed: TypedLines;
  readonly ownFiles: Pick<OwnFiles, "findJobs" | "madeByJobs" | "note" | "workIn">;
}

/** So many of the changed files are compared with new ones. */
const MOST_EARLIER = 100;

type Judged = Pick<FoundFile, "location" | "userWork" | "after" | "movedFrom">;

/** Finds what commands, scripts and helpers have changed in a folder without a tool that names it. */
export class FolderChanges {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Answers the new files of which only the model knows whose they are. */
  async look(sessionId: string, folder: string, work: EndedWork): Promise<readonly string[]> {
    const { turnId, calls, isRunning, isBrokenOff, hasRunAlone = () => true } = work;
    // Others may go on to work meanwhile, and the turn's follows them.
    let heldAgainst: WorkspaceVersionBaseline | undefined;
    const baseline = () => {
      const found = this.#parts.versions.baselineOf(folder, turnId) ?? work.baseline();
      heldAgainst = found ? { ...found } : undefined;
      return found;
    };
    const startedAt = calls[0]?.startedAt ?? Date.now();
    const folders = this.#parts.records.foldersOf(sessionId, turnId);
    folders.noteWork(startedAt);
    const known = new Set(this.#parts.records.ofTurn(sessionId, turnId).map(({ location }) => location));
    await this.#noteBroughtBack(sessionId, folder, work);
    const hasJobMade = this.#parts.ownFiles.madeByJobs(folder, work);
    // Until the job writes there, a command that names the file and runs as it changes has done that.
    const isOfJob = (location: string, changedAt: number) => {
      const isJobs = hasJobMade(location, changedAt);
      if (isJobs === false) return false;
      const naming = this.#parts.makers
        .commandsAt(changedAt, folder)
        .filter((one) => one.turnId === turnId && namesFile(one, location));
      if (isJobs) return !naming.some((one) => one.beforeJobs.has(location));
      return naming.length > 0 ? false : null;
    };
    const { justSaved } = this.#parts.records.of(sessionId);
    const callOf: Search["callOf"] = (location, { wasThere, movedTo }) => {
      const changedAt = lastChangeOf(location);
      if (this.#parts.makers.isByHand(location, changedAt)) return undefined;
      const maker = this.#parts.makers.of(location, calls);
      const isAlone = hasRunAlone(location);
      if (isOfJob(location, changedAt) || (maker && maker !== turnId)) return undefined;
      if (isRunning && wasThere && calls.every(({ endedAt }) => changedAt > endedAt)) justSaved.add(location);
      if (isAlone === false) return undefined;
      if (isAlone === null || maker === null) return null;
      // Of a command that was still at work when another turn could not tell, its own end can.
      if (maker === UNCLEAR && !isRunning) return null;
      // Of a file that is gone only its folder tells, and there the user may have worked since.
      const isGone = isBrokenOff && wasThere && !movedTo && !existsSync(location);
      const seen = callThatChanged(location, maker ? { calls } : work);
      const running =
        seen === undefined && isGone ? calls.findLast(({ endedAt }) => endedAt < changedAt) : seen;
      const call = maker && !running ? calls.at(-1) : running;
      // At the turn's end, a call of another conversation's that only waits would seem to have been at work too.
      if (isRunning && call) this.#parts.makers.note(location, turnId);
      return call;
    };
    const isNamed = (location: string, call: ChangingCall) =>
      namesFile(call, location) || this.#parts.makers.isNamed(turnId, folder, location);
    const savedIn = (location: string) => work.saved?.get(nameIn(folder, { location }));
    // One that the command names, and that has changed more than once, may have been changed by both. To get its name is a change.
    const isDoubtful = ({ location, userWork, after, movedFrom }: Judged, call: ChangingCall) =>
      userWork === "unclear" ||
      (userWork === "perhaps" &&
        (movedFrom !== undefined ||
          (isNamed(location, call) &&
            savedIn(location)?.some(({ content }) => !after?.equals(content)) === true)));
    const doubts: Doubt[] = [];
    const rewritten: Doubt[] = [];
    const mayBeWork = workIn(folder, sessionId);
    await this.#completeChanges(
      sessionId,
      folder,
      { ...work, baseline },
      {
        isNamed,
        isItsWork: (location) =>
          mayBeWork(location) &&
          hasRunAlone(location) === true &&
          isOfJob(location, lastChangeOf(location)) !== true &&
          !this.#parts.makers.isByHand(location, lastChangeOf(location)),
        isDoubtful,
        doubt: (doubt) => doubts.push(doubt),
        hasMovedTo: (location) => Boolean(callOf(location, { wasThere: false })),
      },
    );
    if (!isRunning) this.#takeSayings(sessionId, work);
    const isUnknown = (location: string) =>
      !known.has(location) &&
      mayBeWork(location) &&
      !this.#parts.others.haveLeft(sessionId, location, { since: calls[0]?.startedAt });
    const noteBack = (location: string, users: Buffer) =>
      this.#parts.review.endTaken(sessionId, location, digestOf(users), { forNow: isRunning });
    const unclear: string[] = [];
    const leave: Search["leave"] = (location, { wasThere }) => {
      // Of one that the command names, the turn's end tells.
      if (!wasThere && !work.names(path.basename(location))) unclear.push(location);
      // Of one that was there, a later command of the turn may tell.
      if (!wasThere || !isRunning) this.#parts.records.of(sessionId).unclear.add(location);
      if (isRunning) this.#parts.records.of(sessionId).mixed.set(location, turnId);
      else if (this.#parts.makers.of(location, calls) !== null) this.#parts.makers.note(location, UNCLEAR);
    };
    const compareAgain: Search["compareAgain"] = async (location, findOthers, found) => {
      const change = this.#changeAt(sessionId, turnId, location);
      const after = contentIfReadable(location);
      if (!change || !after || digestOf(after) !== change.entry.digest) return;
      // Nobody has written to what only has another place.
      if (change.entry.movedFrom && !isEditedMove(change)) return;
      const facts = factsOf(change);
      const withOthers = async <Earlier extends FileBefore | undefined>(
        earlier: Earlier,
        ...more: readonly FileContent[]
      ) => {
        const begun = earlier?.content === undefined ? [] : [earlier.content, ...more];
        const others = await findOthers(begun, after);
        if (!others) return earlier;
        return others.content ? { content: others.content, mode: earlier?.mode } : null;
      };
      const original = await withOthers(facts.original, ...(found === undefined ? [] : [found]));
      const accepted = await withOthers(facts.accepted);
      const isSame = original === facts.original && accepted === facts.accepted;
      // Meanwhile a tool may have written there, or the user has taken the change back.
      if (isSame || !this.#parts.records.ofTurn(sessionId, turnId).includes(change)) return;
      // Nothing goes back to what nobody can tell from others' work.
      const isUnclear = accepted === null;
      const before = (isOpen(change) && accepted) || original;
      this.#parts.records.record(
        sessionId,
        {
          ...facts,
          ...((isUnclear || original === null) && { hasOthersLines: true }),
          original: isUnclear ? null : original,
          originalDigest: original === facts.original ? facts.originalDigest : digestOf(original?.content),
          ...{ accepted: accepted ?? undefined, before: isUnclear ? undefined : before?.content, after },
        },
        change,
      );
    };
    const mostOfJobs = (location: string) => {
      const changedAt = lastChangeOf(location);
      return isOfJob(location, changedAt) === null
        ? this.#parts.makers.mostOfJobs(changedAt, folder)
        : undefined;
    };
    const take = (file: FoundFile) => {
      const isUnclear = file.userWork === "unclear" && mostOfJobs(file.location) !== undefined;
      if (!file.wasThere && isUnclear) unclear.push(file.location);
      const { location, before, after, revision } = file;
      const call = calls.find(({ id }) => id === file.toolId);
      if (call && isDoubtful(file, call)) {
        const changedAt = lastChangeOf(location);
        doubts.push({ location, turnId, call, changedAt, before, revision, after, mayBeOfJob: isUnclear });
      }
      this.take(sessionId, turnId, file, { heldAgainst, isRunning });
    };
    const rest = await findChangedFiles(this.#parts.versions, folder, {
      ...{ ...work, baseline, begun: folders.workedSince ?? startedAt, outside: folders.outside },
      movedFolders: folders.movedFolders,
      ...{
        isUnknown,
        isRecorded: (location) => known.has(location),
        isUntouched: (location) => !hasOthersWord(this.#changeAt(sessionId, turnId, location)),
        isKnownMove: (from, to) => this.#changeAt(sessionId, turnId, to)?.entry.movedFrom === from,
        noteBack,
        compareAgain,
        callOf,
        isNamed,
        isInOthersHands: (location) => this.#parts.others.areAtWorkIn(sessionId, turnId, location),
        mostOfJobs,
        leave,
        see: async (locations, older) =>
          void rewritten.push(...(await this.#findRewritten(folder, locations, older, work))),
        follow: (from, to) =>
          this.#parts.records.follow(folder, turnId, { from, to, present: contentIfReadable(to) ?? null }),
        take,
      },
      isOwnTime: this.#parts.ownFiles.workIn(folder),
    });
    if (!isRunning) justSaved.clear();
    if (rest > 0) this.#recordRest(sessionId, turnId, folder, rest);
    await this.#clearOnlyMade(sessionId, folder, work);
    for (const { location, entry } of this.#parts.records.ofTurn(sessionId, turnId))
      if (entry.userWork === "perhaps" && calls.some(({ id }) => id === entry.toolId))
        this.#parts.typed.noteUnsure(
          location,
          Buffer.from(
            entry.diff.flatMap(({ type, content }) => (type === "add" ? (content ?? []) : [])).join("\n"),
          ),
        );
    const doubted = new Set(doubts.map(({ location }) => location));
    doubts.push(...rewritten.filter(({ location }) => !doubted.has(location)));
    if (!isBrokenOff && doubts.length > 0) {
      const jobs = this.#parts.ownFiles.findJobs().filter(isAtWorkIn(folder, doubts));
      const asked = (await this.#withEarlier(folder, doubts)).map((doubt) => ({
        ...doubt,
        saved: savedIn(doubt.location),
      }));
      this.#parts.byHand.ask(sessionId, asked, distinct(jobs.map(({ command }) => command)));
    }
    return unclear;
  }

  /**
   * The new files that were written to since an earlier command had left them there, perhaps by the user. Of a renamed one the turn's end
   * tells, and knows only when it last changed.
   */
  async #findRewritten(
    folder: string,
    locations: readonly string[],
    older: readonly string[],
    work: EndedWork,
  ): Promise<readonly Doubt[]> {
    const { typed, versions } = this.#parts;
    typed.followRenamed((location) => {
      const next = versions.nextNameOf(folder, nameIn(folder, { location }));
      return next && path.join(folder, next);
    });
    const rewritten: Doubt[] = [];
    let earlier: ReadonlyMap<string, FileContent | undefined> | undefined;
    for (const { location, before, after } of await typed.see(locations)) {
      const call = work.isRunning ? callThatChanged(location, work) : undefined;
      const mayBeTyped = call && usersPartIn(call, location) !== undefined;
      if (call && !mayBeTyped) typed.noteState(after);
      // Who has written there since it came there, nobody has seen. A tool may have done so last, before this look.
      const couldType = (one: ChangingCall) =>
        usersPartIn(one, location, call !== undefined) !== undefined &&
        !spellsOut(one, { before: null, after });
      if (work.isRunning && !before && (call ? [call] : work.calls).some(couldType)) {
        earlier ??= await this.#findEarlierTexts(folder, older, work);
        if (holdsLinesOf(after, location, earlier)) typed.noteUnsure(location, after);
      }
      if (!before || before.equals(after)) continue;
      if (!work.isRunning) typed.note(location, before, after);
      if (!mayBeTyped || spellsOut(call, { before, after })) continue;
      const { turnId } = work;
      const changedAt = lastChangeOf(location);
      rewritten.push({ location, turnId, call, changedAt, before, after, isOfLines: true });
    }
    if (!work.isRunning) typed.endSeen(locations);
    return rewritten;
  }

  /** What may have got another name, or was copied: the changed files as the turn has found them, and those that its command names. */
  async #findEarlierTexts(folder: string, older: readonly string[], { turnId, calls }: EndedWork) {
    const { versions } = this.#parts;
    const revision = versions.baselineOf(folder, turnId)?.revisionId;
    const files = older.slice(0, MOST_EARLIER);
    const stored = revision ? await versions.readFiles(folder, revision, files).catch(() => null) : null;
    const named = calls.flatMap(({ input }) => readCommand(fieldsOf(listOf(input)[0]), folder).files);
    return new Map<string, FileContent | undefined>([
      ...named.map((file) => [file, contentIfReadable(file)] as const),
      ...[...(stored ?? [])].map(([file, { content }]) => [file, content] as const),
    ]);
  }

  /** Where many files have changed, not all were compared. */
  async #withEarlier(folder: string, doubts: readonly Doubt[]): Promise<readonly Doubt[]> {
    const isUnread = ({ before, after }: Doubt) =>
      before === undefined && after && after.length <= MAX_TEXT_BYTES;
    const earlier = new Map<string, FileContent | undefined>();
    for (const id of distinct(doubts.flatMap((doubt) => (isUnread(doubt) && doubt.revision) || []))) {
      const files = doubts.filter((doubt) => isUnread(doubt) && doubt.revision === id);
      const names = files.map((doubt) => nameIn(folder, doubt));
      for (const [name, { content }] of await this.#parts.versions.readFiles(folder, id, names))
        earlier.set(path.join(folder, name), content);
    }
    return doubts.map((doubt) =>
      isUnread(doubt) ? { ...doubt, before: earlier.get(doubt.location) } : doubt,
    );
  }

  take(
    sessionId: string,
    turnId: string,
    { wasThere, isBack, revision, formerPlace, ...file }: FoundFile,
    {
      heldAgainst,
      isRunning = false,
    }: {
      readonly heldAgainst: WorkspaceVersionBaseline | undefined;
      readonly isRunning?: boolean | undefined;
    },
  ): void {
    if (file.after === undefined)
      this.#parts.ownFiles.note(file.location, { wasThere: wasThere || file.movedFrom !== undefined });
    for (const change of this.#parts.records.ofTurn(sessionId, turnId)) {
      if (change.location !== formerPlace) continue;
      this.#parts.records.drop(sessionId, change);
      this.#parts.records.tell(sessionId, change, { isBack: true });
    }
    const content = isRunning && file.before ? { content: file.before } : {};
    // No version holds what git has put together.
    const whole = !revision && file.before ? { content: file.before } : null;
    const { mode, revisionId, capturedAt } = heldAgainst ?? {};
    // Copies of ignored files, and versions without git, do not follow what others write during the turn.
    const lacksWork =
      (mode === "local" || revision !== revisionId) &&
      this.#parts.others.changesAt(sessionId, file.location, capturedAt).length > 0;
    this.#parts.records.record(
      sessionId,
      {
        ...file,
        turnId,
        originalDigest: wasThere && !isBack ? file.before && digestOf(file.before) : null,
        original: !wasThere ? NO_FILE : revision && !lacksWork ? { revision, ...content } : whole,
      },
      this.#changeAt(sessionId, turnId, file.location),
    );
  }

  #changeAt(sessionId: string, turnId: string, location: string): Change | undefined {
    return this.#parts.records.ofTurn(sessionId, turnId).find((change) => change.location === location);
  }

  /** A command may have written to a file of the turn after it was recorded. */
  async #completeChanges(
    sessionId: string,
    folder: string,
    work: EndedWork,
    {
      isItsWork,
      hasMovedTo,
      isNamed,
      isDoubtful,
      doubt,
    }: Record<"isItsWork" | "hasMovedTo", (location: string) => boolean> &
      Pick<Search, "isNamed"> & {
        isDoubtful(file: Judged, call: ChangingCall): boolean;
        doubt(one: Doubt): void;
      },
  ): Promise<void> {
    const differing = this.#parts.records.ofTurn(sessionId, work.turnId).flatMap((change) => {
      const { location, entry } = change;
      // Of what stands elsewhere, the files that were held for the command tell.
      if (work.isRunning && !isInsideFolder(folder, location)) return [];
      const call = callThatChanged(location, work);
      // A moved photo was not read, and need not be now.
      const isAsLeft = entry.leftAt !== undefined && entry.leftAt === writtenAt(location);
      const after = call && !isAsLeft && isItsWork(location) ? contentIfReadable(location) : undefined;
      return !call || after === undefined || digestOf(after) === entry.digest ? [] : { change, call, after };
    });
    const gone = differing.flatMap(({ change, after }) => (after === null ? change : []));
    const places = await this.#findElsewhere(folder, work, gone);
    // Somebody else has given it another name: to bring it back under the old one would leave two.
    const changed = differing.filter(({ change }) => {
      const place = places.get(change);
      if (place !== null) return !place || hasMovedTo(place);
      this.#parts.records.drop(sessionId, change);
      this.#parts.records.tell(sessionId, change, { isBack: true });
      return false;
    });
    const present = changed.map(({ change, after }) => ({ change, ...presentIn(folder, change, after) }));
    // What is in a stash comes back with it.
    const { workedSince = 0 } = this.#parts.records.foldersOf(sessionId, work.turnId);
    const found = await this.#parts.versions.putAside(folder, present, workedSince);
    const aside = new Set(found.map(({ change }) => change));
    const asFound = await this.#findAsFound(folder, work, changed);
    const wholes = changed.length > 0 ? await this.#parts.versions.findAside(folder, workedSince) : undefined;
    for (const { change, call, after: standing } of changed) {
      const { rewritten } = change;
      const readWhole = wholes?.get(nameIn(folder, change));
      const after = readWhole ? await readWhole().catch(() => standing) : standing;
      if (aside.has(change) || digestOf(after) === change.entry.digest) continue;
      if (asFound.has(change)) {
        this.#parts.records.drop(sessionId, change);
        this.#parts.records.tell(sessionId, change, { isUndone: true });
        continue;
      }
      const facts = factsOf(change);
      const original = (await this.#parts.earlier.of(sessionId, [change])).get(change);
      // Lines of what git ignores would be stored with the turn.
      const before = isCopyOfIgnored(change.entry.revision) ? undefined : (facts.accepted ?? original);
      // Nothing is left of a change whose file holds again what it did.
      const originalDigest = facts.originalDigest ?? digestOf(original?.content);
      // The turn's own work is in there too.
      const { location, entry } = change;
      const users =
        after !== null && !rewritten && !spellsOut(call, { before: before?.content, after })
          ? usersPartIn(call, location, isNamed(location, call))
          : undefined;
      if (isDoubtful({ location, userWork: users, after }, call)) {
        const left = textLeft(entry) ?? undefined;
        const { turnId } = work;
        doubt({
          location,
          turnId,
          call,
          changedAt: lastChangeOf(location),
          before: left,
          after,
          former: change,
        });
      }
      this.#parts.records.record(sessionId, {
        ...facts,
        ...(users && { userWork: facts.userWork ?? "perhaps" }),
        ...{ originalDigest, toolId: call.id, before: before?.content, after },
      });
    }
  }

  /** In what only tasks have written so far, as a PDF that a script makes anew, nothing speaks for a part of the user's. */
  async #clearOnlyMade(sessionId: string, folder: string, { turnId, calls }: EndedWork): Promise<void> {
    const { records, others, versions } = this.#parts;
    const perhapsUsers = records
      .ofTurn(sessionId, turnId)
      .filter(
        ({ entry, location }) =>
          entry.userWork === "perhaps" &&
          calls.some(({ id }) => id === entry.toolId) &&
          !others.areAtWorkIn(sessionId, turnId, location),
      );
    const formerNameOf = ({ location, entry }: Change) =>
      nameIn(folder, { location: entry.movedFrom ?? location });
    const made = await versions.findOnlyMade(folder, turnId, perhapsUsers.map(formerNameOf));
    // Meanwhile one may have been recorded anew, or taken back.
    for (const change of records.ofTurn(sessionId, turnId)) {
      if (!perhapsUsers.includes(change) || !made.has(formerNameOf(change))) continue;
      const { userWork: _, ...entry } = change.entry;
      records.noteChange(sessionId);
      records.tell(sessionId, Object.assign(change, { entry }));
    }
  }

  /** A command tells only at its end which pictures it has made, and they were recorded by then. */
  #takeSayings(sessionId: string, { turnId, calls }: EndedWork): void {
    for (const change of this.#parts.records.ofTurn(sessionId, turnId)) {
      const { userWork, toolId, status, ...entry } = change.entry;
      // Of one that it was given by name, it was known from the start.
      const isNamed = calls.some(
        ({ id, input, saying }) =>
          id === toolId &&
          namesFile({ input, ...(saying && { saying }) }, change.location) &&
          !namesFile({ input }, change.location),
      );
      if (userWork !== "unclear" || !isNamed) continue;
      const known = { ...entry, toolId, status, ...(status !== "added" && { userWork: "perhaps" as const }) };
      this.#parts.records.noteChange(sessionId);
      this.#parts.records.tell(sessionId, Object.assign(change, { entry: known }));
    }
  }

  /** Those whose file holds again what the turn has found there, as when a stash around its work has come back. */
  async #findAsFound(
    folder: string,
    { baseline }: Pick<EndedWork, "baseline">,
    changed: readonly { readonly change: Change; readonly after: FileContent }[],
  ): Promise<ReadonlySet<Change>> {
    // What the user has accepted or written meanwhile would be gone without a word.
    const whole = changed.filter(({ change, after }) => after && !change.rewritten && !change.accepted);
    const { revisionId } = (whole.length > 0 && baseline()) || {};
    if (!revisionId) return new Set();
    const names = whole.map(({ change }) => nameIn(folder, change));
    const found = await this.#parts.versions.readFiles(folder, revisionId, names).catch(() => null);
    const isAsFound = ({ change, after }: (typeof whole)[number]) =>
      digestOf(found?.get(nameIn(folder, change))?.content) === digestOf(after);
    return new Set(whole.filter(isAsFound).map(({ change }) => change));
  }

  /** The new places of files that are gone, which hold what the turn had left in them. Null where git has taken one away. */
  async #findElsewhere(
    folder: string,
    { baseline }: Pick<EndedWork, "baseline">,
    gone: readonly Change[],
  ): Promise<ReadonlyMap<Change, string | null>> {
    const { revisionId, capturedAt = 0 } = (gone.length > 0 && baseline()) || {};
    if (!revisionId) return new Map();
    const { versions } = this.#parts;
    const different = await versions.touchedSince(folder, revisionId, { capturedAt });
    const kept = new Set(different.flatMap((file) => (file.wasThere ? path.join(folder, file.path) : [])));
    const added = different.flatMap((file) => (file.wasThere ? [] : path.join(folder, file.path)));
    const brought = new Set(
      different.flatMap(({ path: place, inGit, heldAs, isRenamedByGit }) => [
        ...(inGit === "brought" ? [path.join(folder, place)] : []),
        ...(heldAs && isRenamedByGit ? [path.join(folder, heldAs)] : []),
      ]),
    );
    const found = gone.flatMap((change): [Change, string | null][] => {
      const { location, entry } = change;
      // What was written under a name that a file had on its way has gone on with it.
      const isPassed =
        !kept.has(location) && versions.nextNameOf(folder, nameIn(folder, change)) !== undefined;
      if (brought.has(location) || isPassed) return [[change, null]];
      const place = added.find(
        (one) => isNamedAlike(one, location) && digestOf(contentIfReadable(one)) === entry.digest,
      );
      return place ? [[change, place]] : [];
    });
    return new Map(found);
  }

  /**
   * What git had put aside and has given back now is still the work of the turn that had done it, and goes back to before that:
   * lines of the user's may have come along.
   */
  async #noteBroughtBack(sessionId: string, folder: string, work: EndedWork): Promise<void> {
    const away = this.#parts.records
      .of(sessionId)
      .changes.filter(
        ({ isSettled, lastLook, location }) =>
          isSettled && lastLook?.standing !== "committed" && callThatChanged(location, work) !== undefined,
      );
    if (away.length === 0) return;
    await this.#parts.review.endCommitted(sessionId);
    const back = away
      .filter(isOpen)
      .map((change) => ({ change, ...presentIn(folder, change, contentIfReadable(change.location)) }));
    const asLeft = back.filter(({ change, read }) => digestOf(read()) === change.entry.digest);
    for (const { change } of [...asLeft, ...(await this.#parts.versions.heldByGit(folder, back))])
      this.#parts.makers.note(change.location, change.entry.turnId);
  }

  /** Stands for the files that are not named, so that nobody takes the list for complete. */
  #recordRest(sessionId: string, turnId: string, folder: string, count: number): void {
    const rest = path.join(folder, `+${count}`);
    const unknown = { original: null, originalDigest: undefined, before: undefined, after: undefined };
    this.#parts.records.record(sessionId, { ...unknown, turnId, toolId: "", location: rest });
  }
}

/** Whether a text has something of another one. */
function holdsLinesOf(
  text: Buffer,
  location: string,
  others: ReadonlyMap<string, FileContent | undefined>,
): boolean {
  const lines = linesOfAll([...others].flatMap(([file, content]) => (file !== location && content) || []));
  return [...linesOfAll([text]).keys()].some((line) => lines.has(line));
}

/** Whether the user has written to the file in between, or accepted it and it has changed since. */
const hasOthersWord = (change: Change | undefined): boolean =>
  change?.rewritten !== undefined ||
  change?.entry.userWork === "between" ||
  (change?.accepted !== undefined && digestOf(change.accepted.content) !== change.entry.digest);

const presentIn = (folder: string, change: Change, content: FileContent | undefined) => ({
  file: nameIn(folder, change),
  read: () => content,
});
