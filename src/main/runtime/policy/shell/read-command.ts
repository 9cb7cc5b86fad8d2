import path from "node:path";
import { ASK_VARIABLE, MORE_REACH } from "../../../../shared/engine-plugins/index.ts";
import { parseShellCommand, type ShellCall } from "../../../tools/index.ts";
import { isRiskyProgram } from "../confirmed-actions.ts";
import { expandWord, TEMP, UNKNOWN } from "./expansion.ts";
import { readArguments, readGitCall } from "./options.ts";
import {
  callsStartedBy,
  INTERPRETERS,
  isAssignment,
  programName,
  runsItsInput,
  SHELLS,
  scriptsGivenTo,
  withoutLeadIn,
} from "./starters.ts";
import { filesWrittenBy, isKnownWriter, namesHandedOn, withNamesIn } from "./written-files.ts";

/** Where a command begins. */
export interface CommandPlace {
  /** Absolute; empty when it is not known. */
  readonly folder: string;
  readonly home: string;
}

export interface ProgramCall {
  /** Without its folder, in lower case. */
  readonly program: string;
  /** The same as it was written. */
  readonly name: string;
  readonly words: readonly string[];
  /** The words of the one before it, which starts it, hold all of it. */
  readonly isStarted: boolean;
  /** Every path that one of the words may name: absolute, or beginning with `UNKNOWN`. */
  pathsOf(word: string): string[];
}

export interface CommandReading {
  /** Every call that the command may make, those inside `bash -c`, `xargs` and their like included. */
  readonly calls: readonly ProgramCall[];
  /** Every path that it may change or go into, as far as its words tell: absolute, or beginning with `UNKNOWN`. */
  readonly touched: readonly string[];
  /** The same if each folder that it enters is there: where else it would go, only its confinement has to know. */
  readonly meant: readonly string[];
  /** Those of the touched places that it asks to change, by `ASK_VARIABLE`. */
  readonly asked: readonly string[];
  /** Those of them that it goes into. */
  readonly entered: readonly string[];
  /** Texts that it hands to interpreters of other languages. */
  readonly foreignScripts: readonly string[];
  /** What it sets for its programs, as `NAME=value`: it may change what they do. */
  readonly settings: readonly string[];
  /** It hands something that it downloads to a shell. */
  readonly runsDownload: boolean;
  /** It is too tangled to be followed, so it may do anything. */
  readonly isUnreadable: boolean;
}

/** Where a shell may be, and where it is if it has entered each folder so far. */
interface Folders {
  readonly possible: readonly string[];
  readonly meant: readonly string[];
}

/** Bounds the work for one command: it is read on the main loop. */
const MAX_WORDS = 20_000;
const MAX_FOLDERS = 64;
const MAX_SCRIPT_DEPTH = 8;

const DOWNLOADERS = ["curl", "wget"];
const FOLDER_CHANGERS = ["cd", "pushd"];
const FOLDER_LEAVERS = [...FOLDER_CHANGERS, "popd", "source", "."];
const DECLARERS = ["export", "local", "declare", "readonly", "typeset", "env"];

const isJudged = (program: string) =>
  isRiskyProgram(program) ||
  isKnownWriter(program) ||
  FOLDER_CHANGERS.includes(program) ||
  INTERPRETERS.has(program);

/**
 * What a command line may do. Which branches run is not known, so every folder that it enters and every value
 * that it assigns counts for all that follows, but for the folders of another shell, as in brackets. Only after
 * `cd folder &&` is the folder certain.
 */
export function readCommand(command: string, place: CommandPlace): CommandReading {
  const reading = new Reading(place);
  reading.read(command, 0);
  return reading;
}

class Reading implements CommandReading {
  readonly calls: ProgramCall[] = [];
  readonly touched: string[] = [];
  readonly meant: string[] = [];
  readonly asked: string[] = [];
  readonly entered: string[] = [];
  readonly foreignScripts: string[] = [];
  readonly settings: string[] = [];
  runsDownload = false;
  isUnreadable = false;
  #wordsLeft = MAX_WORDS;
  /** Replaced at each change, so that a call keeps those of its moment. `PWD` holds the folders. */
  #variables: ReadonlyMap<string, readonly string[]>;
  /** Where it stands if it has entered each folder so far. */
  #meantFolders: readonly string[];

