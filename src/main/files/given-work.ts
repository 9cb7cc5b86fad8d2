/*
 * A conversation that was given something private goes on knowing it, and may tell of it in other words and figures. What it writes from
 * then on is therefore as private as what it was given. That holds for its working files without a question, since nobody else needs
 * them. Of the user's files its model says which ones tell of it, so that an invoice stays open, and a staff list without the wages. Until
 * it has, nobody else opens one that has something in common with a private file.
 */
import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { lstat, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { withLocalTimes } from "../../shared/calendar/index.ts";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { type CopiedFile, isPathIn } from "../../shared/engine-plugins/index.ts";
import { distinct, firstUnits } from "../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, statOrNull, WORK_FOLDER } from "../base/index.ts";
import { dropCopies, noteCopies, originalsOf, userDataPath, writtenCopies } from "../config/index.ts";
import {
  type ChangedFile,
  type ConversationsWork,
  findAtWork,
  findWorkOf,
  GIVEN_FOLDER,
  marksIfThere,
  NOTHING_READ,
  type ReadBefore,
  readBeforeBy,
  unjudged,
  waiting,
  wasListed,
  whetherUnjudged,
} from "./conversations-work.ts";
import { commonWordsOf, excerptOf } from "./excerpts.ts";
import { isAskedAbout } from "./judged-places.ts";
import { findNamesakes, type Namesakes, type WrittenText } from "./namesakes.ts";
import { untilLate } from "./page-texts.ts";
import { marksIn, readText, signsOf } from "./phrases.ts";
import {
  bornAt,
  type FoundFile,
  filesIn,
  isLeftOpen,
  isPrivateContent,
  readContents,
} from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { EVERYWHERE, findPrivatePlaces, usersAmong } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { marksOfNewest } from "./secret-marks.ts";
import { type Command, hasMade, lookAfterCommands, readersOf } from "./working-commands.ts";

/** What a turn that has ended has left behind. */
export interface GivenWork {
  readonly sessionId: string;
  /** Whether a call that was at work then, in whichever turn, tells of a working file. For those of which no command is known. */
  hasToldOf(file: string, writtenAt: number): boolean;
  /** What the user has asked for. */
  readonly request: string;
  /** What they had asked for in the conversation before, which may say what a file is for. */
  requestsBefore?(): readonly string[];
  /** What its tools were called with. */
  describeCalls(): string;
  /** Which of the statements on these texts the conversation's model takes for true. Null for no clear answer. */
  judge(question: {
    readonly texts: Readonly<Record<string, string>>;
    readonly statements: readonly string[];
    /** Else long texts lose their ends. */
    readonly isWhole?: boolean;
  }): Promise<readonly boolean[] | null>;
  /** Whether that model answers at all now. Without a network none does. */
  isAnswering(): Promise<boolean>;
}

/**
 * In the work folder. Of some the application knows itself who may read them, and others it and its programs keep for all conversations, such
 * as what was paid for.
 */
const OWN_NAMES =
  /^(?:given|inbox|made|orders|film|artifact-manifest\.json|app-files\.json|unfinished-update\.json|\.(?:(?:git)?ignore|prettierrc)|(?:version|git-calls).*)$/;

/** There, a conversation's own: the plug-in `scratch-folder` names it. */
const SCRATCH_NAME = /^[0-9a-f]{6}$/;

/** The scratch folder in which a working file lies. Empty for any other. */
function scratchFolderAround(work: string, place: string): string {
  const [name = ""] = path.relative(work, place).split(path.sep);
  return SCRATCH_NAME.test(name) ? path.join(work, name) : "";
}

/** What the conversation has from the user's private files, with what it had read `before`, and which files are closed already. */
export function givenTo(workspace: string, sessionId: string) {
  const { places: closed } = findPrivatePlaces(workspace);
  const { places, ownCopies } = findPrivatePlaces(workspace, sessionId);
  const own = ownCopies.filter((copy) => closed.includes(copy));
  const writers = new Map(
    writtenCopies()
      .map(({ copy, sessionId }) => [copy, sessionId] as const)
      .reverse(),
  );
  const first = own.filter((copy) => !writers.has(copy));
  const isClosed = (file: string) =>
    !waiting.has(file) && [...own, ...places].some((place) => isPathIn(place, file));
  const areClosed = (files: readonly string[]) =>
    files.filter((file) => closed.some((place) => isPathIn(place, file)));
  // That may be gone. What it was the first to write tells of which files it knows, and is no secret itself.
  // What is still to be judged may only have a name in common with them.
  const isSure = (copy: string) => writers.get(copy) === sessionId && !waiting.has(copy);
  const originals = () => areClosed(usersAmong(originalsOf(own.filter(isSure))));
  const read = readBeforeBy(sessionId);
  const files = areClosed(read.files);
  return {
    /** The files of the user's that it has read. What it has written may be dictated. */
    read: distinct([...usersAmong(originalsOf(first)), ...files]),
    given: distinct([...(first.length > 0 ? first : originals()), ...files]),
    before: files.length > 0 ? { ...read, files } : NOTHING_READ,
    isClosed,
  };
}

/** Whether the conversation knows something that is private now. */
export const wasGivenPrivate = (workspace: string, sessionId: string): boolean =>
  givenTo(workspace, sessionId).given.length > 0;

/** The private files of the user's from which a conversation may have what it tells. */
export function sourcesOfTold(sessionId: string): readonly string[] {
  const { read, given } = givenTo(EVERYWHERE, sessionId);
  return read.length > 0 ? read : usersAmong(given);
}

/** What is too long for an answer, of all conversations. */
const OUTPUTS = [OPEN_DATA.engineOutput, OPEN_DATA.browserOutput, OPEN_DATA.offlineBrowserOutput];

export function findWorkingFiles(workspace: string): Promise<FoundFile[]> {
  const folder = realPathOf(path.join(workspace, WORK_FOLDER));
  return filesIn([folder, ...OUTPUTS.map((name) => realPathOf(userDataPath(name)))], {
    skipped: [],
    isLeftOut: (place) => path.dirname(place) === folder && OWN_NAMES.test(path.basename(place)),
  });
}

/** As a turn has ended: what the conversation has left, whichever of its turns that was. */
export const keepWorkingFiles = (
  workspace: string,
  { sessionId, hasToldOf }: GivenWork,
  originals: readonly string[] = givenTo(workspace, sessionId).given,
): Promise<void> =>
  keepLeft(
    workspace,
    sessionId,
    originals,
    (file, time) => readersOf(file, time, sessionId) ?? (hasToldOf(file, time) ? [sessionId] : []),
  );

/**
 * The same where nothing private was read, but the user has spoken of somebody whose file is private, as for a mail. It stays closed as long
 * as anything is private: nobody else needs the drafts, so nobody is asked whether they tell anything.
 */
async function keepDictated(workspace: string, work: GivenWork & ConversationsWork): Promise<void> {
  const { sessionId, words, requestsBefore } = work;
  const { lists, ownCopies } = findPrivatePlaces(workspace, sessionId);
  if (lists.length === 0 || givenTo(workspace, sessionId).given.length > 0) return;
  const text = [...words, ...(requestsBefore?.() ?? [])].join("\n");
  const isKnown = originalsOf(ownCopies).some((file) => lists.includes(file));
  if (isKnown || (await findNamesakes(workspace, [{ place: "", text }])).size > 0)
    await keepWorkingFiles(workspace, work, lists);
}

/** What commands have written, as soon as they have ended, and of those that run or were broken off at each look. True while there are any. */
export const keepWorkOfCommands = (): Promise<boolean> =>
  lookAfterCommands(async (command, hasRunAt) => {
    const { sessionId, workspace, endedAt } = command;
    const { given } = givenTo(workspace, sessionId);
    const findReaders: FindReaders = (file, time) =>
      (hasRunAt(time) && readersOf(file, time, sessionId)) || [];
    await keepLeft(workspace, sessionId, given, findReaders, endedAt > Date.now());
    if (given.length > 0 && endedAt === Number.POSITIVE_INFINITY) await holdMade(command);
  });

/** More of them between two looks come out of an archive, and wait for the command's end. */
const MOST_MADE_AT_ONCE = 200;

/** What they have made since. The turn of another conversation that ends meanwhile may take some of it for its own changes. */
const madeAtWork = new Set<string>();

/** What a command that runs has made of the user's files: it may write letters for minutes, and no list of changes names them yet. */
async function holdMade(command: Command): Promise<void> {
  const { sessionId, workspace } = command;
  const found = await filesIn([workspace], {
    skipped: SKIPPED_NAMES,
    isLeftOut: (place) => path.basename(place).startsWith("."),
  });
  const files = found.flatMap(({ place, stats }) =>
    !waiting.has(place) && hasMade(command, place, { bornAt: bornAt(stats), writtenAt: stats.ctimeMs })
      ? { place, isNew: true }
      : [],
  );
  if (files.length > MOST_MADE_AT_ONCE) return;
  for (const { place } of files) madeAtWork.add(place);
  await holdWritten(workspace, { sessionId, files });
}

/** The same for the files that a tool has just written. */
export const keepWrittenByTool = (
  workspace: string,
  sessionId: string,
  files: readonly string[],
): Promise<void> =>
  keepLeft(workspace, sessionId, givenTo(workspace, sessionId).given, (file) =>
    files.includes(file) ? [sessionId] : [],
  );

/** Of a file that the conversation has left. None for any other. */
type FindReaders = (file: string, writtenAt: number) => readonly string[];

/**
 * The conversation's scratch folder is closed as a whole, with what comes there next. So is, with `mayWriteOn`, any other folder that holds
 * nothing of others.
 */
async function keepLeft(
  workspace: string,
  sessionId: string,
  originals: readonly string[],
  findReaders: FindReaders,
  mayWriteOn = false,
): Promise<void> {
  if (originals.length === 0) return;
  const { isClosed } = givenTo(workspace, sessionId);
  const ownCopies = new Set(findPrivatePlaces(workspace, sessionId).ownCopies);
  const work = realPathOf(path.join(workspace, WORK_FOLDER));
  const withOthers = new Set([work]);
  const left = new Map<string, string>();
  for (const { place, stats } of await findWorkingFiles(workspace)) {
    const readers = isClosed(place) ? [] : findReaders(place, stats.ctimeMs);
    if (readers.length > 0) left.set(place, readers.join(" "));
    if (readers.length === 1 || ownCopies.has(place)) continue;
    for (let folder = path.dirname(place); isPathIn(work, folder); folder = path.dirname(folder))
      withOthers.add(folder);
  }
  const closedFor = (place: string) => {
    const scratch = left.get(place) === sessionId && scratchFolderAround(work, place);
    if (scratch) return scratch;
    const folder = path.dirname(place);
    return mayWriteOn && isPathIn(work, folder) && !withOthers.has(folder) ? folder : place;
  };
  for (const readers of distinct([...left.values()])) {
    const places = [...left].flatMap(([place, own]) => (own === readers ? closedFor(place) : []));
    noteCopies(distinct(places), originals, ["", ...readers.split(" ")]);
  }
}

/** What has been judged as nothing private, by when it was written last: its turn may still run. */
const foundHarmless = new Map<string, number>();
export const writtenAt = (place: string): number => statOrNull(place)?.mtimeMs ?? 0;

/**
 * Closes to others what a conversation that knows something private has written of the user's files, until its model has said whether that
 * tells of it. It stays so when the application ends before.
 */
export async function holdWritten(
  workspace: string,
  { sessionId, files }: Pick<ConversationsWork, "sessionId" | "files">,
): Promise<void> {
  if (files.length === 0) return;
  const { given, isClosed } = givenTo(workspace, sessionId);
  const originals = given.filter((file) => !waiting.has(file));
  if (originals.length === 0) return;
  const { workspaces, lists } = findPrivatePlaces(workspace);
  const held: string[] = [];
  for (const { place, movedFrom } of files) {
    if (movedFrom && !isClosed(movedFrom)) continue;
    const isUsers =
      workspaces.some((folder) => isPathIn(folder, place)) &&
      !place.split(path.sep).includes(WORK_FOLDER) &&
      !lists.includes(place);
    if (!isUsers || waiting.has(place) || isClosed(place) || (await isLeftOpen(place))) continue;
    if (foundHarmless.get(place) !== writtenAt(place)) held.push(place);
  }
  if (held.length === 0) return;
  // Some may have been judged meanwhile.
  const isJudged = givenTo(workspace, sessionId).isClosed;
  const open = held.filter((place) => !isJudged(place));
  waiting.add(open);
  noteCopies(open, originals, ["", sessionId]);
}

/** The files that these may read though they are closed to others. */
export function writtenAtWork(): ReadonlySet<string> {
  const atWork = new Set(findAtWork());
  return new Set(
    writtenCopies().flatMap(({ copy, sessionId }) => (atWork.has(sessionId) ? copy.normalize() : [])),
  );
}

/** Where an earlier folder of that name stands, beside what is in there. */
function moveInto(place: string, target: string): void {
  if (statOrNull(target)?.isDirectory()) {
    cpSync(place, target, { recursive: true, preserveTimestamps: true });
    rmSync(place, { recursive: true });
  } else renameSync(place, target);
}

/**
 * The guides give working files the same names in each conversation. Whoever begins to work finds these names free: what others have
 * written of private files is put away, each conversation's where it alone reads. What lies in a scratch folder is in nobody's way.
 */
export function putWorkingFilesAway(workspace: string, sessionId: string): void {
  const folder = realPathOf(path.join(workspace, WORK_FOLDER));
  const away = path.join(folder, GIVEN_FOLDER);
  const files = writtenCopies().filter(
    ({ copy }) => isPathIn(folder, copy) && !isPathIn(away, copy) && !scratchFolderAround(folder, copy),
  );
  if (files.length === 0) return;
  const atWork = [sessionId, ...findAtWork()];
  const readersOf = (copy: string) => files.flatMap((file) => (file.copy === copy ? file.sessionId : []));
  const free = distinct(files.map(({ copy }) => copy)).filter(
    (copy) => !readersOf(copy).some((reader) => atWork.includes(reader)),
  );
  // What several may read lies apart from what one of them alone has written.
  const ownerOf = (copy: string) => distinct(readersOf(copy)).join("+");
  for (const owner of distinct(free.map(ownerOf))) {
    const own = files.filter(({ copy }) => free.includes(copy) && ownerOf(copy) === owner);
    const place = path.join(away, owner);
    try {
      mkdirSync(place, { recursive: true });
      const originals = distinct(own.flatMap((file) => file.originals));
      noteCopies([place], [place, ...originals], ["", ...distinct(own.map((file) => file.sessionId))]);
      for (const copy of distinct(own.map((file) => file.copy))) {
        const target = path.join(place, path.relative(folder, copy));
        mkdirSync(path.dirname(target), { recursive: true });
        if (existsSync(copy)) moveInto(copy, target);
      }
      dropCopies(own.map(({ copy }) => copy));
    } catch (error) {
      getLogger("files").warn("working files of %s stay in their place: %s", owner, errorMessage(error));
    }
  }
}

/**
 * Of the user's files in these workspaces, what conversations have written that has something in common with a private file, and nobody
 * has judged yet.
 */
export const heldFiles = (folders: readonly string[]): readonly CopiedFile[] =>
  writtenCopies().filter(
    ({ copy, isListed }) =>
      !isListed &&
      existsSync(copy) &&
      !copy.split(path.sep).includes(WORK_FOLDER) &&
      folders.some((folder) => isPathIn(folder, copy)),
  );

const MOST_AT_ONCE = 10;
const EXCERPT_CHARS = 6000;
const MOST_OPEN = 5;

const OF_GIVEN =
  "something that comes from the private files, which were read for the user's requests: of a person or matter in them, one of their " +
  "figures, or what was worked out from these, such as a total. (False for what `open_files` or the user's other papers say as well, as an " +
  "invoice, a letter about something else, or the name and the address of the firm. Where the user's requests say which part of the private " +
  "files is private, or what of them others may read, go by that.";
export const tellsOfGiven = (exception = ""): string => `${[OF_GIVEN, exception].filter(Boolean).join(" ")})`;

/** Of new files alone: whoever is to get a mail is asked about apart. */
const MEANT_FOR_ALL =
  "What they have asked to have put into something that many others are to see, as slides for a talk, an article or a notice, isn't " +
  "private there, unless it tells more than they have asked for.";

/** Of a file that everybody could read. What the user has ordered there is meant to stand there. */
const tellsUnasked = (name: string): string =>
  `something from the private files that the user has not asked to have in ${JSON.stringify(name)}, now or earlier. (False for what ` +
  "belongs to what they have asked for there: the sums that it changes, a correction of it, and putting it back.)";

export const doubtsAbout = ({ place, isNew }: Pick<ChangedFile, "place" | "isNew">): readonly string[] =>
  isNew ? [tellsOfGiven(MEANT_FOR_ALL)] : [tellsOfGiven(), tellsUnasked(path.basename(place))];

/** Of somebody whose private file nobody has read here: whoever writes of them knows it from the user's words. */
const tellsOfNamesake = (exception = ""): string =>
  "of a person or a matter in the private files what the user may want to keep from others and `open_files` don't say, as somebody's health, " +
  "money, dispute or plans, also where it is written for somebody, as a letter to their school or insurance. (False for what has only a name or everyday words in common with them, as an appointment or an order, and for what others may know by " +
  `\`open_files\` or the user's requests.${exception && ` ${exception}`})`;

const doubtsAboutNamesakes = ({ place, isNew }: ChangedFile): readonly string[] =>
  isNew ? [tellsOfNamesake(MEANT_FOR_ALL)] : [tellsOfNamesake(), tellsUnasked(path.basename(place))];

/** What is private is no business of the model service, and of open files nobody may ever have opened some for the assistant. */
export const NOT_SHOWN =
  "(These files are not shown to you. Here stands what the texts to judge have in common with them: of their rows and sentences the words " +
  "that stand together there too, with … for all others.)";

/** Who wrote the texts to judge has this from them, and hasn't been told it by the user. */
const READ_HERE =
  "(These passages stand in open files that were read for the user's requests. Everybody may know them.)";

/** What may tell of the private files. */
interface Said {
  readonly name: string;
  /** What it may say, each as the end of a statement. */
  readonly doubts: readonly string[];
  read(): Promise<Wording>;
}
interface Wording {
  /** Empty where only the calls that have made it can say what it holds. */
  readonly text: string;
  /** What everybody could read in that place until then. */
  readonly before?: string;
}

/** What a conversation knows of the user's private files. */
interface KnownSecrets {
  /** What it may read. */
  readonly given: readonly string[];
  readonly before: ReadBefore;
  /** What has a name in common with the texts. Nobody has let it see these files, so the names are all that it hears of. */
  readonly unseen?: readonly Namesakes[];
  /** What it has written that has something in common with a private file, which it may know from its user's words. */
  readonly held?: readonly string[];
  /** The open files that it has read, where it knows none that is private. */
  readonly openly?: ReadOpenly;
}

interface ReadOpenly {
  /** What the conversation has made itself may come from the user's words, also where it has read that again. */
  readonly files: readonly (WrittenText & { readonly isOwn: boolean })[];
  /** What its tools have answered. Of the files its model is shown no more than that. */
  readonly answers: readonly string[];
}

/** Whether each doubt about these holds, by the conversation's model. Null for one without a verdict. */
export async function judgeSaid(
  workspace: string,
  { before, unseen = [], held = [], openly: readOpenly, ...known }: KnownSecrets,
  said: readonly Said[],
  {
    request,
    requestsBefore,
    describeCalls,
    judge,
  }: Pick<GivenWork, "request" | "requestsBefore" | "describeCalls" | "judge">,
): Promise<readonly (readonly boolean[] | null)[]> {
  if (said.length === 0) return [];
  // What was read of these before says more exactly what it knows.
  const given = known.given.filter((file) => !before.files.includes(file));
  const all = [...given, ...before.files, ...unseen.flatMap(({ files }) => files), ...held];
  const [ofGiven, ofBefore, open] = await Promise.all([
    textsOf(given),
    textsOf(before.files),
    findOpenLike(workspace, distinct(all)).then(textsOf),
  ]);
  // They may say more by now, and an answer may tell of open files too.
  const answered = await commonWordsOf(ofBefore.join("\n"), before.answers);
  const secret = [...ofGiven, answered, ...unseen.flatMap(({ names }) => names)];
  const earlier = requestsBefore?.() ?? [];
  const found: (readonly boolean[] | null)[] = [];
  for (let at = 0; at < said.length; at += MOST_AT_ONCE) {
    const some = said.slice(at, at + MOST_AT_ONCE);
    const whole = await Promise.all(some.map((one) => one.read()));
    const excerpts = await Promise.all(whole.map((one) => shownOf(one, secret)));
    const files = excerpts.flatMap(({ text }, index) => (text ? [[`file_${index + 1}`, text]] : []));
    const earlierTexts = excerpts.flatMap(({ before }, index) =>
      before ? [[`before_${index + 1}`, before]] : [],
    );
    const statements = excerpts.flatMap(({ text, before }, index) => {
      const subject = text
        ? `\`file_${index + 1}\` says`
        : `The calls have put into ${JSON.stringify(some[index]?.name)}`;
      const beyond = before ? `, beyond what everybody could read there as \`before_${index + 1}\`,` : "";
      return (some[index]?.doubts ?? []).map((doubt) => `${subject}${beyond} ${doubt}`);
    });
    const calls = files.length < some.length ? describeCalls() : "";
    const judged = [...excerpts.map(({ text }) => text), calls.replaceAll("\\n", "\n")].join("\n");
    const common = await commonWordsOf(judged, secret);
    const openly = await commonWordsOf(judged, open);
    const readHere = readOpenly ? await passagesLike(judged, readOpenly) : "";
    const openFiles = [openly && `${NOT_SHOWN}\n\n${openly}`, readHere && `${READ_HERE}\n\n${readHere}`];
    const verdicts = await judge({
      texts: {
        user_request: request,
        ...(earlier.length > 0 && { earlier_requests: earlier.join("\n\n") }),
        private_files: `${NOT_SHOWN}\n\n${common}`.trim(),
        ...(openFiles.some(Boolean) && { open_files: openFiles.filter(Boolean).join("\n\n") }),
        ...Object.fromEntries([...earlierTexts, ...files]),
        ...(calls && { calls }),
      },
      statements,
    });
    const left = [...(verdicts ?? [])];
    for (const { doubts } of some) {
      const own = left.splice(0, doubts.length);
      found.push(own.length > 0 ? own : null);
    }
  }
  return found;
}

/**
 * Open files that say as much of what is private in these as all open ones do: everybody may know that already. An open copy has other
 * columns, so each cell and sentence counts by itself.
 */
async function findOpenLike(workspace: string, secret: readonly string[]): Promise<readonly string[]> {
  const { workspaces, places } = findPrivatePlaces(workspace);
  const late = untilLate();
  const marks = await Promise.all(secret.map((file) => marksIfThere(file, late)));
  const unfound = new Set(marks.flatMap((one) => (one ? [...one.phrases] : [])));
  const closed = new Set(places);
  const isLeftOut = (place: string) => closed.has(place) || isAskedAbout(place);
  const all = await filesIn(workspaces, { skipped: SKIPPED_NAMES, isLeftOut });
  // Among thousands of files these may be old.
  const opened = new Set(Object.values(readContents().opened).map(({ place }) => place));
  const read = [
    ...(await marksOfNewest(all.filter(({ place }) => opened.has(place)))),
    ...(await marksOfNewest(all.filter(({ place }) => !opened.has(place)))),
  ];
  const isUnjudged = whetherUnjudged();
  const countIn = ({ told }: { readonly told: readonly number[] }) =>
    told.filter((phrase) => unfound.has(phrase)).length;
  const open = read
    .map(({ file, marks: { phrases } }) => ({
      place: file.place,
      told: [...phrases].filter((phrase) => unfound.has(phrase)),
    }))
    .filter(({ place, told }) => told.length > 0 && !isUnjudged(place));
  const found: string[] = [];
  while (found.length < MOST_OPEN) {
    const [next] = open.toSorted((one, other) => countIn(other) - countIn(one));
    // One may be there by chance.
    if (!next || countIn(next) < 2) break;
    found.push(next.place);
    for (const phrase of next.told) unfound.delete(phrase);
  }
  return found;
}

const MOST_READ_OPENLY = 20;
const READ_HERE_CHARS = 3000;
/** Of what the tools have answered last. The application must not stand still for a long conversation. */
const ANSWERED_CHARS = 2 ** 18;
/** Some tools number the lines that they show. */
const LINE_NUMBERS = /^ *\d+[:|] ?/gm;

/** The open files that a conversation has read, or that one of these texts was taken from. */
async function findReadOpenly(
  workspace: string,
  { files, hasMade, hasWritten, answersBefore }: ConversationsWork,
  written: readonly WrittenText[],
): Promise<ReadOpenly> {
  const answers: string[] = [];
  let left = ANSWERED_CHARS;
  for (const answer of answersBefore(Date.now()).toReversed()) {
    if (left <= 0) break;
    answers.push(answer.slice(0, left));
    left -= answer.length;
  }
  const said = new Set<number>();
  for (const text of [...answers, ...written.map((file) => file.text)]) {
    await nextRound();
    for (const phrase of marksIn(text.replace(LINE_NUMBERS, "")).phrases) said.add(phrase);
  }
  const { workspaces, places } = findPrivatePlaces(workspace);
  const closed = new Set([...places, ...files.map(({ place }) => place)]);
  const isUnjudged = whetherUnjudged();
  const isLeftOut = (place: string) => closed.has(place) || isAskedAbout(place);
  const open = await marksOfNewest(await filesIn(workspaces, { skipped: SKIPPED_NAMES, isLeftOut }));
  const read = open
    .map(({ file: { place }, marks: { phrases } }) => ({
      place,
      share: [...phrases].filter((phrase) => said.has(phrase)).length / Math.max(1, phrases.size),
    }))
    .filter(({ place, share }) => share > 0 && !hasWritten(place) && !isUnjudged(place))
    .toSorted((one, other) => other.share - one.share)
    .slice(0, MOST_READ_OPENLY);
  const texts = await textsOf(read.map(({ place }) => place));
  return {
    files: read.map(({ place }, index) => ({ place, text: texts[index] ?? "", isOwn: hasMade(place) })),
    answers,
  };
}

/** What the conversation has read of these that has most to do with a text. */
async function passagesLike(text: string, { files, answers }: ReadOpenly): Promise<string> {
  const others = files.flatMap((file) => (file.isOwn ? [] : file.text));
  return commonWordsOf(await excerptOf(others.join("\n"), [text], READ_HERE_CHARS), answers);
}

/**
 * Those of which an open file says all in one piece, as it does of what was printed from it. Single words from all over it may tell something
 * else together, so the name must stand there too, or be that of the file.
 */
function findTaken(written: readonly WrittenText[], openly: readonly WrittenText[]): readonly WrittenText[] {
  const inSigns = ({ place, text }: WrittenText) => ({
    said: signsOf(text),
    name: signsOf(path.parse(place).name),
  });
  // A list may have become hundreds of letters, and each is sought in it.
  const open = openly.map(inSigns);
  return written.filter((file) => {
    const { said, name } = inSigns(file);
    const isFrom = (one: (typeof open)[number]) =>
      one.said.includes(said) && (said.includes(name) || one.name.includes(name));
    return said !== "" && open.some(isFrom);
  });
}

const textsOf = (files: readonly string[]): Promise<string[]> =>
  Promise.all(files.map((file) => textOf(file)));

/** What a model is shown of it. */
async function shownOf({ text, before = "" }: Wording, secret: readonly string[]): Promise<Wording> {
  const excerpt = (one: string) => excerptOf(one, secret, EXCERPT_CHARS);
  return { text: await excerpt(text), before: await excerpt(before) };
}

interface Verdicts {
  /** By their real paths. */
  readonly telling: readonly string[];
  /** Those of them without a verdict. */
  readonly unclear: readonly string[];
  /** What was held until then, and stays open. */
  readonly harmless: readonly string[];
  /** Those of them that tell something private, as the user has ordered. */
  readonly ordered: readonly string[];
  /** All about which the model was asked. */
  readonly asked: readonly ChangedFile[];
}

/**
 * Of the user's files. Who opens one that was there before finds in it what everybody could read, so there only what was added counts, and
 * what the user has ordered is meant to stand there. What has no verdict the second time either is taken to tell of what was given: the
 * user hears of it, and can open it. Rejects if the model doesn't answer at all, and can then be called again.
 */
export async function judgeWritten(
  workspace: string,
  work: GivenWork & ConversationsWork,
): Promise<Verdicts> {
  const { given, before, isClosed } = givenTo(workspace, work.sessionId);
  const { workspaces, lists } = findPrivatePlaces(workspace);
  await keepDictated(workspace, work);
  const namesakes = await holdForNamesakes(workspace, work);
  const all = heldFiles(workspaces);
  const isAmong = ({ files }: Pick<ConversationsWork, "files">, file: string) =>
    files.some(({ place }) => place === file);
  const next = findWorkOf(work.sessionId);
  // The answer to a "thanks" may end before it is known what the answer before it has told.
  const others = [...unjudged.keys(), ...(next ? [next] : [])].filter(
    (one) => one !== work && one.sessionId === work.sessionId,
  );
  // What the turn has changed and then changed back is none of its files any more.
  const own = all.filter(
    ({ copy, sessionId }) =>
      sessionId === work.sessionId && (isAmong(work, copy) || !others.some((one) => isAmong(one, copy))),
  );
  const begun = new Map(
    own.flatMap(({ copy }) => (waiting.has(copy) ? [[copy, writtenAt(copy)] as const] : [])),
  );
  const readable = given.filter((file) => !all.some(({ copy }) => copy === file));
  const held = own
    .filter(({ copy }) => !waiting.has(copy) && work.hasWritten(copy))
    .map(({ copy }): ChangedFile => {
      const changed = !wasListed.has(copy) && work.files.find(({ place }) => place === copy);
      return changed && !changed.movedFrom ? changed : { place: copy, isNew: true };
    });
  const isGiven = ({ movedFrom }: ChangedFile) => movedFrom !== undefined && isClosed(movedFrom);
  const unlisted = [...begun.keys()].filter((file) => madeAtWork.has(file) && !isAmong(work, file));
  const changed = [...work.files, ...unlisted.map((place): ChangedFile => ({ place, isNew: true }))];
  const isAsked = ({ place }: ChangedFile) => readable.length > 0 || namesakes.has(place);
  const written = changed.filter(
    (file) => isAsked(file) && !isClosed(file.place) && !lists.includes(file.place),
  );
  // What another turn has just made, nobody else could read either.
  const isUnread = (file: string) =>
    [...unjudged.keys()].some(({ files }) => files.some(({ place, isNew }) => isNew && place === file));
  const made = [...held, ...written.filter(({ movedFrom }) => !movedFrom)].map((file) =>
    isUnread(file.place) ? { place: file.place, isNew: true } : file,
  );
  const open = await Promise.all(made.map(({ place }) => isLeftOpen(place)));
  const doubtful = made.filter((_file, index) => !open[index]);
  // Who knows nothing private has all that it writes from open files or from the user.
  const knowsNothing = doubtful.length > 0 && readable.length + held.length === 0;
  const texts = knowsNothing ? await textsAddedTo(doubtful) : [];
  const openly = knowsNothing ? await findReadOpenly(workspace, work, texts) : undefined;
  const taken = findTaken(texts, openly?.files ?? []);
  // What was added to a file may tell more by what stands around it.
  const asked = doubtful.filter((file) => !file.isNew || !taken.some(({ place }) => place === file.place));
  const isHeld = ({ place }: ChangedFile) => held.some((file) => file.place === place);
  const said = asked.map((file) => ({
    name: path.basename(file.place),
    doubts: readable.length > 0 || isHeld(file) ? doubtsAbout(file) : doubtsAboutNamesakes(file),
    read: () => readAdded(file),
  }));
  const known = {
    given: readable,
    unseen: [...namesakes.values()],
    before,
    held: held.map(({ place }) => place),
    ...(openly && { openly }),
  };
  const first = await judgeSaid(workspace, known, said, work);
  const unanswered = said.filter((_one, index) => first[index] === null);
  const second = [...(await judgeSaid(workspace, known, unanswered, work))];
  const verdicts = first.map((verdict) => verdict ?? second.shift() ?? null);
  if (verdicts.includes(null) && !(await work.isAnswering())) throw new Error("The model doesn't answer.");
  for (const { place } of held) wasListed.delete(place);
  for (const file of begun.keys()) madeAtWork.delete(file);
  const copied = await Promise.all(asked.map(({ place }) => isPrivateContent(place)));
  const isTelling = verdicts.map((verdict, index) => copied[index] || (verdict?.every(Boolean) ?? null));
  const placesWith = (verdict: boolean | null) =>
    asked.flatMap(({ place }, index) => (isTelling[index] === verdict ? place : []));
  const unclear = placesWith(null);
  const telling = [...written.filter(isGiven).map(({ place }) => place), ...placesWith(true), ...unclear];
  // Its next turn may have written to it meanwhile.
  const judged = [...begun].flatMap(([place, time]) => (writtenAt(place) === time ? place : []));
  for (const place of judged) if (!telling.includes(place)) foundHarmless.set(place, writtenAt(place));
  const harmless = [...held.map(({ place }) => place), ...judged].filter((place) => !telling.includes(place));
  const ordered = asked.flatMap(({ place }, index) => (verdicts[index]?.[0] ? place : []));
  return {
    ...{ telling, unclear, harmless, asked },
    ordered: harmless.filter((place) => ordered.includes(place)),
  };
}

/**
 * What the turn has written that has a name in common with private files, each with these. Others can't open it either until it is judged,
 * also when the application ends before.
 */
async function holdForNamesakes(
  workspace: string,
  { sessionId, files }: ConversationsWork,
): Promise<ReadonlyMap<string, Namesakes>> {
  if (files.length === 0 || linesIn([realPathOf(workspace)]).length === 0) return new Map();
  const { isClosed } = givenTo(workspace, sessionId);
  const own = new Set(writtenCopies().flatMap((made) => (made.sessionId === sessionId ? made.copy : [])));
  const open: ChangedFile[] = [];
  for (const file of files.slice(0, MOST_MADE_AT_ONCE)) {
    const isOthers = waiting.has(file.place) && !own.has(file.place);
    if (!file.movedFrom && !isOthers && !isClosed(file.place) && !(await isLeftOpen(file.place)))
      open.push(file);
  }
  const found = await findNamesakes(workspace, await textsAddedTo(open));
  for (const [place, namesakes] of found)
    if (!waiting.has(place)) {
      waiting.add([place]);
      noteCopies([place], namesakes.files, ["", sessionId]);
    }
  return found;
}

const textsAddedTo = (files: readonly ChangedFile[]): Promise<WrittenText[]> =>
  Promise.all(files.map(async (file) => ({ place: file.place, text: (await readAdded(file)).text })));

/** What has come into a file, as lines. Of these, what stood there before is no news to anybody. */
async function readAdded(file: ChangedFile): Promise<Wording> {
  if (file.isNew) return { text: await textOf(file.place) };
  const lines = await linesOfChanged(file);
  if (!lines) return { text: "" };
  const { before, now } = lines;
  const [gone, come] = [linesWithout(before, now), linesWithout(now, before)];
  return {
    text: come.join("\n"),
    before: (come.length > 0 ? gone : before).join("\n"),
  };
}

/** Null where nobody knows what it said before. */
export async function linesOfChanged({ place, isNew, readBefore }: ChangedFile) {
  const earlier = isNew ? null : await readBefore?.();
  if (!isNew && !earlier) return null;
  const [before, now] = await Promise.all([earlier ? textOfEarlier(place, earlier) : [], linesOf(place)]);
  return { earlier, before, now };
}

export const linesOf = async (place: string): Promise<readonly string[]> =>
  (await textOf(place)).split("\n").flatMap((line) => line.trim() || []);

export function linesWithout(lines: readonly string[], others: readonly string[]): readonly string[] {
  const known = new Set(others);
  return lines.filter((line) => !known.has(line));
}

/** Programs read documents from the disk alone. */
async function textOfEarlier(place: string, content: Uint8Array): Promise<readonly string[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-compared-"));
  try {
    const copy = path.join(folder, path.basename(place));
    await writeFile(copy, content);
    return await linesOf(copy);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Empty for pictures, and for what else holds no text. */
export async function textOf(place: string, mostChars = Infinity, isAwaited = false): Promise<string> {
  const stats = await lstat(place).catch(() => null);
  const text = stats?.isFile() ? await readText({ place, stats }, isAwaited).catch(() => "") : "";
  return firstUnits(withLocalTimes(text.replaceAll("\f", "\n").trim()), mostChars);
}
