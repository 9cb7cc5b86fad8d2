import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { isFileUrl } from "../shared/addresses/index.ts";
import {
  ASKS_ONLY_ON_THEIR_WORD,
  COPIES_FILE,
  type FileReader,
  HAS_COPY,
  isInClosedData,
  isPathIn,
  KEPT_PRIVATE_NAME,
  OWN_DATA_CLOSED,
  PASSED_OVER_LIST,
  PRIVATE_PLACES_FILE,
  privateNamesIn,
  privatePlacesFor,
  SEES_NAMES,
  trashFolders,
  WORKING_COMMANDS_FILE,
} from "../shared/engine-plugins/index.ts";
import {
  distinct,
  escapeRegExp,
  fieldsOf,
  type LooseRecord,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../shared/values/index.ts";
import { BODY_KEYS, placeOf, targetPaths } from "./file-tools.ts";
import { addMember, addRemark, resultText, withoutFoundIn } from "./tool-result.ts";
import { WORK_FOLDER } from "./work-folder.ts";

const KEPT_PRIVATE = `\`${PASSED_OVER_LIST}\` names it below \`# private\` in its workspace, so no tool opens it, nor the saved versions and indexes, which hold it too`;
const OPEN_ELSEWHERE =
  "Another conversation has this from what the user keeps private, and it is open there alone";
const IN_TRASH = "This lies in the user's trash, with what they keep private, so no tool or command opens it";
const GO_ON =
  `${ASKS_ONLY_ON_THEIR_WORD} this very file, or one in this folder, or if their request can't be answered without it, call \`read\` with ` +
  "this path now, even if you have just done so, and ask nothing first: a card asks them, and this conversation gets a copy of the file, or the names in the folder. " +
  `Otherwise go on without it. To add lines at a file's end, run nothing but \`printf '\\nTEXT' >> FILE\`: that needs no reading. Only what the user wants private no more you take off \`${PASSED_OVER_LIST}\`, which opens it to all conversations. ` +
  "To send it to somebody without your reading it, they use their own mail program: tell them so.";
const OWN_DATA =
  `${OWN_DATA_CLOSED}. Its data may tell what other conversations were about, and the user keeps something private, so no tool or ` +
  "command opens it. `job_logs` shows what a job has printed. What an earlier conversation said, the user can look up there: ask them " +
  "if you need it, and otherwise go on without it.";
/** For a command, which finds no such file. */
export const STANDS_FOR_PRIVATE = `[Tovix: \`${KEPT_PRIVATE_NAME}\` is no file. It stands for the name of one that the user keeps private, and no command opens that. ${GO_ON}]`;
const LEFT_OUT = `[Tovix: what the user keeps private is left out. If their request can't be answered without it, call \`read\` for \`${KEPT_PRIVATE_NAME}\` in the folder where it may lie: a card asks them.]`;

/** They hold words, and a client's name may be a folder's too. */
const WORDS = [...BODY_KEYS, "pattern"];
/** Elsewhere a single word may be what is searched for, or a title. */
const ASKS_FOR_PLACE = /path|file|folder|dir|cwd/i;

/** File systems keep times less exactly than clocks. */
const CLOCK_STEP_MS = 10;

/** For whom something is private. */
export interface Reader {
  /** The user's: they name the copies of what was attached to them. */
  readonly messages?: readonly string[];
  /** The conversation, which may read what it has written with the user's leave. */
  readonly sessionId?: string;
  /** The names that it was last shown a placeholder for. */
  readonly hidden?: readonly string[];
}

/** The first place in a call that the user keeps from the model. Commands are kept from it by their confinement. */
export function findPrivatePlace(directory: string, args: unknown, reader?: Reader): string | undefined {
  const isPrivate = privateFilesIn(directory, reader);
  const named = Object.entries(fieldsOf(args)).flatMap(([key, value]) =>
    [value]
      .flat()
      .filter((item) => typeof item === "string")
      .filter((item) => path.isAbsolute(item) || (!WORDS.includes(key) && mayNamePlace(key, item)))
      .map(fileOf),
  );
  return [...named, ...placesInParts(args), ...targetPaths(args, directory)]
    .map((place) => placeMeant(directory, place, isPrivate, reader?.hidden))
    .find((place) => place !== undefined);
}

/**
 * Also for a hidden name, which the model has only a placeholder for: the private file in that folder, of several the one that it was last
 * shown so. Where that were several it is the folder, whose names the user can let the model see.
 */
function placeMeant(
  directory: string,
  place: string,
  isPrivate: (file: string) => boolean,
  hidden: readonly string[] = [],
): string | undefined {
  const folder = path.dirname(path.resolve(directory, place));
  const names = path.basename(place) === KEPT_PRIVATE_NAME ? namesIn(folder) : [];
  const closed = names.map((name) => path.join(folder, name)).filter(isPrivate);
  const shown = closed.filter((file) => hidden.includes(path.basename(file)));
  const [meant, another] = shown.length > 0 ? shown : closed;
  if (another) return folder;
  return meant ?? (isPrivate(place) ? place : undefined);
}

/** The names of folders aren't hidden. */
function namesIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.flatMap((entry) => (entry.isDirectory() ? [] : entry.name));
  } catch {
    // The model may have made the path up.
    return [];
  }
}

