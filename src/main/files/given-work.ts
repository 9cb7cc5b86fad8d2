/*
 * A conversation that was given something private goes on knowing it, and may tell of it in other words and figures. What it writes from
 * then on is therefore as private as what it was given. That holds for its working files without a question, since nobody else needs
 * them. Of the user's files its model says which ones tell of it, so that an invoice stays open.
 */
import { existsSync, mkdirSync, renameSync } from "node:fs";
import { lstat } from "node:fs/promises";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { distinct, firstUnits } from "../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, WORK_FOLDER } from "../base/index.ts";
import { dropCopies, noteCopies, userDataPath, writtenCopies } from "../config/index.ts";
import { findAtWork, GIVEN_FOLDER } from "./conversations-work.ts";
import { readText } from "./phrases.ts";
import { type FoundFile, filesIn } from "./private-contents.ts";
import { findPrivatePlaces } from "./private-places.ts";

export interface ChangedFile {
  readonly place: string;
  readonly isNew: boolean;
  /** Where it stood before, for one that was moved. */
  readonly movedFrom?: string | undefined;
}

/** What a turn that has ended has left behind. */
export interface GivenWork {
  readonly sessionId: string;
  /** The user's files that it has changed, by their real paths. */
  readonly files: readonly ChangedFile[];
  /** Whether it has written a working file, which is on no list of changes. */
  hasLeft(file: string, writtenAt: number): boolean;
  /** What its tools were called with. */
  describeCalls(): string;
  /** Which of the statements on these texts the conversation's model takes for true. Null for no clear answer. */
  judge(question: {
    readonly texts: Readonly<Record<string, string>>;
    readonly statements: readonly string[];
  }): Promise<readonly boolean[] | null>;
}

/** Of these the application knows itself who may read them. */
const OWN_FOLDERS = [GIVEN_FOLDER, "inbox"];
const isOfVersions = (place: string) => path.basename(place).startsWith("version-");

/** What the conversation has from the user's private files, and which files are closed already. */
export function givenTo(workspace: string, sessionId: string) {
  const { places: closed } = findPrivatePlaces(workspace);
  const { places, ownCopies } = findPrivatePlaces(workspace, sessionId);
  const own = ownCopies.filter((copy) => closed.includes(copy));
  const written = new Set(writtenCopies().map(({ copy }) => copy));
  const first = own.filter((copy) => !written.has(copy));
  const isClosed = (file: string) => [...own, ...places].some((place) => isPathIn(place, file));
  // What it was given may be gone, and its own lists still say the same.
  return { given: first.length > 0 ? first : own, isClosed };
}

/** What is too long for an answer, of all conversations. */
const OUTPUTS = [OPEN_DATA.engineOutput, OPEN_DATA.browserOutput, OPEN_DATA.offlineBrowserOutput];

export function findWorkingFiles(workspace: string): Promise<FoundFile[]> {
  const folders = [path.join(workspace, WORK_FOLDER), ...OUTPUTS.map((name) => userDataPath(name))];
  return filesIn(folders.map(realPathOf), { skipped: OWN_FOLDERS, isLeftOut: isOfVersions });
}

export async function keepWorkingFiles(workspace: string, { sessionId, hasLeft }: GivenWork): Promise<void> {
  const { given, isClosed } = givenTo(workspace, sessionId);
  if (given.length === 0) return;
  const found = await findWorkingFiles(workspace);
  const left = found.filter(({ place, stats }) => !isClosed(place) && hasLeft(place, stats.ctimeMs));
  noteCopies(
    left.map(({ place }) => place),
    given,
    ["", sessionId],
  );
}

/**
 * The guides give working files the same names in each conversation. Whoever begins to work finds these names free: what others have
 * written of private files is put away, each conversation's where it alone reads.
 */