  /** Where the shell is once a call has succeeded, for the calls of which that is certain. */
  readonly #foldersAfter = new Map<ShellCall | null, readonly string[]>();

  constructor({ folder, home }: CommandPlace) {
    this.#meantFolders = [folder || UNKNOWN];
    this.#variables = new Map([
      ["HOME", [home]],
      ["TMPDIR", [TEMP]],
      ["PWD", this.#meantFolders],
    ]);
  }

  read(command: string, depth: number): void {
    const { pipelines, complete } = parseShellCommand(command);
    const leftBy = new Map<ShellCall | null, Folders>([[null, this.#folders]]);
    for (const pipeline of pipelines) {
      for (const [index, call] of pipeline.entries()) {
        this.isUnreadable ||= depth > MAX_SCRIPT_DEPTH;
        if (this.isUnreadable) return;
        this.#folders = leftBy.get(call.follows) ?? this.#folders;
        this.#takeInItsFolder(call, pipeline.slice(0, index), depth);
        leftBy.set(call, this.#folders);
      }
    }
    if (complete) return;
    // A quote that never ends hides what follows it.
    const unquoted = command.replace(/["'`]|\$\{(?![^}]*\})/g, " ");
    if (unquoted === command) this.isUnreadable = true;
    else this.read(unquoted, depth + 1);
  }

  get #folders(): Folders {
    return { possible: this.#variables.get("PWD") ?? [], meant: this.#meantFolders };
  }

  set #folders({ possible, meant }: Folders) {
    // This runs before each call, and a long script has many variables to copy.
    if (possible !== this.#variables.get("PWD"))
      this.#variables = new Map(this.#variables).set("PWD", possible);
    this.#meantFolders = meant;
  }

  #takeInItsFolder(call: ShellCall, feeders: readonly ShellCall[], depth: number): void {
    const possible = this.#variables.get("PWD") ?? [];
    const certain = this.#foldersAfter.get(call.afterSuccessOf);
    if (certain) this.#variables = new Map(this.#variables).set("PWD", certain);
    const before = this.#variables;
    const callsBefore = this.calls.length;
    this.#take(call, feeders, depth);
    if (certain) this.#add("PWD", possible);
    const [program, target = "-", ...more] = call.words;
    const moves = this.calls.slice(callsBefore).some((made) => FOLDER_LEAVERS.includes(made.program));
    if (program === "cd" && !target.startsWith("-") && more.length === 0) {
      const entered = pathsOf(target, before);
      if (entered.length > 0 && entered.length <= MAX_FOLDERS) this.#foldersAfter.set(call, entered);
    } else if (certain && !moves) this.#foldersAfter.set(call, certain);
  }

  #take(call: ShellCall, feeders: readonly ShellCall[], depth: number): void {
    const written = withoutLeadIn(call.words);
    this.#assign(call.words.slice(0, call.words.length - written.length));
    this.#touch(call.outputs);
    const words = this.#withProgramExpanded(written);
    if (words.length === 0) return;
    this.#noteVariables(words);
    const names = namesHandedOn(programName(words[0]), words.slice(1), feeders);
    if (names && !this.#spend(names.length * words.length)) return;
    const filled = names && withNamesIn(words, names);
    const whole = filled ?? words;
    const added = filled ? [] : (names ?? []);
    for (const started of callsStartedBy(whole, isJudged)) {
      if (!this.#spend(started.length + feeders.length)) return;
      this.#note(started === whole ? started : [...started, ...added], started !== whole && !names);
      this.runsDownload ||= runsDownload(started, feeders);
      if (INTERPRETERS.has(programName(started[0])))
        this.foreignScripts.push(
          ...started.slice(1),
          ...call.documents,
          ...feeders.flatMap((feeder) => [...feeder.words, ...feeder.documents]),
        );
      const folders = this.#folders;
      for (const script of scriptsGivenTo(started, call.documents, feeders)) this.read(script, depth + 1);
      if (SHELLS.has(programName(started[0]))) this.#folders = folders;
    }
  }

  #note([name = "", ...words]: readonly string[], isStarted: boolean): void {
    const program = programName(name);
    const variables = this.#variables;
    this.calls.push({ program, name, words, isStarted, pathsOf: (word) => pathsOf(word, variables) });
    this.#touch(filesWrittenBy(program, words));
    // Whether git changes anything there, a confined command finds out as after `cd`.
    if (program === "git")
      this.entered.push(...readGitCall(words).folders.flatMap((folder) => pathsOf(folder, variables)));
    if (!FOLDER_CHANGERS.includes(program)) return;
    const [target = "~"] = readArguments(words).operands;
    // "-" leads back to a folder that counts already.
    if (target === "-") return;
    this.#touch([target]);
    this.entered.push(...pathsOf(target, variables));
    this.#add("PWD", pathsOf(target, variables));
    const meant = pathsOf(target, this.#asMeant());
    if (meant.length <= MAX_FOLDERS) this.#meantFolders = meant;
  }

  /** `$TOOL -rf x`, where the command has set TOOL. */
  #withProgramExpanded(words: readonly string[]): readonly string[] {
    const [program = "", ...rest] = words;
    if (!program.includes("$")) return words;
    return [...(expandWord(program, this.#variables).at(-1) ?? "").split(/\s+/), ...rest];
  }

  #noteVariables([program = "", ...words]: readonly string[]): void {
    const [name = "", keyword, ...values] = words;
    if (DECLARERS.includes(program)) this.#assign(words);
    else if (program === "read") for (const word of words) this.#add(word, [UNKNOWN]);
    else if (program === "for") this.#add(name, keyword === "in" ? this.#expand(values) : [UNKNOWN]);
  }

  #assign(words: readonly string[]): void {
    for (const word of words.filter(isAssignment)) {
      const sign = word.indexOf("=");
      const value = word.slice(sign + 1);
      if (word.slice(0, sign) !== ASK_VARIABLE) this.settings.push(word);
      if (word.slice(0, sign) === ASK_VARIABLE && word !== MORE_REACH) {
        this.#touch([value]);
        this.asked.push(...pathsOf(value, this.#variables));
      }
      this.#add(word.slice(0, sign).replace("+", ""), this.#expand([value]));
    }
  }

  #add(name: string, values: readonly string[]): void {
    const known = [...new Set([...(this.#variables.get(name) ?? []), ...values])];
    const kept = name === "PWD" && known.length > MAX_FOLDERS ? [UNKNOWN] : known;
    this.#variables = new Map(this.#variables).set(name, kept);
  }

  #expand(words: readonly string[]): string[] {
    return words.flatMap((word) => expandWord(word, this.#variables));
  }

  #touch(words: readonly string[]): void {
    for (const word of words) {
      // `>(…)` is a pipe to a call that is listed by itself.
      const paths = word.startsWith(">(") ? [] : pathsOf(word, this.#variables);
      if (!this.#spend(paths.length)) return;
      this.touched.push(...paths);
      if (paths.length > 0) this.meant.push(...pathsOf(word, this.#asMeant()));
    }
  }

  #asMeant(): ReadonlyMap<string, readonly string[]> {
    return new Map(this.#variables).set("PWD", this.#meantFolders);
  }

  #spend(words: number): boolean {
    this.#wordsLeft -= words;
    this.isUnreadable ||= this.#wordsLeft < 0;
    return !this.isUnreadable;
  }
}

/** Joined as text: only the disk knows where `link/..` leads. */
function pathsOf(word: string, variables: ReadonlyMap<string, readonly string[]>): string[] {
  const folders = variables.get("PWD") ?? [];
  return expandWord(word, variables).flatMap((name) => {
    if (!name) return [];
    if (path.isAbsolute(name) || name.startsWith(UNKNOWN)) return [name];
    return folders.map((folder) => `${folder}/${name}`);
  });
}

/** `curl … | sh`, with whatever in between, and `sh -c "$(curl …)"`. */
function runsDownload(words: readonly string[], feeders: readonly ShellCall[]): boolean {
  const program = programName(words[0]);
  if (!SHELLS.has(program) && !["eval", "source", "."].includes(program)) return false;
  const substituted = words
    .filter((word) => /^[$<]\(/.test(word))
    .flatMap((word) => parseShellCommand(word).pipelines.flat());
  return [...substituted, ...(runsItsInput(words) ? feeders : [])].some((source) =>
    [...callsStartedBy(withoutLeadIn(source.words), isJudged)].some(([name]) =>
      DOWNLOADERS.includes(programName(name)),
    ),
  );
}