/** For the model. */
export function refusalOfPrivate(directory: string, place: string, reader?: Reader): string {
  const { data } = privatePlacesFor(directory, process.env.TOVIX_USER_DATA_DIR ?? "", files);
  if (files.pathsOf(path.resolve(directory, place)).some((file) => isInClosedData(data, file)))
    return OWN_DATA;
  if (isInTrash(path.resolve(directory, place))) return `${IN_TRASH}. ${GO_ON}`;
  const reason = isOpenElsewhere(directory, place, reader?.sessionId)
    ? OPEN_ELSEWHERE
    : `${reasonFor(directory, place)}: ${KEPT_PRIVATE}`;
  return `${reason}. ${GO_ON}`;
}

const isInTrash = (place: string): boolean =>
  trashFolders(process.env).some((folder) => isPathIn(placeOf(folder), placeOf(place)));

/** The same where the conversation has been given it. */
export const refusalWithCopy = (copy: string): string =>
  `${HAS_COPY}: ${JSON.stringify(copy)}. To read or send it, name that copy in its place: a mail brings it under the name of the file. ` +
  "The user is asked before a mail goes out.";

/**
 * Whether it is a file or folder of the user's. The application keeps copies and texts of others, which tell of several
 * files.
 */
export function isUsers(place: string): boolean {
  const file = placeOf(place);
  const isKept = isPathIn(placeOf(process.env.TOVIX_USER_DATA_DIR ?? ""), file);
  const stats = statSync(file, { throwIfNoEntry: false });
  return (
    !isKept &&
    !file.split(path.sep).includes(WORK_FOLDER) &&
    (stats?.isFile() || stats?.isDirectory()) === true
  );
}

const MOST_NAMES = 500;

/** For the model, when the user has agreed: "his October payslip" may have any name. What `staysOpen` does so for the whole conversation. */
export function describePrivateFolder(folder: string, names: readonly string[], staysOpen: boolean): string {
  const shown = names.slice(0, MOST_NAMES).map((name) => JSON.stringify(name));
  const more = names.length > MOST_NAMES ? `, and ${names.length - MOST_NAMES} more` : "";
  return (
    `${SEES_NAMES} ${JSON.stringify(folder)}, and read the files there that they mean: ${shown.join(", ") || "none"}${more}. ` +
    "Call `read` for all of these now, in one step. If their words don't tell which ones they mean, ask them. " +
    (staysOpen
      ? "For others they are asked once more in this turn. In later turns of this conversation, scheduled ones too, you can do the same " +
        "without a question, also for files that are new by then."
      : "For others, and in a later turn, they are asked once more.")
  );
}

function isOpenElsewhere(directory: string, file: string, here = ""): boolean {
  const paths = files.pathsOf(path.resolve(directory, file));
  const others = copiedFiles().filter(({ sessionId }) => sessionId && sessionId !== here);
  return others.some(({ copy }) => paths.includes(textOf(copy)));
}

const copiedFiles = () => recordsOf(fieldsOf(readAppData(COPIES_FILE)).files);

