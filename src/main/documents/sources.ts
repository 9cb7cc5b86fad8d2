import { statSync } from "node:fs";
import path from "node:path";
import type { Attachment } from "../../shared/records/index.ts";
import type { LivePathOf } from "./types.ts";

/** An attachment as the translators read it. */
export interface Source {
  readonly file: Attachment;
  readonly path: string;
  readonly label: string;
  /** In lower case, with its dot. */
  readonly extension: string;
  /** Null when no file is there. */
  readonly bytes: number | null;
}

export function sourceOf(file: Attachment, livePathOf: LivePathOf): Source {
  const livePath = livePathOf(file);
  const label = file.name || path.basename(livePath);
  const extension = path.extname(livePath).toLowerCase();
  return { file, path: livePath, label, extension, bytes: sizeOfFile(livePath) };
}

export function sizeOfFile(filePath: string): number | null {
  try {
    const stats = statSync(filePath);
    return stats.isFile() ? stats.size : null;
  } catch {
    return null;
  }
}
