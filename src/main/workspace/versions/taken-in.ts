/* What of the user's own work is somewhere else after a command than where they had left it: in a commit, or in a stash. */
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct, shorten } from "../../../shared/values/index.ts";
import { decodeText, looksLikeText } from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { mergeSurely, mergeTexts, replacementsIn } from "../merge.ts";
import { type FileState, ownWorkOn } from "../own-lines.ts";
import { mapFew } from "./disk.ts";
import { nameSome, withoutPrivate } from "./lost-files.ts";
import { findOpenWork, NO_TURNS, type OpenFile, type OthersChange, type TurnsSources } from "./open-work.ts";
import { readPassedOver } from "./past-contents.ts";
import { type Asked, idsOf, type Made, type RepositoryCopies, type ReturnedStash } from "./repository.ts";
import type { FindAtWork } from "./sent-work.ts";
import type { Committed, FormerlyStaged, StagedByGit } from "./staged-files.ts";
import type { StoredFiles, VersionStore } from "./store.ts";
import { findTakenOver, type TakenOver } from "./taken-over.ts";
import { gitIn, type OpenBeforeStash, printStash, wordInShell } from "./unfinished.ts";

/** So much of a commit's id tells it from others. */
const NAMED_LETTERS = 12;
/** So many lines, and places in files, are told for the model to compare them. */
const SHOWN = 3;
const SHOWN_LETTERS = 160;
/** So many earlier changes of a file are looked at. */
const MOST_REVERTED = 50;

/** What others have made of a file on which a turn works. */
export interface SavedBeside {
  /** Relative to the workspace. */
  readonly file: string;
  readonly made: Buffer;
  /** What they had made it of: undefined for the file as the turn has found it, null where nobody knows. */
  readonly from: Buffer | null | undefined;
}

/**
 * Whose work a file's content is, where a conversation is known to have left it so: `from` is what it was made of, null for no file
 * and undefined where nobody knows.
 */
export type WhoseIs = (
  file: string,
  made: Buffer,
  from: Buffer | null | undefined,
) => "own" | "another conversation's" | undefined;

/** A file that a commit has with work that isn't the conversation's own. */
export interface TakenIn {
  /** By its place in the workspace. */
  readonly file: string;
  /** Another conversation has left it so. The user may have a part in it all the same. */
  readonly isOfConversation: boolean;
  readonly mayBeUsers: boolean;
  /** Nobody knows whether it is the conversation's own after all. */
  readonly isUnclear: boolean;
  /** What the conversation can tell that by. */
  readonly takenOver: readonly TakenOver[];
  /** Nothing that the commit has changed in it is the conversation's own. */
  readonly isWhole: boolean;
  /** Else they had changed it, and staged nothing of that. */
  readonly wasStaged: boolean;
  /** It is new there, and may be anybody's. */
  readonly mayHoldSecrets: boolean;
  /** What the commit would have without that, null for no such file. Undefined where the lines don't tell. */
  readonly without: Buffer | null | undefined;
  /** What they had staged, on top of that. Undefined where it is what the commit has, or the lines don't tell. */
  readonly restaged?: Buffer | undefined;
}

/** What a repository holds after a command. */
export interface Displaced {
  /** Its place in the workspace. */
  readonly folder: string;
  readonly files: readonly TakenIn[];
  /** The commit, and the same without that work; empty where there is none. */
  readonly last: string;
  /** What was the last commit before it; empty where it is the first. */
  readonly before: string;
  readonly instead: string;
  /** Git is in the middle of something, or has made it from others' commits: nobody is to make it anew. */
  readonly isReplay: boolean;
  /** From this, what they had staged can be staged again on top of the latter; empty where it is staged then. */
  readonly restaged: string;
  /** The commit to which the branch can go back, for the work to be committed anew; empty where another way is better. */
  readonly parent: string;
  /** Where there are several, those that have brought it, the oldest first. */
  readonly parts: readonly { readonly id: string; readonly files: readonly string[] }[];
}

/** What the user had staged in a repository, and nothing in git has any more. */
export interface Unstaged {
  readonly folder: string;
  /** From this they can be staged again. */
  readonly tree: string;
  readonly files: readonly {
    /** Its place in the workspace. */
    readonly file: string;
    /** The id of what they had staged; empty where they had taken the file away. */
    readonly staged: string;
    /** The id of what the last commit had by then; empty for no file. */
    readonly committed: string;
    /** Not where commits have changed the same lines since. */
    readonly isInTree: boolean;
  }[];
}

