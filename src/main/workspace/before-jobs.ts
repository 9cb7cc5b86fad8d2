import { errorMessage, getLogger, JsonDocument, statOrNull } from "../base/index.ts";
import { filesBeforeJobsPath } from "../config/index.ts";
import type { WorkspaceVersionService } from "./versions/index.ts";

/** A file as somebody else has left it to a job. */
interface LeftFile {
  /** The turn that has started the job. */
  readonly turnId: string;
  /** 0 where there was none. */
  readonly changedAt: number;
  /** When somebody has gone on with it although it did not stand so any more: the job may have written there by then. */
  readonly mixedAt?: number;
}

/** What a job has written, and from where it can be taken back. */
export interface WrittenByJob {
  readonly files: readonly string[];
  /** By which the version is known that has them as they stood before. */
  readonly name: string;
  /** Others have written there too, and the job perhaps before them. */
  readonly isMixed: boolean;
}

const MOST_FILES = 500;

/**
 * How files stood before the background jobs that are to write them: the turn that tells of a job's end goes back to that.
 * Others may go on with such a file until the job writes there, also after a restart.
 */
export class BeforeJobs {
  readonly #versions: Pick<WorkspaceVersionService, "keepBeside" | "baselineAt">;
  /** By path, until a turn has told of the job's end. */
  readonly #document = new JsonDocument<Record<string, LeftFile>>({
    file: filesBeforeJobsPath,
    parse: (content) =>
      typeof content === "object" && content ? (content as Record<string, LeftFile>) : undefined,
    isExpendable: true,
  });

  constructor(versions: Pick<WorkspaceVersionService, "keepBeside" | "baselineAt">) {
    this.#versions = versions;
  }

  /** As a turn starts a job. One that starts its job anew goes back to before the first. */
  async start(folder: string, turnId: string, files: readonly string[]): Promise<void> {
    const left = this.#document.readOr({});
    const fresh = files.filter((file) => {
      const known = left[file];
      return known?.turnId !== turnId || known.changedAt === lastChangeAt(file);
    });
    await this.#keep(folder, turnId, fresh);
  }

  /** When somebody has gone on with a file that had stood so since `stoodSince`. */
  async follow(folder: string, file: string, stoodSince: number): Promise<void> {
    const known = this.#document.readOr({})[file];
    if (!known) return;
    if (known.changedAt === stoodSince) return this.#keep(folder, known.turnId, [file]);
    const mixedAt = lastChangeAt(file);
    const isKept = await this.#versions.keepBeside(folder, mixedNameOf(known.turnId), [file]);
    const present = this.#document.readOr({})[file];
    if (isKept && present) this.#replace([file], [[file, { ...present, mixedAt }]]);
  }

  async #keep(folder: string, turnId: string, files: readonly string[]): Promise<void> {
    if (files.length === 0) return;
    const left = files.map((file) => [file, { turnId, changedAt: lastChangeAt(file) }] as const);
    this.#replace(files, left);
    await this.#versions.keepBeside(folder, nameOf(turnId), files);
  }

  /** The version that holds what a job was to write as it stood before. */
  versionBefore(folder: string, { name }: WrittenByJob, begun: number) {
    return this.#versions.baselineAt(folder, begun, name);
  }

  /** Those that stand as they were left to a job, with the times of their last changes. */
  untouched(): ReadonlyMap<string, number> {
    const files = Object.entries(this.#document.readOr({}));
    const left = files.filter(([file, { changedAt }]) => changedAt > 0 && lastChangeAt(file) === changedAt);
    return new Map(left.map(([file, { changedAt }]) => [file, changedAt]));
  }

  /** Those of the files that a job has written. Answers each once: later looks at the job tell nothing new. */
  takeWritten(files: readonly string[]): readonly WrittenByJob[] {
    const left = this.#document.readOr({});
    const written = new Map<string, WrittenByJob>();
    for (const file of files) {
      const { turnId, changedAt, mixedAt } = left[file] ?? {};
      const present = lastChangeAt(file);
      if (turnId === undefined || changedAt === present) continue;
      const isMixed = mixedAt !== undefined && mixedAt !== present;
      const name = isMixed ? mixedNameOf(turnId) : nameOf(turnId);
      written.set(name, { name, isMixed, files: [...(written.get(name)?.files ?? []), file] });
    }
    this.#replace(files, []);
    return [...written.values()];
  }

  #replace(files: readonly string[], left: readonly (readonly [string, LeftFile])[]): void {
    if (files.length === 0) return;
    const others = Object.entries(this.#document.readOr({})).filter(([file]) => !files.includes(file));
    try {
      this.#document.write(Object.fromEntries([...others, ...left].slice(-MOST_FILES)));
    } catch (error) {
      getLogger("own-files").warn("what jobs are to write is not followed: %s", errorMessage(error));
    }
  }
}

const lastChangeAt = (file: string): number => statOrNull(file)?.ctimeMs ?? 0;

const nameOf = (turnId: string): string => `jobs of ${turnId}`;
const mixedNameOf = (turnId: string): string => `beside ${nameOf(turnId)}`;
