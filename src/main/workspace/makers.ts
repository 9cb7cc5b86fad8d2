import path from "node:path";
import { errorMessage, getLogger, JsonDocument, statOrNull } from "../base/index.ts";
import { fileMakersPath } from "../config/index.ts";
import type { BeforeJobs } from "./before-jobs.ts";
import { type ChangingCall, lastChangeOf, mayHaveMade, namesFile, namesFolderOf } from "./changing-call.ts";
import { CLOCK_STEP_MS, type TurnOfCommand } from "./versions/index.ts";

/** A command that a turn is about to run. */
export interface StartingCommand extends TurnOfCommand {
  readonly sessionId: string;
  readonly id: string;
  readonly input: object;
  readonly startsJob?: boolean | undefined;
}

export type CommandsTurn = Omit<StartingCommand, "id" | "input"> & { readonly folder: string };

/** From its start on. */
export interface Command extends StartingCommand, CommandsTurn {
  readonly startedAt: number;
  /** Infinite while it runs. */
  endedAt: number;
  /** Then it has made nothing, whatever else changed meanwhile. */
  readonly onlyReads: boolean;
  /** What a background job was to write and had not yet. */
  readonly beforeJobs: ReturnType<BeforeJobs["untouched"]>;
  /** How many bytes background jobs have written meanwhile. Infinite while it runs, and where nobody knows. */
  jobsWrote: number;
}

/** Made what nobody knows whose it is. */
export const UNCLEAR = "";
/** Each is kept with its words, and only the files of the present turns are held against them. */
const MOST_COMMANDS = 200;
/** So many files are known after a restart, the latest ones. */
const MOST_KEPT = 2000;
/** Of one file. */
const MOST_TIMES = 50;
/** One command may have made a thousand files. */
const WRITE_AFTER_MS = 500;

interface Maker {
  readonly turnId: string | null;
  readonly at: number;
  readonly leftAt: number | null;
}