/** One of the user's own that a command has brought into the files. */
export interface PoppedStash extends ReturnedStash {
  /** The place of its repository. */
  readonly folder: string;
}

interface Commit extends Committed {
  /** The last commit as the turn began, or what git had put together by then for a merge that was open. */
  readonly begun: string;
  /** The last commit as this one was made. A command may have changed to it, or amended it. */
  readonly parent: string;
  /** As its repository names them. */
  readonly files: ReadonlySet<string>;
  /** Those with passwords or keys, by their places in the workspace. */
  readonly secret: ReadonlySet<string>;
  /** Its id: something else may have been checked out since. */
  readonly last: string;
  /** The commits that were there before the command, and to which the one of the turn's start did not lead. */
  readonly had: readonly string[];
}

/** How a turn has found the workspace. */
interface Found extends TurnsSources {
  readonly store: VersionStore;
  readonly files: StoredFiles;
  readonly saved: readonly SavedBeside[];
  readonly whoseIs: WhoseIs;
}

/** What somebody has made of a file, and of what. Null where nobody knows. */
interface Step {
  readonly made: string;
  readonly from: string | null;
  /** Where nobody knows, what others have changed on the way there, if that is known. */
  readonly changes?: readonly OthersChange[] | undefined;
  /** Made by turns of other conversations. */
  readonly isTurns?: boolean | undefined;
  /** What it would be with the work of turns alone, where somebody else has a part in it. */
  readonly withTurns?: string | undefined;
}

/** The ids of a file's contents. */
interface Changed {
  readonly now: string;
  /** In the last commit as this one was made, and as the command began. */
  readonly before: string;
  readonly earlier: string;
  /** In other commits that were there by then: a revert, pick or merge may bring that back. */
  readonly had: readonly string[];
  readonly steps: readonly Step[];
}