/** The private files that a conversation has copies of, each with one of these. */
export const filesGivenTo = (
  sessionId: string,
): readonly { readonly file: string; readonly copy: string }[] =>
  copiedFiles().flatMap((one) =>
    sessionId && one.sessionId === sessionId
      ? listOf(one.originals).map((file) => ({ file: textOf(file), copy: textOf(one.copy) }))
      : [],
  );

/** The user has not named all of it themselves, and would wonder. What it seems to say is in a file whose name may tell something. */
function reasonFor(directory: string, file: string): string {
  const lists = fieldsOf(readAppData(PRIVATE_PLACES_FILE));
  const paths = files.pathsOf(path.resolve(directory, file));
  const isClosedByTovix = Object.entries(lists).some(([folder, places]) =>
    Object.entries(fieldsOf(places)).some(
      ([name, place]) => paths.includes(path.join(folder, name)) && textOf(fieldsOf(place).original) !== "",
    ),
  );
  return isClosedByTovix
    ? "Tovix has closed this, not the user, since it seems to say the same as something that they keep private, or to be the same form with other entries, or since a job could read that before it wrote here, or since nobody has looked yet whether a conversation that knows it has told of it here. If you or a job wrote it, write a new one without that. Only the user can open it"
    : "The user keeps this private";
}

/** Such as the files of a mail, whose `filename` is what the recipient sees. Other words of a part may be the name of a client. */
const placesInParts = (args: unknown): string[] =>
  Object.values(fieldsOf(args))
    .flatMap((value) => recordsOf([value].flat()))
    .map(({ filename, ...part }) => (part.path ? part : { filename, ...part }))
    .flatMap((part) =>
      Object.entries(part).flatMap(([key, item]) => (ASKS_FOR_PLACE.test(key) ? [item] : [])),
    )
    .filter((item) => typeof item === "string")
    .map(fileOf);

const mayNamePlace = (key: string, item: string): boolean => ASKS_FOR_PLACE.test(key) || /[./\\]/.test(item);

/** A sentence that begins with "File:" passes for an address, and need not be a valid one. */
function fileOf(item: string): string {
  try {
    return isFileUrl(item) ? fileURLToPath(item) : item;
  } catch {
    return item;
  }
}

/**
 * Whether a command that has failed, or what it has printed, speaks of something closed to it: a private place, a folder around one, the
 * application's data, the list itself, or `sudo`, which can't run while anything is closed.
 */
export function speaksOfPrivate(directory: string, words: string, reader?: Reader): boolean {
  const { places, data } = placesClosedTo(directory, reader);
  const said = words.normalize().replace(/~(?=\/)|\$HOME\b/g, process.env.HOME ?? "~");
  const namesOf = (place: string) => {
    const parts = path.relative(directory, place).split(path.sep);
    return parts.some((part) => [WORK_FOLDER, ".."].includes(part)) ? parts.slice(-1) : parts;
  };
  const names = [PASSED_OVER_LIST, KEPT_PRIVATE_NAME, "sudo", ...places.flatMap(namesOf)];
  const inData = (data?.folders ?? []).flatMap((folder) =>
    said
      .split(folder)
      .slice(1)
      .map((rest) => folder + rest),
  );
  return (
    names.some((name) => name && isWholeIn(said, name.normalize())) ||
    inData.some((rest) => !data?.open.some((place) => rest.startsWith(place)))
  );
}

/** Git goes on past what it may not look into, and begins so when it gives up. */
const GAVE_UP = /^fatal: /m;

/**
 * Of a command that names nothing private, as `du -a` or `wc -l *`: it came upon something private in a folder, said so, and went on. "" where
 * something else was denied to it. A program that has ended over it says so in another form.
 */
export function noteOnPassed(directory: string, command: string, printed: string, reader?: Reader): string {
  const places = placesClosedTo(directory, reader).places.map((place) => path.basename(place));
  const names = [KEPT_PRIVATE_NAME, ...places].map((name) => name.normalize());
  const namesPrivate = (words: string) => names.some((name) => isWholeIn(words.normalize(), name));
  const denied = printed.match(/^.*: Permission denied$/gm) ?? [];
  const hasPassed = denied.length > 0 && denied.every(namesPrivate);
  return hasPassed && !namesPrivate(command) && !GAVE_UP.test(printed) ? PASSED : "";
}
const PASSED =
  '[Tovix: "Permission denied" stands here only for what the user keeps private. The program that says so has left that out and gone on with all ' +
  "else: this alone is no failure, and needs no second run.]";