export function putWorkingFilesAway(workspace: string, sessionId: string): void {
  const folder = realPathOf(path.join(workspace, WORK_FOLDER));
  const away = path.join(folder, GIVEN_FOLDER);
  const files = writtenCopies().filter(({ copy }) => isPathIn(folder, copy) && !isPathIn(away, copy));
  if (files.length === 0) return;
  const atWork = [sessionId, ...findAtWork()];
  const readersOf = (copy: string) => files.flatMap((file) => (file.copy === copy ? file.sessionId : []));
  const free = distinct(files.map(({ copy }) => copy)).filter(
    (copy) => !readersOf(copy).some((reader) => atWork.includes(reader)),
  );
  for (const owner of distinct(free.map((copy) => readersOf(copy)[0] ?? ""))) {
    const own = files.filter(({ copy }) => free.includes(copy) && readersOf(copy)[0] === owner);
    const place = path.join(away, owner);
    try {
      mkdirSync(place, { recursive: true });
      const originals = distinct(own.flatMap((file) => file.originals));
      noteCopies([place], [place, ...originals], ["", ...distinct(own.map((file) => file.sessionId))]);
      for (const copy of distinct(own.map((file) => file.copy))) {
        const target = path.join(place, path.relative(folder, copy));
        mkdirSync(path.dirname(target), { recursive: true });
        if (existsSync(copy)) renameSync(copy, target);
      }
      dropCopies(own.map(({ copy }) => copy));
    } catch (error) {
      getLogger("files").warn("working files of %s stay in their place: %s", owner, errorMessage(error));
    }
  }
}

const MOST_AT_ONCE = 10;
const EXCERPT_CHARS = 6000;
/** Of all that was given together. */
const GIVEN_CHARS = 20_000;

const OF_GIVEN =
  "something that comes from the private files: of a person or matter in them, one of their figures, or what was worked out from these, " +
  "such as a total. (False for what the user's other papers say as well, as an invoice, a letter about something else, or the name and " +
  "the address of the firm.)";

/** What may tell of the private files. */
interface Said {
  readonly name: string;
  /** Empty where only the calls that have made it can say what it holds. */
  read(): Promise<string> | string;
}

/** Which of these say something of what was `given`, by the conversation's model. Null for one without a verdict. */
export async function judgeSaid(
  given: readonly string[],
  said: readonly Said[],
  { describeCalls, judge }: Pick<GivenWork, "describeCalls" | "judge">,
): Promise<readonly (boolean | null)[]> {
  if (said.length === 0) return [];
  const mostChars = Math.floor(GIVEN_CHARS / given.length);
  const read = await Promise.all(given.map((copy) => textOf(copy, mostChars)));
  const found: (boolean | null)[] = [];
  for (let at = 0; at < said.length; at += MOST_AT_ONCE) {
    const some = said.slice(at, at + MOST_AT_ONCE);
    const texts = await Promise.all(some.map((one) => one.read()));
    const named = texts.flatMap((text, index) => (text ? [[`file_${index + 1}`, text]] : []));
    const statements = some.map(({ name }, index) =>
      texts[index]
        ? `\`file_${index + 1}\` says ${OF_GIVEN}`
        : `The calls have put into ${JSON.stringify(name)} ${OF_GIVEN}`,
    );
    const verdicts = await judge({
      texts: {
        private_files: read.join("\n\n"),
        ...Object.fromEntries(named),
        ...(named.length < some.length && { calls: describeCalls() }),
      },
      statements,
    });
    found.push(...some.map((_one, index) => verdicts?.[index] ?? null));
  }
  return found;
}

/**
 * Of the user's files. Who opens one that was there before finds in it what everybody could read, so there only what was added counts.
 * Without a verdict a new one tells of what was given: nobody else has worked with it yet, and whoever wants to read it asks the user.
 */
export async function findTelling(workspace: string, work: GivenWork): Promise<readonly string[]> {
  const { given, isClosed } = givenTo(workspace, work.sessionId);
  if (given.length === 0) return [];
  const isGiven = ({ movedFrom }: ChangedFile) => movedFrom !== undefined && isClosed(movedFrom);
  const written = work.files.filter((file) => !isClosed(file.place) && (isGiven(file) || !file.movedFrom));
  const asked = written.filter((file) => !isGiven(file));
  const said = asked.map(({ place, isNew }) => ({
    name: path.basename(place),
    read: () => (isNew ? textOf(place) : ""),
  }));
  const verdicts = await judgeSaid(given, said, work);
  const telling = asked.filter(({ isNew }, index) => verdicts[index] ?? isNew);
  return [...written.filter(isGiven), ...telling].map(({ place }) => place);
}

/** Empty for pictures, and for what else holds no text. */
export async function textOf(place: string, mostChars = EXCERPT_CHARS): Promise<string> {
  const stats = await lstat(place).catch(() => null);
  const text = stats?.isFile() ? await readText({ place, stats }).catch(() => "") : "";
  return firstUnits(text.replaceAll("\f", "\n").trim(), mostChars);
}