/** Those of a commit's files that have work of the user's with it that the commit before had not. */
export async function findTakenIn(
  found: Found | null,
  repository: RepositoryCopies,
  { folder, former, begun, parent, open: merge, files, last, had, staged, stagedThen, secret }: Commit,
  readPresent: (file: string) => Promise<Buffer | null>,
): Promise<TakenIn[]> {
  const { stored = new Map() } = found?.files ?? {};
  const saved = new Map(found?.saved.map((one) => [one.file, one]));
  // Before the first commit nothing has changed since the last one.
  const isKnown = (file: string) =>
    staged.has(file) || secret.has(file) || (former && (stored.has(file) || saved.has(file)));
  const named = [...files].flatMap((name) => {
    const file = path.posix.join(folder, name);
    return isKnown(file) && !merge?.conflicts.has(file) ? { name, file } : [];
  });
  const nameOf = (file: string) => path.posix.relative(folder, file);
  const begunAt = begun || former;
  const trees = [last, parent, former, begunAt];
  // Without a commit, git would take the name for one in the index.
  const ids = await repository.idsAt(
    named.flatMap(({ name }) => trees.map((tree) => (tree ? `${tree}:${name}` : ""))),
  );
  const contents = new Map<string, Buffer>([["", Buffer.alloc(0)]]);
  const idOf = async (content: Buffer) => {
    const [id = ""] = await idsOf(content);
    contents.set(id, content);
    return id;
  };
  const standing = named.flatMap(({ file }, index) => {
    const own = ids.slice(trees.length * index, trees.length * (index + 1));
    const [now = "", before = "", earlier = "", committed = ""] = own;
    const digest: string = stored.get(file)?.digest ?? "";
    // What the user has only deleted, and not staged, is in no version.
    return now || staged.has(file) ? { file, now, before, earlier, committed, digest } : [];
  });
  const findSteps = async (files: readonly OpenFile[]) => {
    const findCommitted = (places: readonly string[]) =>
      repository.idsAt(places.map((place) => (begunAt ? `${begunAt}:${nameOf(place)}` : "")));
    const open = [...(await findOpenWork(found ?? NO_TURNS, repository, files, findCommitted)).values()];
    const steps = await mapFew(open, async ({ file, made, committed, from, withTurns, ...rest }) => {
      const step: Step = { made, from: from === undefined ? committed : from && (await idOf(from)), ...rest };
      return [file, { ...step, withTurns: withTurns && (await idOf(withTurns)) }] as const;
    });
    return new Map(steps);
  };
  const open = await findSteps(
    standing.flatMap(({ file, committed, digest }) =>
      digest && committed !== digest ? { file, made: digest, committed } : [],
    ),
  );
  // They may have staged the conversation's own work.
  const inIndex = await findSteps(
    [...staged].map(([file, [committed, made]]) => ({ file, made, committed })),
  );
  const passedOver = found && standing.length > 0 ? await readPassedOver(found.store) : undefined;
  const changed: (Omit<Changed, "had"> & { readonly file: string })[] = [];
  for (const one of standing) {
    const { file, digest } = one;
    const beside = saved.get(file);
    const isNew = !one.before && !one.earlier;
    const from = beside?.from ? await idOf(beside.from) : beside?.from === null ? null : digest;
    const steps = [
      // Somebody may have put it back.
      ...(passedOver?.get(file)?.map((one) => ({ made: one.saved, from: one.from })) ?? []),
      ...(beside ? [{ made: await idOf(beside.made), from }] : []),
      ...(isNew && secret.has(file) ? [{ made: one.now, from: "" }] : []),
      ...[open.get(file) ?? []].flat(),
      // What stands in the file was mostly made on top of it, and lines that touch have to go together.
      ...[inIndex.get(file) ?? []].flat(),
    ].filter(({ made, from }) => made !== from);
    if (steps.length > 0) changed.push({ ...one, steps });
  }
  const hadOf = await mapFew(changed, async ({ file }) =>
    distinct(await repository.idsAt(had.map((id) => `${id}:${nameOf(file)}`))),
  );
  const asked = distinct(
    changed.flatMap(({ now, before, earlier, steps }, index) => [
      ...[now, before, earlier, ...(hadOf[index] ?? [])],
      ...steps.flatMap(({ made, from }) => [made, from ?? ""]),
    ]),
  ).filter((id) => !contents.has(id));
  const [committed, versioned] = await Promise.all([repository.read(asked), found?.read(asked)]);
  for (const [id, content] of [...(versioned ?? []), ...committed]) contents.set(id, content);
  let earlier: ReturnType<RepositoryCopies["changesUpTo"]> | undefined;
  const taken: TakenIn[] = [];
  for (const [index, { steps: all, ...one }] of changed.entries()) {
    // To compare the lines of a thousand files would hold up the main process.
    await nextRound();
    const { file } = one;
    const indexed = inIndex.get(file);
    const had = hadOf[index] ?? [];
    const read = () => readPresent(file);
    // Of what several have open in a file, the commit may have the turns' part alone.
    const isWithoutUsers = async ({ made, withTurns, isTurns }: Step) => {
      if (withTurns === undefined || isTurns) return isTurns;
      const users = { ...one, had, steps: [{ made, from: withTurns }] };
      return (await takeOut(contents, users, read)).without === "nothing" || isTurns;
    };
    const told = await mapFew(all, async (step) => ({ ...step, isTurns: await isWithoutUsers(step) }));
    const steps = told.flatMap((step) => {
      const content = contents.get(step.made);
      const base = step.from === "" ? null : contents.get(step.from ?? "unknown");
      const whose = content && !indexed ? found?.whoseIs(file, content, base) : undefined;
      // A password is named whoever wrote it.
      const isOfConversation = whose === "another conversation's" || step.isTurns === true;
      return whose === "own" && !secret.has(file) ? [] : { ...step, isOfConversation };
    });
    const taking = await takeOut(contents, { ...one, steps, had }, read);
    const { takenOver } = taking;
    let mayBeGits = false;
    if (Buffer.isBuffer(taking.without) && parent && !secret.has(file)) {
      earlier ??= repository.changesUpTo(parent);
      const made = (await earlier).get(nameOf(file))?.slice(0, MOST_REVERTED) ?? [];
      mayBeGits = await lacksReverted(repository, made, one, taking.without);
    }
    const without = mayBeGits ? "unclear" : taking.without;
    // Of a project of its own, which may be staged as well, there is no content here.
    if (without === "nothing" && (!indexed || contents.has(indexed.made))) continue;
    const isNew = !one.before && Buffer.isBuffer(without) && without.length === 0;
    const [from, made] = indexed?.made
      ? [indexed.from ?? "unknown", indexed.made].map((id) => contents.get(id))
      : [];
    const restaged =
      from && made && Buffer.isBuffer(without) ? changeOn(without, { from, had: made }) : undefined;
    const isStaged = restaged && contents.get(one.now)?.equals(restaged);
    taken.push({
      file,
      isOfConversation: steps.every(({ isOfConversation }) => isOfConversation),
      mayBeUsers: steps.some(({ isTurns }) => !isTurns),
      isUnclear:
        steps.every(({ isOfConversation, isTurns }) => isOfConversation && isTurns !== false) ||
        (without === "unclear" &&
          (mayBeGits ||
            (takenOver.length > 0 && !takenOver.some(({ isSure }) => isSure)) ||
            steps.some(({ from }) => from === null))),
      takenOver,
      isWhole: Buffer.isBuffer(without) && contents.get(one.before)?.equals(without) === true,
      // The assistant may have settled a conflict in what they had staged.
      wasStaged: indexed !== undefined || stagedThen.get(file) === one.now,
      mayHoldSecrets: !one.before && secret.has(file),
      without: isNew ? null : Buffer.isBuffer(without) ? without : undefined,
      restaged: isStaged ? undefined : restaged,
    });
  }
  return taken;
}

