import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import { errorMessage } from "../../base/index.ts";

/** An ordinary answer: the model reads its code and its details, and chooses another way. */
export interface FileIntelligenceFailure {
  readonly ok: false;
  readonly error: string;
  readonly coverage: "failed";
  readonly confidence: "exact";
  readonly [detail: string]: unknown;
}

export function failure(error: string, details: Record<string, unknown> = {}): FileIntelligenceFailure {
  return { ok: false, error, ...details, coverage: "failed", confidence: "exact" };
}

export interface FoundPath {
  readonly ok: true;
  readonly sourcePath: string;
  readonly stats: Stats;
}

/** Follows links. A relative path starts at the working folder, which for a tool server is the workspace. */
export async function statPath(given: string): Promise<FoundPath | FileIntelligenceFailure> {
  if (!given) return failure("PATH_REQUIRED", { sourcePath: "" });
  const sourcePath = path.resolve(given);
  try {
    return { ok: true, sourcePath, stats: await stat(sourcePath) };
  } catch (error) {
    return failure("PATH_UNAVAILABLE", { sourcePath, message: errorMessage(error) });
  }
}

/** How every answer about a path begins. */
export const factsOf = ({ sourcePath, stats }: FoundPath) =>
  ({
    ok: true,
    sourcePath,
    byteSize: stats.size,
    modifiedAt: stats.mtime.toISOString(),
    confidence: "exact",
  }) as const;
