import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { appendFile, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import type * as z from "zod";
import { decodeText, withLostSigns } from "../../shared/charsets/index.ts";
import { SHOWN_DATA_VARIABLE, type ShownData } from "../../shared/engine-plugins/index.ts";
import {
  answerAsJson,
  type Command,
  type Environment,
  errorText,
  Refusal,
  setting,
  type Terminal,
  whileLocked,
} from "../base/index.ts";
import { type LaterChanges, laterChanges, noteOrigin, passOriginOn } from "./later-changes.ts";
import { linesOfFile } from "./lines-of-file.ts";
import {
  changesUndone,
  isAsMade,
  isEarlier,
  isFreeFor,
  linesIn,
  lockOf,
  noteChanged,
  noteLeft,
  noteMade,
  noteOthersWork,
  noteWritten,
  type Undone,
} from "./made-files.ts";
import { shortList } from "./short-list.ts";

export const refusal = (code: string, message: string, members: object = {}) =>
  new Refusal(code, { message, ...members });

const CHANGED_SINCE = (file: string) =>
  `${file} exists and is not as these programs made it, so it may hold the user's own work. Nothing was written. ` +
  "Name another file for the result, or delete this one first if only you have changed it. To change that file itself, " +
  "read it as it is now and change only what must change.";

const ANOTHERS_WORK = (file: string) =>
  `Another conversation of the user's has made ${file}, so nothing was written. Name another file for the result. If it is ` +
  "to take that one's place, run the same command again.";

const CHANGED_MEANWHILE = (file: string) =>
  `Somebody saved ${file} while this ran, so nothing was written. Run the same command again.`;

const UNDOES_CHANGES = (file: string) =>
  `${file} was changed after it was made, so nothing was written. "lost" in "undone" stands in the file and not in what was to ` +
  'take its place, and "back" was changed or taken out and would stand there again. Put what is to stay into your text ' +
  "too, and run the same command again: then it replaces the file. Or change the file itself instead.";

const MADE_FROM_OLD_TEXT =
  'Files made from much the same text have been changed since then. In this new file, "back" stands again, ' +
  'which was changed or taken out there, and "lost" is missing. Unless the user wants that, correct your text and make the ' +
  "file again.";

const OPEN_ELSEWHERE =
  "Another program, such as Excel, has this file open. Its window shows the file as it was, and saving there would undo " +
  "this change. Tell the user to open the file anew, and what they have changed there to save under another name first.";

const LOCK_PAUSE_MS = 20;

function othersWork(code: string, message: string, file: string): Refusal {
  noteOthersWork(file);
  return refusal(code, message);
}

export const extensionOf = (file: string) => path.extname(file).toLowerCase();

/** One run of an office command. Its files are taken from the command line in the order in which they are asked for. */
export class OfficeCall {
  readonly env: Environment;
  readonly cwd: string;
  readonly options: {
    readonly pages?: string;
    readonly sheet?: string[];
    readonly flatten?: boolean;
    readonly template?: string;
    readonly track?: string;
    readonly author?: string;
    readonly final?: boolean;
    readonly accept?: string[];
    readonly reject?: string[];
    readonly any?: boolean;
    readonly everywhere?: boolean;
    readonly words?: boolean;
    readonly language?: string;
    readonly box?: string[];
    readonly black?: string[];
    readonly open?: string[];
    readonly absent?: string[];
    readonly checked?: string[];
    readonly dpi?: string;
    readonly below?: string;
    readonly paper?: string;
    readonly columns?: string;
    readonly orientation?: string;
    readonly chapter?: string;
    readonly before?: string;
    readonly size?: string;
    readonly lineSpacing?: string;
    readonly runOn?: boolean;
    readonly countOn?: boolean;
    readonly duplex?: boolean;
    readonly unnumbered?: boolean;
    readonly unsigned?: boolean;
    readonly uncommented?: boolean;
  };
  readonly #words: string[];
  readonly #inputs: string[] = [];
  readonly #usage: string;

  constructor({ env, cwd, args, script }: Terminal, forms: readonly string[]) {
    const options = {
      pages: { type: "string" },
      sheet: { type: "string", multiple: true },
      flatten: { type: "boolean" },
      template: { type: "string" },
      track: { type: "string" },
      author: { type: "string" },
      final: { type: "boolean" },
      accept: { type: "string", multiple: true },
      reject: { type: "string", multiple: true },
      any: { type: "boolean" },
      everywhere: { type: "boolean" },
      words: { type: "boolean" },
      language: { type: "string" },
      box: { type: "string", multiple: true },
      black: { type: "string", multiple: true },
      open: { type: "string", multiple: true },
      absent: { type: "string", multiple: true },
      checked: { type: "string", multiple: true },
      dpi: { type: "string" },
      below: { type: "string" },
      paper: { type: "string" },
      columns: { type: "string" },
      orientation: { type: "string" },
      chapter: { type: "string" },
      before: { type: "string" },
      size: { type: "string" },
      lineSpacing: { type: "string" },
      runOn: { type: "boolean" },
      countOn: { type: "boolean" },
      duplex: { type: "boolean" },
      unnumbered: { type: "boolean" },
      unsigned: { type: "boolean" },
      uncommented: { type: "boolean" },
    } as const;
    const { values, positionals } = parseArgs({ args: [...args], options, allowPositionals: true });
    this.env = env;
    this.cwd = cwd;
    this.options = values;
    this.#words = positionals;
    this.#usage = forms.map((form) => `${path.basename(script)} ${form}`).join("\n");
    // What another of these programs takes would be dropped without a word, such as the wish for tracked changes.
    const others = Object.keys(values).filter((name) => !this.#usage.includes(`--${name}`));
    if (others.length > 0)
      throw refusal(
        "USAGE",
        `It takes no --${others.join(" and no --")}, so nothing was written.\n${this.#usage}`,
      );
  }

  get inputs(): readonly string[] {
    return this.#inputs;
  }

  /** Undefined where none is asked for. */
  get dpi(): number | undefined {
    const { dpi } = this.options;
    if (dpi === undefined) return undefined;
    if (Number(dpi) > 0) return Number(dpi);
    throw refusal("USAGE", "--dpi takes a number, such as 600.");
  }

  get wordsLeft(): number {
    return this.#words.length;
  }

  /** Mostly names the output. */
  get lastWord(): string {
    return this.#words.at(-1) ?? "";
  }

  misuse(): Refusal {
    return refusal("USAGE", this.#usage);
  }

  word(): string {
    const word = this.#words.shift();
    if (!word) throw this.misuse();
    return word;
  }

  input(...extensions: string[]): string {
    const file = this.#file(extensions);
    if (!existsSync(file)) throw refusal("NOT_FOUND", `There is no file ${file}.`);
    this.#inputs.push(file);
    return file;
  }

  /** The user's own file that gives a new one its look. */
  template(...extensions: string[]): string | null {
    if (this.options.template === undefined) return null;
    this.#words.unshift(this.options.template);
    return this.input(...extensions);
  }

  /** Never one of the inputs, nor what somebody else has written: the user's work stays as it is. */
  output(...extensions: string[]): string {
    return this.free(this.#file(extensions));
  }

  /** Of a command that changes a file and leaves the rest of it: whoever names that file again means it. */
  outputOf(source: string, ...extensions: string[]): string {
    const file = this.#file(extensions);
    return file === source ? file : this.free(file);
  }

  /** Of a command that gives a file another form, such as a letter its PDF. */
  formOf(source: string, ...extensions: string[]): string {
    return this.free(this.#file(extensions), source);
  }

  /** The same file, if it may be written. */
  free(file: string, source?: string): string {
    if (this.#inputs.includes(file))
      throw refusal(
        "SAME_FILE",
        `${file} is what the result is made from. Name another file for the result, last. To change that file itself, then move the result to its name.`,
      );
    if (!isAsMade(file)) throw othersWork("CHANGED_SINCE", CHANGED_SINCE(file), file);
    if (!isFreeFor(file, setting(this.env, "TOVIX_SESSION_ID"), source))
      throw refusal("ANOTHERS_WORK", ANOTHERS_WORK(file));
    return file;
  }

  #file(extensions: readonly string[]): string {
    const file = path.resolve(this.cwd, this.word());
    if (!extensions.length || extensions.includes(extensionOf(file))) return file;
    throw refusal("WRONG_FORMAT", `${file} must end in ${extensions.join(" or ")}.\n${this.#usage}`);
  }
}

/** `forms` are the command lines that it takes, as the agent is told them after a wrong one. */
export function officeCommand(
  forms: readonly string[],
  work: (call: OfficeCall) => Promise<object>,
): Command {
  return answerAsJson((terminal) => work(new OfficeCall(terminal, forms)));
}

export function checked<Value>(value: unknown, schema: z.ZodType<Value>, file: string): Value {
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  const issues = parsed.error.issues.flatMap((issue) => complaints(issue));
  throw refusal("INVALID_INPUT", `${file}: ${shortList(issues, 10).join("; ")}`);
}

/** Where several forms are possible, the one that fits best tells what is wrong. */
function complaints(issue: z.core.$ZodIssue, place: readonly PropertyKey[] = []): string[] {
  const path = [...place, ...issue.path];
  const forms = issue.code === "invalid_union" ? issue.errors : [];
  const [nearest] = forms
    .map((issues) => ({
      isOther: isOtherKind(issues),
      told: issues.flatMap((each) => complaints(each, path)),
    }))
    .sort((one, other) => Number(one.isOther) - Number(other.isOther) || one.told.length - other.told.length);
  return nearest?.told ?? [path.length ? `${path.join(".")}: ${issue.message}` : issue.message];
}

/** Such as a text where a record was given. */
const isOtherKind = (issues: readonly z.core.$ZodIssue[]): boolean =>
  issues.some(
    (issue) =>
      issue.path.length === 0 &&
      (issue.code === "invalid_type" || (issue.code === "invalid_union" && issue.errors.every(isOtherKind))),
  );

/** All that the agent's scripts write for these programs comes in here. */
export const readText = async (file: string) => withLostSigns(decodeText(await readFile(file)));

export async function readJson<Value>(
  file: string,
  schema: z.ZodType<Value>,
  withTexts: (json: string) => string = longNumbersQuoted,
): Promise<Value> {
  let value: unknown;
  try {
    value = JSON.parse(withTexts(withEscapedSigns(await readText(file))));
  } catch (error) {
    throw refusal("INVALID_INPUT", `${file}: ${errorText(error)}`);
  }
  return checked(value, schema, file);
}

/** Python writes the lost ones as "\u0092". */
const withEscapedSigns = (json: string): string =>
  /\\u00[89]/.test(json)
    ? json.replace(/\\(?:u00([89][\da-f])|.)/gis, (piece, code) =>
        code ? withLostSigns(String.fromCharCode(Number.parseInt(code, 16))) : piece,
      )
    : json;

const TEXTS_AND_NUMBERS = /\\.|"|-?\d[\d.eE+-]*/gs;
/** An order's or a bank card's. Excel keeps 15 digits of a number, and JavaScript hardly more. */
const LONG_NUMBER = /^-?\d{16,}$/;
/** Most files have none outside their texts, and a large one takes seconds to go through. */
const MAY_HAVE_LONG_NUMBER = /[:,[\s]-?\d{16}/;

/** Of 0.90 a number keeps 0.9. Programs write no such zero, but for the one of 12.0. */
const WITH_LAST_ZERO = /^-?\d+\.\d+0$/;

/** A JSON text in which such a number is a text, so that none of its digits is lost. */
const longNumbersQuoted = (json: string): string =>
  MAY_HAVE_LONG_NUMBER.test(json) ? quoted(json, (number) => LONG_NUMBER.test(number)) : json;

/** For a file that shows its numbers as they are written. */
export const shownNumbersQuoted = (json: string): string =>
  quoted(json, (number) => LONG_NUMBER.test(number) || WITH_LAST_ZERO.test(number));

/** For a field that is a number all the same. */
export const withoutQuotes = (value: unknown): unknown =>
  typeof value === "string" && WITH_LAST_ZERO.test(value) ? Number(value) : value;

function quoted(json: string, isText: (number: string) => boolean): string {
  let isInText = false;
  return json.replace(TEXTS_AND_NUMBERS, (piece) => {
    if (piece === '"') isInText = !isInText;
    return !isInText && isText(piece) ? `"${piece}"` : piece;
  });
}

/** A file as it was read, before it or a copy of it was changed. */
export interface Former {
  readonly file: string;
  readonly content: Uint8Array;
}

/**
 * An earlier file of that name stays whole until the new one is. The page makes a card of the answer's `output`.
 * Where the result takes the place of the file that it was changed `from`, a save in the meantime would be lost.
 */
export async function writeOutput(output: string, content: Uint8Array, from?: Former): Promise<Written> {
  // Commands of two conversations may have the same process id. A long name leaves no room for a whole UUID.
  const part = `${output}.${randomUUID().slice(0, 8)}.part`;
  let undone: Undone | undefined;
  const replaced = from?.file === output ? from.content : null;
  const made = replaced ? null : { content, lines: await linesIn(content) };
  await mkdir(path.dirname(output), { recursive: true });
  try {
    await writeFile(part, content);
    await whileLocked(
      lockOf(output),
      () => sleep(LOCK_PAUSE_MS),
      async () => {
        if (replaced && !(await readFile(output)).equals(replaced))
          throw othersWork("CHANGED_MEANWHILE", CHANGED_MEANWHILE(output), output);
        // Also by way of a copy it is the same text, and what differs was to be changed.
        const goesOn = replaced !== null || (from !== undefined && isEarlier(output, from.content));
        const changes = made && !goesOn ? await changesUndone(output, made) : null;
        undone = changes?.undone;
        // What was worked into the user's own file does not make it one of ours.
        const isOurs = isAsMade(output);
        // A large file takes a minute to make, and the user may have saved the old one since that began.
        if (!isOurs && !replaced) throw othersWork("CHANGED_SINCE", CHANGED_SINCE(output), output);
        if (changes && !changes.isKnown) throw refusal("UNDOES_CHANGES", UNDOES_CHANGES(output), { undone });
        const former = replaced ?? (existsSync(output) ? await readFile(output) : "");
        await rename(part, output);
        if (isOurs && made && !goesOn) await noteMade(output, made, changes);
        else if (isOurs) noteWritten(output, content);
        if (isOurs && from) noteChanged(output, content, from.content);
        noteLeft(output, content, former);
      },
    );
  } finally {
    await rm(part, { force: true });
  }
  return {
    output,
    ...(undone && { undone }),
    ...(isOpenElsewhere(output) && { openElsewhere: OPEN_ELSEWHERE }),
  };
}

interface Written {
  readonly output: string;
  readonly undone?: Undone;
  readonly openElsewhere?: string;
}

/**
 * For a file made from a text of the agent's, perhaps in the `form` of another file. `lines` are those of a PDF, in which they
 * can't be told any more.
 */
export async function writeMade(
  output: string,
  content: Uint8Array,
  {
    source,
    lines,
    form,
  }: { readonly source: string; readonly lines?: readonly string[]; readonly form?: Uint8Array },
): Promise<Written & { changedSince?: { note: string; files: Record<string, LaterChanges> } }> {
  const written = await writeOutput(output, content);
  const shown = lines ?? (await linesOfFile(content)) ?? [];
  const files = await laterChanges(output, shown, (form && (await linesOfFile(form))) ?? []);
  if (!lines) await noteOrigin(output, { content, source, lines: shown });
  const hasChanges = Object.keys(files).length > 0;
  return { ...written, ...(hasChanges && { changedSince: { note: MADE_FROM_OLD_TEXT, files } }) };
}

/** For a file that is changed, or whose changed copy gets a name of its own. */
export async function writeChanged(output: string, content: Uint8Array, from: Former): Promise<Written> {
  const written = await writeOutput(output, content, from);
  await passOriginOn(from, { file: output, content });
  return written;
}

/** Answers whether it stands below the assistant's answer. Nobody sees what a background job or a sub-agent shows. */
export async function showBelowAnswer({ env }: OfficeCall, shown: ShownData): Promise<boolean> {
  const place = env[SHOWN_DATA_VARIABLE];
  if (place) await appendFile(place, `${JSON.stringify(shown)}\n`);
  return Boolean(place);
}

/** By the file that LibreOffice, Excel or Word keeps beside it meanwhile. Word leaves out two letters of a longer name. */
function isOpenElsewhere(file: string): boolean {
  const { dir, base } = path.parse(file);
  const marks = [`.~lock.${base}#`, `~$${base}`, `~$${base.slice(2)}`];
  return marks.some((mark) => existsSync(path.join(dir, mark)));
}

/** Reads a list such as "1,4-6" into numbers from 1, in the order written. */
export function pageNumbers(written: string, pageCount: number): number[] {
  return written.split(",").flatMap((piece) => {
    const [, from, to = from] = /^\s*(\d+)(?:-(\d+))?\s*$/.exec(piece) ?? [];
    const [first, last] = [Number(from), Number(to)];
    if (!(first >= 1 && first <= last && last <= pageCount))
      throw refusal("NO_SUCH_PAGE", `"${piece}" names no pages between 1 and ${pageCount}.`);
    return Array.from({ length: last - first + 1 }, (_, offset) => first + offset);
  });
}
