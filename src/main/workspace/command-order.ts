import { readdirSync } from "node:fs";
import path from "node:path";
import { withinTime } from "../../shared/time-limit/index.ts";
import { type CommandReading, namesFile } from "./changing-call.ts";

interface Starting extends CommandReading {
  readonly turnId: string;
  readonly folder: string;
}

interface Working extends Starting {
  readonly since: number;
  readonly ended: Promise<void>;
}

/** Whatever takes longer mostly only reads, and keeps nobody from the file. */
const LONGEST_WRITING_MS = 10_000;
/** What names no file has mostly written by then. */
const USUAL_WRITING_MS = 3000;
/** The engine ends a command that was stopped in a moment, or is replaced itself. */
const LONGEST_STOPPING_MS = 15_000;

/**
 * Lets commands of several turns that name one file wait for each other, as the tools that write do. Each would write over
 * what the other has changed, and nobody could tell whose work the file is. Nor could anybody where they name none, as
 * two formatters or generators do, so these wait for a moment too.
 */
export class CommandOrder {
  readonly #longestMs: number;
  readonly #working = new Set<Working>();

  constructor(longestMs = LONGEST_WRITING_MS) {
    this.#longestMs = longestMs;
  }

  /** A turn that is stopped ends before its commands do, and these write on until then. */
  async whenEnded(turnId: string): Promise<void> {
    const own = [...this.#working].filter((one) => one.turnId === turnId).map(({ ended }) => ended);
    await withinTime(Promise.all(own), LONGEST_STOPPING_MS, () => undefined);
  }

  /** Answers what ends the command. */
  async enter(command: Starting): Promise<() => void> {
    const { turnId, folder } = command;
    const others = [...this.#working].filter(
      (other) =>
        other.turnId !== turnId && other.folder === folder && !(command.onlyReads && other.onlyReads),
    );
    const named = others.length > 0 ? [...command.files, ...filesAt(folder)] : [];
    const mostFor = (other: Working) => {
      const isShared = [...named, ...other.files].some(
        (file) => namesFile(command, file) && namesFile(other, file),
      );
      if (isShared) return this.#longestMs;
      return command.onlyReads || other.onlyReads ? 0 : Math.min(USUAL_WRITING_MS, this.#longestMs);
    };
    let end = (): void => undefined;
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    const working = { ...command, since: Date.now(), ended };
    this.#working.add(working);
    const waits = others.map((other) => {
      const left = other.since + mostFor(other) - Date.now();
      return left > 0 ? withinTime(other.ended, left, () => undefined) : undefined;
    });
    await Promise.all(waits);
    return () => {
      this.#working.delete(working);
      end();
    };
  }
}

/** A short name without an ending stands in many a command by chance. */
function filesAt(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => path.extname(name) !== "");
  } catch {
    return [];
  }
}