/**
 * Those of the files that stood with work of the user's as the turn began which no commit has, whether they had staged it or not.
 * `begun` is what the last commit had then: the turn may have switched to another branch.
 */
export async function findOpen(
  found: TurnsSources & Pick<Found, "files">,
  repository: RepositoryCopies,
  { committed, begun }: Record<"committed" | "begun", ReadonlyMap<string, string>>,
  isAsked: (file: string) => boolean,
): Promise<string[]> {
  const changed = [...found.files.stored].flatMap(([file, { digest }]) => {
    const last = committed.get(file) ?? "";
    const isOpen = last !== digest && begun.get(file) !== digest;
    return isOpen && isAsked(file) ? { file, made: digest, committed: last } : [];
  });
  const open = await findOpenWork(found, repository, changed, async (places) =>
    places.map((place) => committed.get(place) ?? ""),
  );
  return [...open.values()].flatMap(({ file, isTurns }) => (isTurns ? [] : file));
}

/**
 * What has to be staged again for the user to have their index back, with whatever was committed there since. Undefined where
 * the lines don't tell that. None as long as commits and stashes have all of it.
 */
export async function findUnstaged(
  repository: RepositoryCopies,
  replaced: readonly Asked<FormerlyStaged>[],
): Promise<ReadonlyMap<Asked<FormerlyStaged>, Buffer | null | undefined>> {
  const unstaged = new Map<Asked<FormerlyStaged>, Buffer | null | undefined>();
  if (await repository.hasAll(replaced.flatMap(({ staged }) => staged || []))) return unstaged;
  const present = await repository.idsAt(replaced.map(({ file }) => `HEAD:${file}`));
  const ids = replaced.flatMap(({ staged, committed }) => [staged, committed]);
  const contents = new Map([
    ["", Buffer.alloc(0)],
    ...(await repository.read(
      distinct([...ids, ...replaced.flatMap(({ now }) => now ?? []), ...present]).filter(Boolean),
    )),
  ]);
  for (const [index, one] of replaced.entries()) {
    await nextRound();
    const last = present[index] ?? "";
    const now = one.now ?? last;
    const [had, from, standing, base] = [one.staged, one.committed, now, last].map((id) => contents.get(id));
    if (!had || !from || !standing || !base || now === one.staged) continue;
    // A command may have staged more on top of it, or committed that.
    if (one.staged && hasChange(standing, { from, had })) continue;
    if (last === one.committed) unstaged.set(one, one.staged ? had : null);
    else if (one.staged) unstaged.set(one, changeOn(base, { from, had }));
  }
  return unstaged;
}

/** What somebody had staged, and what the last commit had by then. */
interface StagedChange {
  readonly from: Buffer;
  readonly had: Buffer;
}

/** Whether a text has all lines that the change had brought, and none in their place that it had taken away. */
function hasChange(text: Buffer, { from, had }: StagedChange): boolean {
  const [lines = [], ...others] = [had, from, text].map((one) => one.toString("latin1").split(/\r?\n/));
  const [own, later] = others.map((other) => replacementsIn(lines, other));
  if (!own || !later) return false;
  return own.every((change) =>
    later.every((next) => {
      if (next.to < change.from || next.from > change.to) return true;
      const isBeside = next.to <= change.from || next.from >= change.to;
      return isBeside && !change.lines.some((line) => next.lines.includes(line));
    }),
  );
}