const MOST_CLOSED = 5;

/**
 * Of the user's private places, those that a job may have needed which has failed: what its answer names, and what lies in the folder where it
 * ran. Many programs pass over settings that they can't read, and say nothing of it.
 */
export function closedToFailedJob(directory: string, result: LooseRecord, reader?: Reader): string[] {
  const { status, health, cwd, lastOutput, stdout, stderr } = fieldsOf(parseJson(resultText(result) ?? ""));
  if (status !== "failed" && fieldsOf(health).ok !== false) return [];
  const said = [lastOutput, fieldsOf(stdout).text, fieldsOf(stderr).text].map(textOf).join("\n").normalize();
  const folder = placeOf(textOf(cwd));
  const mayBeNeeded = (place: string) =>
    path.dirname(place) === folder || isNamedIn(said, path.basename(place).normalize());
  return distinct(placesClosedTo(directory, reader).places.map(placeOf))
    .filter((place) => mayBeNeeded(place) && isUsers(place))
    .slice(0, MOST_CLOSED)
    .map((place) => path.relative(placeOf(directory), place));
}

/** For the model, beside the names of these places. */
export const PROGRAM_CANNOT_READ =
  "The user keeps the places in `closedToPrograms` private, so no job or command that you start can read them. If the program needs one to run, that " +
  "is why it has failed, and another try changes nothing. Tell the user which file it is, and that they can start the program themselves in a " +
  "terminal: there it reads the file, and you don't. To try your changes out, give the program made-up values, in its environment or in a " +
  "copy of its folder. Stop no program that still runs with such a file: you could not start it again.";

/** ".env.example" is another file than ".env". */
const isNamedIn = (said: string, name: string): boolean =>
  new RegExp(`(?<![\\p{L}\\p{N}_-])${escapeRegExp(name)}(?![.-]?[\\p{L}\\p{N}_])`, "u").test(said);

/** A folder's name, such as 家长, may begin many words that have nothing to do with it. */
const isWholeIn = (said: string, name: string): boolean =>
  new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(name)}(?![\\p{L}\\p{N}])`, "u").test(said);

/** As one text to compare. */
export const listedPrivate = (directory: string): string =>
  privateNamesIn(files.read(path.join(directory, PASSED_OVER_LIST))).join("\n");

/** "Nobody may see it" is often said of somebody who uses the same computer. */
const OPEN_TO_PEOPLE =
  "[Tovix: this closes it to you and to the user's other conversations, not to people. Whoever sits at this computer under their login can open it " +
  "in the file manager, and find this conversation in the list and by the search beside it, with all that stands here. If the user may mean such people, " +
  "tell them so in one sentence, with what helps: a password on the file, deleting this conversation, and a login of their own on the computer. " +
  "Nor can commands and jobs that you start read it. Where a program needs it, stop none that runs: only the user can start it again.]";

/** Whoever has written these lines would take for closed what they mean. `before` are the names that were there. */
export function notesOnList(directory: string, before: string, isWrittenByModel: boolean): string[] {
  const isPrivate = privateFilesIn(directory);
  const known = before.split("\n");
  const added = listedPrivate(directory)
    .split("\n")
    .filter((name) => name && !known.includes(name));
  const idle = added.filter((name) =>
    ["NFC", "NFD"]
      .map((form) => path.join(placeOf(directory), name.normalize(form)))
      .every((place) => !existsSync(place) || !isPrivate(place)),
  );
  // The application adds lines too, of which the user has said nothing.
  if (idle.length === 0) return isWrittenByModel && added.length > 0 ? [OPEN_TO_PEOPLE] : [];
  return [
    `[Tovix: these lines on \`${PASSED_OVER_LIST}\` close nothing, since nothing is there: ${idle.map((name) => JSON.stringify(name)).join(", ")}. ` +
      "A file or folder is named by its path from the workspace's top folder, also one outside, as `../Downloads/list.csv`, and no pattern closes any. " +
      "Add the right names below them now, before you call anything private.]",
  ];
}

