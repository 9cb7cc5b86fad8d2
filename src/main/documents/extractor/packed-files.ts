/* What lies in an archive. Whoever gets one by mail unpacks it, so its files are looked at as if they came alone. */

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { unpackEntry, withZipArchive } from "../../base/zip-archive.ts";
import { isArchive } from "../document-format.ts";

const MOST_NAMED = 1000;
/** Of all that is unpacked. */
const MOST_BYTES = 128 * 1024 * 1024;
const FILES_AT_ONCE = 4;

export interface PackedFile<Found> {
  readonly name: string;
  /** Null where nobody could look: the file is locked, damaged, too large or an archive too, or there was no time left. */
  readonly found: Found | null;
}

export interface PackedText {
  /** Null where there is none to read, as in a film, or nobody can. */
  readonly text: string | null;
  /** Whether it is a document that nobody knows, or not all of it. */
  readonly isUnread: boolean;
}

/** Throws for an archive that can't be opened. The looks end at `lastSecond` of this process. */
export async function lookIntoArchive<Found>(
  filePath: string,
  look: (file: string) => Promise<Found>,
  lastSecond: number,
): Promise<PackedFile<Found>[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-packed-"));
  try {
    return await withZipArchive(filePath, MOST_NAMED, async (archive) => {
      const entries = [...archive.values()];
      const found = new Map<string, Found | null>();
      let room = MOST_BYTES;
      // A thick scan must not cost the letters beside it.
      const queue = entries.toSorted((one, other) => one.declaredBytes - other.declaredBytes).entries();
      const work = async () => {
        for (const [index, entry] of queue) {
          const left = 1000 * (lastSecond - process.uptime());
          if (left <= 0 || entry.declaredBytes > room) continue;
          room -= entry.declaredBytes;
          // Some files are read by their ending.
          const place = `${index}${path.extname(entry.name)}`;
          const file = path.join(folder, place);
          const looking = unpackEntry(entry, folder, place).then(() => (isArchive(file) ? null : look(file)));
          found.set(entry.name, await withinTime(looking, left, () => null).catch(() => null));
        }
      };
      await Promise.all(Array.from({ length: FILES_AT_ONCE }, work));
      return entries.map(({ name }) => ({ name, found: found.get(name) ?? null }));
    });
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