/** The text with exactly that change. Undefined where it has a part of it already, or other lines in its place. */
function changeOn(text: Buffer, { from, had }: StagedChange): Buffer | undefined {
  if (text.equals(from)) return had;
  const changed = mergeTexts(from, text, had);
  if (!changed) return undefined;
  const counts = [from, had, text, changed].map(countLines);
  const isExact = distinct(counts.flatMap((lines) => [...lines.keys()])).every((line) => {
    const [before = 0, after = 0, found = 0, made = 0] = counts.map((lines) => lines.get(line) ?? 0);
    // Where both have brought a line, it may be the same one.
    const isTwice = before === 0 && after > 0 && found > 0;
    return made - found === after - before && !isTwice;
  });
  return isExact ? changed : undefined;
}

interface TakenOut {
  /** The content without what the steps have brought. */
  readonly without: Buffer | "nothing" | "unclear";
  /** What of it can't be taken out. Empty for what is no text, too. */
  readonly takenOver: readonly TakenOver[];
}

async function takeOut(
  contents: ReadonlyMap<string, Buffer>,
  { now, before, earlier, had, steps }: Changed,
  readPresent: () => Promise<Buffer | null>,
): Promise<TakenOut> {
  const [whole, parent, former] = [now, before, earlier].map((id) => contents.get(id));
  if (!whole || !parent || !former) return { without: "nothing", takenOver: [] };
  const known = distinct([parent, former, ...had.flatMap((id) => contents.get(id) ?? [])]);
  let rest = whole;
  // Of what is no text, nobody can tell.
  const isText = looksLikeText(decodeText(whole));
  let isUnclear = false;
  const takenOver: TakenOver[] = [];
  for (const { made, from, changes } of steps) {
    const content = contents.get(made);
    const base = from === null ? null : contents.get(from);
    if (!content || base === undefined) continue;
    const without = (text: Buffer, mergeIn = mergeSurely) =>
      base && (text.equals(content) ? base : mergeIn(content, text, base));
    const states: readonly FileState[] = [
      { content, by: "others" },
      { content: rest, by: "own" },
    ];
    // The turn may have changed a name in their lines as well.
    const next = without(rest) ?? (base && ownWorkOn(base, states));
    // A rebase makes commits anew that were there before the command.
    const wasIn = known.filter((text) => !(without(text, mergeTexts) ?? text).equals(text));
    const isWholeIn = wasIn.some((text) => base && hasChange(text, { from: base, had: content }));
    if (next && (isWholeIn || next.equals(rest))) continue;
    // What a merge or pick has brought stands there together with lines of theirs.
    if (next && wasIn.length > 0) {
      isUnclear = true;
      continue;
    }
    const present = await readPresent();
    if (next && (!isText || !present || present.equals(rest))) {
      rest = next;
      continue;
    }
    const theirs: readonly OthersChange[] = base
      ? [{ made: content, from: base }]
      : (changes ?? [{ made: content, from: Buffer.alloc(0), isUnclear: true }]);
    const found = theirs.flatMap((change) =>
      findTakenOver(change, rest, { known, present }).map((one) => ({
        ...one,
        mayBeOwn: change.isUnclear === true,
      })),
    );
    if (!next) takenOver.push(...found);
    // Where their lines were left out of a commit, its own may only stand in another order than in the merged text.
    else if (found.length > 0) rest = next;
    isUnclear ||= !next && !isText && !known.some((text) => text.equals(whole));
  }
  isUnclear ||= takenOver.length > 0;
  if (isUnclear || rest.equals(whole)) return { without: isUnclear ? "unclear" : "nothing", takenOver };
  return { without: isBetween(rest, parent, whole) ? rest : "unclear", takenOver };
}

/**
 * Whether a commit takes back an earlier change, and this text does not. That may be a `git revert --no-commit` of the assistant's in
 * a turn that was stopped, of which no record tells.
 */
async function lacksReverted(
  repository: RepositoryCopies,
  earlier: readonly Made[],
  { now, before }: Pick<Changed, "now" | "before">,
  text: Buffer,
): Promise<boolean> {
  const known = await repository.read(distinct([now, before, ...earlier.flat()]).filter(Boolean));
  // Only a file that the last commit hasn't can come back as a whole.
  const contents = before ? known : new Map([...known, ["", Buffer.alloc(0)]]);
  const [whole, from] = [now, before].map((id) => contents.get(id));
  if (!whole || !from) return false;
  return earlier.some((made) => {
    const [old, changed] = made.map((id) => contents.get(id));
    const had = old && changed && mergeTexts(changed, from, old);
    if (!had || had.equals(from) || hasChange(text, { from, had })) return false;
    // Whoever writes another line in the place of an earlier one has taken nothing back.
    return hasChange(whole, { from, had }) && mergeTexts(had, from, whole) !== null;
  });
}