/** Which commands ran when, and whose turn has made what stands in a place. */
export class Makers {
  /** The latest, of all conversations. */
  #commands: readonly Command[] = [];
  /** Also for the next start, which looks at what a turn had done as the application ended. */
  readonly #document = new JsonDocument<[location: string, maker: Maker][]>({
    file: fileMakersPath,
    parse: (content) => (Array.isArray(content) ? content : undefined),
    isExpendable: true,
  });
  #known: Map<string, Maker> | undefined;
  /** Which turns have written a file, by its place: the latest, with the time that it had then. */
  readonly #leftAt = new Map<string, readonly Pick<Maker, "turnId" | "leftAt">[]>();
  /** When the user has saved a file while a command ran, by its place. */
  readonly #savedByHand = new Map<string, readonly number[]>();
  #timer: NodeJS.Timeout | undefined;

  /**
   * Whose turn has made what stands in a place since then. Null where the user has taken changes back: no turn whose
   * commands ran meanwhile has done that.
   */
  get #makers(): Map<string, Maker> {
    this.#known ??= new Map(this.#document.readOr([]));
    return this.#known;
  }

  begin(command: Omit<Command, "startedAt" | "endedAt" | "jobsWrote">): Command {
    const [endedAt, jobsWrote] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
    const begun = { ...command, startedAt: Date.now(), endedAt, jobsWrote };
    this.#commands = [...this.#commands, begun].slice(-MOST_COMMANDS);
    return begun;
  }

  isCommand(id: string): boolean {
    return this.#commands.some((one) => one.id === id);
  }

  /** Whether a turn of the conversation has run commands and has not ended. */
  isAtWork(sessionId: string, endedTurns: ReadonlySet<string>): boolean {
    return this.#commands.some((one) => one.sessionId === sessionId && !endedTurns.has(one.turnId));
  }

  /** Those that may have made something, or what a place held then. */
  commandsAt(time: number, folder: string, location = ""): readonly Command[] {
    if (this.isByHand(location, time)) return [];
    return this.#commands.filter(
      (one) =>
        !one.onlyReads &&
        one.folder === folder &&
        time >= one.startedAt - CLOCK_STEP_MS &&
        time < one.endedAt + 1,
    );
  }

  noteByHand(location: string, savedAt: number): void {
    this.#savedByHand.set(location, [...(this.#savedByHand.get(location) ?? []), savedAt]);
    if (this.#makers.get(location)?.leftAt === savedAt) this.#makers.delete(location);
  }

  /** Whether the user has saved what the file held then, though a command ran. */
  isByHand(location: string, time: number): boolean {
    return this.#savedByHand.get(location)?.some((savedAt) => Math.abs(savedAt - time) <= 1) ?? false;
  }

  /** Whether a turn has written what a file held then, or git has for one. */
  isOfTurn(folder: string, location: string, time: number): boolean {
    return this.#turnsAt(folder, location, time).length > 0;
  }

  /** Whether a turn may have gone on with its own work: what a file held at the first time, and at the second. */
  isOfSameTurn(folder: string, location: string, [before, now]: readonly [number, number]): boolean {
    const turns = this.#turnsAt(folder, location, before);
    return this.#turnsAt(folder, location, now).some((one) => turns.includes(one));
  }

  /** The turn that has written what a file held then. Where that is not known, all whose commands ran. */
  #turnsAt(folder: string, location: string, time: number): readonly (string | null)[] {
    if (this.isByHand(location, time)) return [];
    const known = this.#leftAt.get(location)?.filter(({ leftAt }) => leftAt === time) ?? [];
    const ran = this.commandsAt(time, folder, location).filter((one) => mayHaveMade(one, location));
    return (known.length > 0 ? known : ran).map(({ turnId }) => turnId);
  }

  /** Whether commands of other turns ran beside this one that may have made something. */
  haveOthersRunBeside({ turnId, folder, startedAt, endedAt }: Command): boolean {
    return this.#commands.some(
      (one) =>
        one.turnId !== turnId &&
        one.folder === folder &&
        !one.onlyReads &&
        one.startedAt < endedAt &&
        one.endedAt > startedAt,
    );
  }

  /** Of a change that came while a command ran: how many bytes background jobs can have written for it. */
  mostOfJobs(changedAt: number, folder: string): number {
    const commands = this.commandsAt(changedAt, folder);
    return Math.min(...commands.map(({ jobsWrote }) => jobsWrote));
  }

  /** Those that no command has made that names them. */
  withoutMade(folder: string, files: readonly string[]): readonly string[] {
    return files.filter((name) => {
      const file = path.resolve(folder, name);
      const madeAt = statOrNull(file)?.birthtimeMs ?? 0;
      return !this.commandsAt(madeAt, folder).some((one) => namesFile(one, file));
    });
  }

  /** Whether a command of the turn that ran as the file last changed speaks of it, or a script that it has run. */
  isNamed(turnId: string, folder: string, location: string): boolean {
    return this.commandsAt(lastChangeOf(location), folder, location).some(
      (one) => one.turnId === turnId && namesFile(one, location),
    );
  }

  note(location: string, turnId: string | null): void {
    const leftAt = standsSince(location);
    this.#makers.delete(location);
    this.#makers.set(location, { turnId, at: Date.now(), leftAt });
    if (turnId)
      this.#leftAt.set(
        location,
        [...(this.#leftAt.get(location) ?? []), { turnId, leftAt }].slice(-MOST_TIMES),
      );
    this.#timer ??= setTimeout(() => this.write(), WRITE_AFTER_MS).unref();
  }

  write(): void {
    if (!this.#timer) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    try {
      this.#document.write([...this.#makers].slice(-MOST_KEPT));
    } catch (error) {
      getLogger("file-changes").warn("who has made which file is not kept: %s", errorMessage(error));
    }
  }

  /** Where the user has taken changes back since then. */
  takenBackSince(time: number): string[] {
    return this.madeSince(null, time);
  }

  madeSince(turnId: string | null, time: number): string[] {
    return [...this.#makers].flatMap(([location, maker]) =>
      maker.turnId === turnId && maker.at >= time ? location : [],
    );
  }

  /** The files that stand as they went back when the user had taken changes back, whenever that was. */
  asTakenBack(): string[] {
    return [...this.#makers].flatMap(([location, { turnId, leftAt }]) =>
      turnId === null && leftAt !== null && leftAt === standsSince(location) ? location : [],
    );
  }

  /** The same for one place, also where nothing was left. */
  isAsTakenBack(location: string): boolean {
    const known = this.#makers.get(location);
    return known?.turnId === null && known.leftAt === standsSince(location);
  }

  /** Whether a place stands as another turn has left it since a command began. "either" where that may have done it as well. */
  leftBy(
    command: Pick<Command, "turnId" | "folder" | "startedAt">,
    location: string,
  ): "others" | "either" | undefined {
    const { turnId, folder } = command;
    const maker = this.of(location, [command]);
    if (maker) return maker === turnId ? undefined : "others";
    const likely = likeliest(this.commandsAt(lastChangeOf(location), folder, location), location);
    const others = likely.filter((one) => one.turnId !== turnId);
    if (others.length === 0) return undefined;
    return others.length === likely.length ? "others" : "either";
  }

  /** Undefined where nothing was found out yet. */
  of(location: string, [first]: readonly Pick<ChangingCall, "startedAt">[]): string | null | undefined {
    const known = this.#makers.get(location);
    const isSame = known && known.at >= (first?.startedAt ?? 0) && known.leftAt === standsSince(location);
    return isSame ? known.turnId : undefined;
  }
}

export function isWorkOf(turnId: string, all: readonly Command[], location: string): boolean {
  const likely = likeliest(all, location);
  return likely.length > 0 && likely.every((one) => one.turnId === turnId);
}

/** Of several turns' commands that ran when a file changed, the one that names it has changed it, or else its folder. */
function likeliest(all: readonly Command[], location: string): readonly Command[] {
  const ran = all.filter((one) => mayHaveMade(one, location));
  if (ran.every((one) => one.turnId === ran[0]?.turnId)) return ran;
  const naming = ran.filter((one) => namesFile(one, location));
  const around = naming.length > 0 ? naming : ran.filter((one) => namesFolderOf(one, location));
  return around.length > 0 ? around : ran;
}

/** As versions name it. */
export function standsSince(location: string): number | null {
  return statOrNull(location)?.ctimeMs ?? null;
}