/** As the engine shows what is in a folder. */
const LISTED_FOLDER = /^<path>(.*)<\/path>\n<type>directory<\/type>\n/;

export const listsFolder = (result: unknown): boolean => LISTED_FOLDER.test(resultText(result) ?? "");

/**
 * A search for certain names, such as "*.txt", takes files of these names whatever `.ignore` says, a folder is shown whole, and an
 * index may be older than what stands there. The names alone may tell something.
 */
export function leaveOutPrivateFiles(directory: string, result: LooseRecord, reader?: Reader): boolean {
  const isPrivate = privateFilesIn(directory, reader);
  const { matches } = fieldsOf(parseJson(resultText(result) ?? ""));
  if (Array.isArray(matches)) {
    const shown = recordsOf(matches).filter(({ sourcePath }) => !isPrivate(textOf(sourcePath)));
    if (shown.length === matches.length) return false;
    addMember(result, "matches", shown);
    return true;
  }
  const found = textOf(result.output);
  const folder = LISTED_FOLDER.exec(found)?.[1] ?? "";
  const shown = withoutFoundIn(found, (file) => isPrivate(path.resolve(folder, file)));
  if (shown === found) return false;
  result.output = shown;
  return true;
}

/** A search says so wherever it could have found something private. Said only where it has, that would confirm a guess. */
export function holdsPrivateFiles(directory: string, searched: string, reader?: Reader): boolean {
  const { places, data } = placesClosedTo(directory, reader);
  const folders = files.pathsOf(path.resolve(directory, searched));
  return [...places, ...(data?.folders ?? [])].some((place) =>
    folders.some((folder) => isPathIn(folder, place)),
  );
}

export const tellLeftOut = (result: LooseRecord): void => addRemark(result, "leftOut", LEFT_OUT);

/** Those of the private places that aren't there, as one text to compare. */
export function missingPrivateFiles(directory: string): string {
  const { lists, places } = privatePlacesFor(directory, process.env.TOVIX_USER_DATA_DIR ?? "", files);
  return lists.length > 0 ? places.filter((place) => !existsSync(place)).join("\n") : "";
}

const files: FileReader = {
  read(file) {
    try {
      return readFileSync(file, "utf8");
    } catch {
      // One workspace with an odd list must not stop the work in all others.
      return "";
    }
  },
  // Also by its other name: a link may lead there, or from there.
  pathsOf: (place) => [path.resolve(place), placeOf(place)],
  variables: process.env,
};

/** A list that the application keeps in its data folder. Undefined where there is none yet. */
export const readAppData = (name: string): unknown =>
  parseJson(files.read(`${process.env.TOVIX_USER_DATA_DIR ?? ""}/${name}`));

export function privateFilesIn(directory: string, reader?: Reader): (file: string) => boolean {
  const { places, data } = placesClosedTo(directory, reader);
  return (file) =>
    files
      .pathsOf(path.resolve(directory, file))
      .some((name) => isInClosedData(data, name) || places.some((place) => isPathIn(place, name)));
}

/** Tells what another conversation may just have written of something private, and nobody has had the time to close. */
export function unseenFilesFor({ sessionId }: Reader): (file: string) => boolean {
  const others = recordsOf(readAppData(WORKING_COMMANDS_FILE)).filter(
    (command) => command.sessionId !== sessionId,
  );
  return (file) =>
    others.some(
      ({ workspace, since }) =>
        isPathIn(textOf(workspace), placeOf(file)) &&
        (statSync(file, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= Number(since) - CLOCK_STEP_MS,
    );
}

export function placesClosedTo(directory: string, { messages = [], sessionId }: Reader = {}) {
  const all = privatePlacesFor(directory, process.env.TOVIX_USER_DATA_DIR ?? "", files, sessionId);
  // A link may lead to the workspace.
  const inWorkspace = (copy: string) => path.resolve(directory, path.relative(placeOf(directory), copy));
  const attached = all.attachments.filter((copy) =>
    messages.some((text) => text.includes(copy) || text.includes(inWorkspace(copy))),
  );
  const places = all.places.filter((place) => !attached.includes(place));
  return { places, data: all.data, workspaces: all.workspaces };
}