/** Whether a text is on the way from one to another: it has a part of the changes between them, each line in its place. */
function isBetween(text: Buffer, one: Buffer, other: Buffer): boolean {
  const [lines = [], ...ends] = [text, one, other].map((content) =>
    content.toString("latin1").split(/\r?\n/),
  );
  const [first = [], last = []] = ends;
  const wayFrom = (from: string[], to: string[]) =>
    replacementsIn(from, to)?.reduce(
      (sum, change) => sum + change.to - change.from + change.lines.length,
      0,
    ) ?? Number.NaN;
  return text.equals(one) || wayFrom(first, lines) + wayFrom(lines, last) === wayFrom(first, last);
}

function countLines(text: Buffer): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const line of text.toString("latin1").split(/\r?\n/)) counts.set(line, (counts.get(line) ?? 0) + 1);
  return counts;
}

/** For the model, which knows whether the user has asked for that. */
export function describeDisplaced(
  root: string,
  {
    commits,
    conflicts,
    stashed,
    popped,
    unstaged,
    stagedByGit,
    atWork,
  }: {
    readonly commits: readonly Displaced[];
    readonly conflicts: readonly string[];
    readonly stashed: {
      readonly aside: readonly string[];
      readonly until?: OpenBeforeStash | undefined;
      readonly bringBack: string;
    };
    readonly popped: readonly PoppedStash[];
    readonly unstaged: readonly Unstaged[];
    readonly stagedByGit: readonly StagedByGit[];
    readonly atWork: ReturnType<FindAtWork>;
  },
): string {
  const newlyStaged = stagedByGit.filter(({ files }) => files.length > 0);
  const all = [commits, conflicts, stashed.aside, popped, unstaged, newlyStaged];
  if (all.every(({ length }) => length === 0)) return "";
  const { places } = findPrivatePlaces(root);
  const others = (files: readonly string[]) => withoutPrivate(root, places, files);
  const aside = nameSome(others(stashed.aside));
  const { until, bringBack } = stashed;
  const broughtBack = `and then bring it back with \`${bringBack}\``;
  const told = commits.map(({ folder, files, last, before, isReplay, instead, restaged, parent, parts }) => {
    const named = (isMeant: (one: TakenIn) => boolean) =>
      others(files.flatMap((one) => (isMeant(one) ? one.file : [])));
    const conversations = named((one) => one.isOfConversation);
    const secret = named((one) => one.mayHoldSecrets);
    const open = named(({ wasStaged }) => !wasStaged);
    const staged = named((one) => one.wasStaged && !one.isOfConversation);
    const known = [...secret, ...conversations, ...staged];
    const unclear = named((one) => one.isUnclear).filter((file) => !known.includes(file));
    const changed = open.filter((file) => !known.includes(file) && !unclear.includes(file));
    const had = [
      ...(staged.length > 0 ? [`had staged before: ${nameSome(staged)}`] : []),
      ...(changed.length > 0 ? [`had changed and not staged: ${nameSome(changed)}`] : []),
    ];
    const took = [
      ...(had.length > 0 ? [`took in what the user ${had.join("; and what they ")}`] : []),
      ...(conversations.length > 0
        ? [
            `has what another conversation had left uncommitted, maybe with changes of the user's: ${nameSome(conversations)}`,
          ]
        : []),
      ...(secret.length > 0 ? [`has new files that may hold passwords or keys: ${nameSome(secret)}`] : []),
      ...(unclear.length > 0
        ? [`has changes of which nobody knows whether they are yours or the user's: ${nameSome(unclear)}`]
        : []),
    ];
    if (took.length === 0) return "";
    const mixed = named(({ without }) => without === undefined);
    const shared = named(({ isWhole }) => !isWhole);
    const git = folder ? `git -C ${wordInShell(folder)}` : "git";
    const wordsFor = (files: readonly string[]) =>
      files.map((file) => wordInShell(path.posix.relative(folder, file)));
    const unstaged = wordsFor(open.filter((file) => !instead || !mixed.includes(file)));
    const unfinished = named(({ file }) => atWork.has(file));
    const titles = distinct(unfinished.map((file) => JSON.stringify(atWork.get(file)?.title)));
    const holding = parts.flatMap((part) => {
      const held = others(part.files);
      return held.length > 0 ? `${part.id.slice(0, NAMED_LETTERS)} has ${nameSome(held)}` : [];
    });
    const again = wordsFor(named((one) => restaged !== "" && one.restaged !== undefined)).join(" ");
    const wayBack = [
      `${git} update-ref HEAD ${instead || parent} ${last}`,
      ...(unstaged.length > 0 ? [`${git} restore --staged -- ${unstaged.join(" ")}`] : []),
      ...(again ? [`${git} restore --source=${restaged} --staged -- ${again}`] : []),
    ].join(" && ");
    return [
      `[Tovix: a commit that was made while this command ran ${took.join("; and it ")}.`,
      ...(unclear.length > 0
        ? [
            `Compare \`${git} ${before ? `diff ${before}` : "show"} ${last} -- ${wordsFor(unclear).join(" ")}\` with what you have ` +
              "changed there yourself.",
          ]
        : []),
      ...files
        .filter(({ file }) => [...unclear, ...changed, ...staged].includes(file))
        .flatMap(({ takenOver }) => [...takenOver.entries()])
        // One of each file first.
        .toSorted(([one], [other]) => one - other)
        .slice(0, SHOWN)
        .map(([, one]) => describeTakenOver(one)),
      "If the user has asked for that, or you have made it yourself, it is enough to name these files in your answer.",
      ...(instead
        ? [
            `If not, and it is not pushed, run \`${wayBack}\`: the same commit without that takes its place, and the files ` +
              "stay as they are. Nobody has run it like that: your lines may need some of those, and what a script has written from " +
              "them into other files stays in the commit. Try that commit by itself before a push. A tag on it has to be set anew.",
          ]
        : []),
      ...(parent
        ? [
            // Calls of a step run side by side, and one may have committed in between.
            parts.length > 0
              ? `If not, and they are not pushed, run \`${wayBack}\`: that takes back each commit that \`${git} log --oneline ` +
                `${before}..${last}\` lists, also those of other commands, and leaves the files and what is staged as they are. Then make ` +
                `each of them anew with your own files alone, as in \`${git} commit -C COMMIT -- FILES\`, so that what the user had ` +
                "staged stays staged."
              : `If not, and it is not pushed, run \`${wayBack}\`: that takes back what was committed, and leaves the files and what ` +
                `is staged as they are. Then commit your own files by their names, as in \`${git} commit -m TEXT -- FILES\`, so that ` +
                "what the user had staged stays staged.",
            ...(shared.length > 0
              ? [
                  `Of ${nameSome(shared)} that takes all lines again. Stage your own alone there, as with ` +
                    `\`${git} apply --cached\`, and commit them without a name, unless something of the user's is staged too.`,
                ]
              : []),
          ]
        : []),
      ...(isReplay || instead || parent
        ? []
        : ["If not, and it is not pushed, commit your work anew without that."]),
      ...(holding.length > 0 ? [`Of the commits, the oldest first, ${holding.join("; ")}.`] : []),
      ...(mixed.length > 0 && instead
        ? [`Nothing is taken out of ${nameSome(mixed)}: there, the lines don't tell what is theirs.`]
        : []),
      ...(unfinished.length > 0
        ? [
            `Another conversation, ${titles.join(", ")}, is writing in ${nameSome(unfinished)} right now. What the commit has of that ` +
              "may be half done, and the user may not know: before a push, ask them, or leave it out of the commit.",
          ]
        : []),
      "Say of what you cannot take out that the commit has it.]",
    ].join(" ");
  });
  const inStash =
    aside &&
    `[Tovix: a git stash holds open work in ${aside}, and these files stand without it. ` +
      (until?.branch
        ? `That work belongs to the branch ${JSON.stringify(until.branch)}, and another commit is checked out. Unless the user wants it ` +
          `aside, go back first with \`${until.wayBack}\`, ${broughtBack} before you answer.]`
        : until
          ? `Git is in the middle of \`git ${until.operation}\`, and takes nothing out of a stash before that is over. Unless the user ` +
            `wants it aside, finish or cancel that first, ${broughtBack}.]`
          : `Unless the user wants it aside, bring it back with \`${bringBack}\` before you answer, also when something has ` +
            "failed in between.]");
  const replaced = unstaged.map(({ folder, tree, files }) => {
    const named = new Set(others(files.map(({ file }) => file)));
    if (named.size === 0) return "";
    const git = folder ? `git -C ${wordInShell(folder)}` : "git";
    const whole = files.filter(({ file, isInTree }) => isInTree && named.has(file));
    const names = whole.map(({ file }) => wordInShell(path.posix.relative(folder, file))).join(" ");
    const apart = files.filter(({ file, staged, isInTree }) => !isInTree && staged && named.has(file));
    const ways = [
      ...(names
        ? [
            `\`${git} restore --source=${tree} --staged -- ${names}\` stages it again, and the files stay as they are.`,
          ]
        : []),
      ...apart.map(({ file, staged, committed }) => {
        const print = committed ? `diff ${committed} ${staged}` : `cat-file -p ${staged}`;
        return `\`${git} ${print}\` prints the change that they had staged in ${JSON.stringify(file)}.`;
      }),
      ...(apart.length > 0
        ? [
            "The last commit may have other lines there by now. Unless that change is staged again, stage it by hand on top of what the " +
              "commit has, each line once, and leave the file as it is. Where you can't tell how, stage nothing and tell the user.",
          ]
        : []),
    ].join(" ");
    return (
      `[Tovix: of the user's work, this is no longer staged as they had it, and is in no commit or stash: ${nameSome([...named])}. ` +
      `Unless they have asked for that, bring it back before you answer: ${ways}]`
    );
  });
  const back = popped.map((stash) => {
    const placesOf = (files: readonly string[]) =>
      others(files.map((file) => path.posix.join(stash.folder, file)));
    const files = placesOf(stash.files);
    return files.length > 0 ? describePopped(stash, files, placesOf(stash.lacking)) : "";
  });
  const byGit = newlyStaged.map(({ folder, files }) => {
    const named = others(files);
    if (named.length === 0) return "";
    const names = named.map((file) => wordInShell(path.posix.relative(folder, file))).join(" ");
    const git = folder ? `git -C ${wordInShell(folder)}` : "git";
    return (
      `[Tovix: a stash came back with a conflict, and so git has staged its other files too, which were not staged before: ` +
      `${nameSome(named)}. Unless they are meant for the next commit, run \`${git} restore --staged -- ${names}\` before you ` +
      "answer: the files stay as they are.]"
    );
  });
  const marked = nameSome(others(conflicts));
  const unsettled =
    marked &&
    `[Tovix: a commit that was made while this command ran has both sides of a conflict, with git's marks around them, in ${marked}. ` +
      "Unless that is meant to stand there, settle it and commit that before you push or answer.]";
  return [unsettled, ...told, inStash, ...back, ...replaced, ...byGit].filter(Boolean).join("\n");
}

