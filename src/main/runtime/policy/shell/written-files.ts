import path from "node:path";
import { isReader, type ShellCall } from "../../../tools/index.ts";
import { SOME_NAME, UNKNOWN } from "./expansion.ts";
import { type Arguments, hasOption, optionValues, readArguments, readGitCall } from "./options.ts";
import { withoutLeadIn } from "./starters.ts";

/** Where a program's arguments name what it changes. */
interface Writer {
  /** Options whose value is written to. */
  readonly into?: readonly string[];
  /** Further options that take a value. */
  readonly withValue?: readonly string[];
  /** The operands that are changed. */
  readonly operands?: (given: Arguments) => readonly string[];
}

const list = (text: string) => text.split(" ");
const each = (programs: string, writer: Writer) =>
  list(programs).map((program) => [program, writer] as const);

export const TARGET_FOLDER = list("-t --target-directory");
const SUFFIX = list("-S --suffix");
const OUTPUT = list("-o --output --output-file --output-dir --out --outfile --outdir --out-dir");

const all = ({ operands }: Arguments) => operands;
const first = ({ operands }: Arguments) => operands.slice(0, 1);
const last = ({ operands }: Arguments) => operands.slice(-1);
const destination = (given: Arguments) => (optionValues(given, TARGET_FOLDER).length ? [] : last(given));

const isSymbolic = (given: Arguments) => hasOption(given, "-s", "--symbolic-link");

/** A second name changes the file as well, and a symbolic link nothing but its own place. */
function linked(given: Arguments): readonly string[] {
  const { operands } = given;
  if (!isSymbolic(given)) return operands;
  return operands.length === 1 ? operands.map((target) => path.posix.basename(target)) : destination(given);
}

/** Where the symbolic links lead that a call makes, and the word that names their place or folder. */
export function linksMadeBy(program: string, words: readonly string[]) {
  const given = readArguments(words, [...TARGET_FOLDER, ...SUFFIX]);
  if (!["ln", "cp"].includes(program) || !isSymbolic(given)) return { targets: [], place: "" };
  const [folder] = optionValues(given, TARGET_FOLDER);
  const isNamed = folder === undefined && given.operands.length > 1;
  return {
    targets: isNamed ? given.operands.slice(0, -1) : given.operands,
    place: folder ?? (isNamed ? (given.operands.at(-1) ?? "") : "./"),
    /** They are seen from where the command works, and not from the link. */
    isFromHere: program === "ln" && hasOption(given, "-r", "--relative"),
  };
}

/** The first operand is the script, unless an option brings it. */
function editedInPlace(given: Arguments): readonly string[] {
  if (!hasOption(given, "-i", "--in-place")) return [];
  return given.operands.slice(hasOption(given, "-e", "-f", "--expression") ? 0 : 1);
}

const WRITERS: ReadonlyMap<string, Writer> = new Map<string, Writer>([
  ...each("rm rmdir unlink shred tee sponge mkdir mkfifo chmod chown chgrp chattr trash", { operands: all }),
  ...each("mogrify dos2unix unix2dos optipng jpegoptim rename wipefs blkdiscard", { operands: all }),
  ["env", { into: list("-C --chdir") }],
  ...each("touch truncate", { withValue: list("-r --reference -s -d -t"), operands: all }),
  ["mv", { into: TARGET_FOLDER, operands: all }],
  ["ln", { into: TARGET_FOLDER, withValue: SUFFIX, operands: linked }],
  ...each("cp install", {
    into: TARGET_FOLDER,
    withValue: [...SUFFIX, ...list("-m -o -g")],
    operands: (given) => (hasOption(given, "-l", "--link") ? all : destination)(given),
  }),
  ...each("rsync scp ditto", {
    withValue: list("-e --exclude --include"),
    operands: (given) => (hasOption(given, "--remove-source-files") ? all : last)(given),
  }),
  ...each("convert magick pdfunite qpdf", { operands: last }),
  ...each("uniq split pdftotext", { operands: ({ operands }) => operands.slice(1).slice(-1) }),
  ...each("sed perl", { withValue: list("-e -f --expression"), operands: editedInPlace }),
  ...each("gzip gunzip bzip2 bunzip2 xz unxz zstd", {
    operands: (given) => (hasOption(given, "-c", "--stdout", "-l", "-t") ? [] : given.operands),
  }),
  ...each("zip patch", { into: list("--output --directory"), operands: first }),
  ["unzip", { into: ["-d"] }],
  ["sort", { into: OUTPUT, withValue: list("-k -t -S -T") }],
  [
    "curl",
    { into: [...OUTPUT, ...list("-D --dump-header -c --cookie-jar")], withValue: list("-H -d -X -u -A") },
  ],
  ["wget", { into: [...OUTPUT, ...list("-O --output-document -P --directory-prefix -a")] }],
  // Their `-o` names no file.
  ...each("column grep egrep rg ps ls ssh set sh bash test [ lsblk jq", {}),
]);

const OWN_READINGS = new Map([
  [
    "dd",
    (words: readonly string[]) => words.filter((word) => word.startsWith("of=")).map((word) => word.slice(3)),
  ],
  ["ffmpeg", (words: readonly string[]) => (words.at(-2) === "-i" ? [] : last(readArguments(words)))],
  ["pdftk", (words: readonly string[]) => words.filter((_, index) => words[index - 1] === "output")],
  ["tar", writtenByTar],
  ["git", writtenByGit],
  ["find", (words: readonly string[]) => (words.includes("-delete") ? foldersSearched(words) : [])],
]);

