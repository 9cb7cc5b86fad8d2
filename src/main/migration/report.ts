import { errorMessage, isPlainRecord, reportStartupProblem } from "../base/index.ts";

const TAG = "[data-migration]";

export function tell(text: string): void {
  console.info(`${TAG} ${text}`);
}

export function warn(text: string): void {
  console.warn(`${TAG} ${text}`);
}

/** A file that stops a part of the migration. What belongs to that part stays as it is for the next start. */
export class UnusableFile extends Error {
  readonly file: string;

  constructor(file: string, cause: unknown) {
    super(errorMessage(cause), { cause });
    this.file = file;
  }
}

/** Tells the user too: what was not brought forward is missing from the window. */
export function reportFailure(what: string, error: unknown, fallbackFile: string): void {
  warn(`${what}: ${errorMessage(error)}`);
  const file = fileOf(error) ?? fallbackFile;
  reportStartupProblem({ code: "FILE_NOT_MIGRATED", file, reason: errorMessage(error) });
}

function fileOf(error: unknown): string | undefined {
  if (error instanceof UnusableFile) return error.file;
  return isPlainRecord(error) && typeof error.path === "string" ? error.path : undefined;
}