function describeTakenOver({ before, theirs, now, mayBeOwn }: TakenOver): string {
  const [former, made, has] = [before, theirs, now].map((lines) => {
    const shown = lines.filter((line) => line.trim()).slice(0, SHOWN);
    return shown.map((line) => JSON.stringify(shorten(line, SHOWN_LETTERS))).join(", ");
  });
  const who = mayBeOwn ? "You or the user" : "The user";
  if (!made) return `${who} had taken out ${former}, and the commit lacks that too.`;
  const change = former ? `made ${made} of ${former}` : `added ${made}`;
  const taken = has === made ? "that" : has;
  return `${who} had ${change}, and the commit has ${taken}: what you have taken over from them there is theirs.`;
}

/** Others may have gone on in these files by the time the model reads this, so no command takes anything out of them. */
function describePopped(stash: PoppedStash, files: readonly string[], lacking: readonly string[]): string {
  const { id, message, at, folder } = stash;
  const day = new Date(at * 1000).toISOString().slice(0, 10);
  return (
    `[Tovix: this command has brought back into ${nameSome(files)} what the user had put aside themselves on ${day}, as ` +
    `${JSON.stringify(message)}, and the stash that held it is gone. Unless they have asked for that, keep it for them with ` +
    `\`${gitIn(folder, `stash store -m ${wordInShell(message)} ${id}`)}\` before you answer. \`${printStash(folder, stash)}\` prints what ` +
    "it holds: look what of that is open in the files or staged, and take out only that." +
    (lacking.length > 0
      ? ` Parts of it are already written over in ${nameSome(lacking)}, and nothing brings them back if the user rejects your changes. ` +
        "Unless they want that stash gone for good, run the first command also where they have asked for what it held, and tell them that " +
        "it is in the list again."
      : "") +
    "]"
  );
}