export const isKnownWriter = (program: string) => WRITERS.has(program) || OWN_READINGS.has(program);

/**
 * Many programs write long options with one dash: the `-o` in `-of` or `-show_entries` names no file, unless a path is
 * attached to it.
 */
function outputsOf(words: readonly string[]): readonly string[] {
  return words.flatMap((word, index) => {
    const [name = "", ...value] = word.split("=");
    if (OUTPUT.includes(name) || OUTPUT.includes(`-${name}`))
      return value.join("=") || (words[index + 1] ?? []);
    return /^-o.*[./~]/.test(word) ? word.slice(2) : [];
  });
}

/** The words of a call that name what it changes. Of a program that is not listed, only output options tell. */
export function filesWrittenBy(program: string, words: readonly string[]): readonly string[] {
  const ownReading = OWN_READINGS.get(program);
  if (ownReading) return ownReading(words);
  const writer = WRITERS.get(program);
  if (!writer) return outputsOf(words);
  const { into = [], withValue = [], operands } = writer;
  const given = readArguments(words, [...into, ...withValue]);
  return [...optionValues(given, into), ...(operands?.(given) ?? [])];
}

/** They pass on some of the lines that they get, and add none. */
const FILTERS = list("grep egrep rg sort uniq head tail tac shuf");

/** What `find` and `xargs` put in for a placeholder, or add at the end. `feeders` are the calls before it in its pipeline. */
export function namesHandedOn(
  program: string,
  words: readonly string[],
  feeders: readonly ShellCall[],
): readonly string[] | null {
  if (program === "find") return foundBy(words);
  return program === "xargs" || program === "parallel" ? namesPrinted(feeders) : null;
}

function namesPrinted(feeders: readonly ShellCall[]): readonly string[] {
  const [program = "", ...words] = withoutLeadIn(feeders.at(-1)?.words ?? []);
  // One that reads files prints what stands in them.
  const isFilter = FILTERS.includes(program) && readArguments(words, ["-n", "-c", "-e"]).operands.length < 2;
  if (isFilter && feeders.length > 1) return namesPrinted(feeders.slice(0, -1));
  if (program === "find" && !words.some((word) => /^-(?:exec|printf)/.test(word))) return foundBy(words);
  if (program === "echo") return words;
  if (program === "ls") return [...readArguments(words).operands, SOME_NAME];
  return program === "git" && words[0] === "ls-files" ? [SOME_NAME] : [UNKNOWN];
}

const foundBy = (words: readonly string[]) =>
  foldersSearched(words).map((folder) => `${folder}/${SOME_NAME}`);

const XARGS_VALUES = list("-I -0I -d -n -P -L -s -a");

/** The call with the names in place of `{}`, or of what `xargs -I` gives for it. Null where it has no such place. */
export function withNamesIn(call: readonly string[], names: readonly string[]): readonly string[] | null {
  let program = 1;
  while (call[program]?.startsWith("-")) program += XARGS_VALUES.includes(call[program] ?? "") ? 2 : 1;
  const [mark = "{}"] = optionValues(readArguments(call.slice(1, program), XARGS_VALUES), ["-I"]);
  const given = call.slice(program + 1);
  if (!mark || !given.some((word) => word.includes(mark))) return null;
  const filled = given.flatMap((word) =>
    word.includes(mark) ? names.map((name) => word.replaceAll(mark, () => name)) : word,
  );
  return [...call.slice(0, program + 1), ...filled];
}

export function foldersSearched(words: readonly string[]): readonly string[] {
  const rest = words.filter((word) => !/^-[HLP]$/.test(word));
  const end = rest.findIndex((word) => /^[-(!]/.test(word));
  const folders = end < 0 ? rest : rest.slice(0, end);
  return folders.length ? folders : ["."];
}

function writtenByTar([mode = "", ...words]: readonly string[]): readonly string[] {
  const [archive, folder] = [list("-f --file"), list("-C --directory")];
  const given = readArguments([mode.startsWith("-") ? mode : `-${mode}`, ...words], [...archive, ...folder]);
  if (hasOption(given, "-x", "--extract")) return optionValues(given, folder);
  return hasOption(given, "-t", "--list") ? [] : optionValues(given, archive);
}

export const GIT_READS = list("status log diff show blame grep ls-files rev-parse describe shortlog");

/** Whether a call prints what it reads, and changes no other files than `filesWrittenBy` names. */
export const onlyPrints = (program: string, words: readonly string[]): boolean =>
  program === "git"
    ? GIT_READS.includes(readGitCall(words).action)
    : isReader(program) || FILTERS.includes(program) || program === "sed";

function writtenByGit(call: readonly string[]): readonly string[] {
  const { folders, action, words } = readGitCall(call);
  const given = readArguments(words, list("-b --branch --depth -o --output"));
  const outputs = optionValues(given, list("-o --output"));
  if (GIT_READS.includes(action)) return outputs;
  if (action === "config" && hasOption(given, "--global", "--system") && given.operands.length > 1) {
    return ["~/.gitconfig"];
  }
  const made = action === "init" ? given.operands : given.operands.slice(1);
  return [...folders, ...outputs, ...(list("init clone worktree").includes(action) ? made : [])];
}
