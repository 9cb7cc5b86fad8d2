/*
 * Streams a zip out piece by piece instead of building it in memory. Files on disk and plain texts
 * are brought to one shape, a name with a size known beforehand and bytes opened on demand. The
 * generator checks all sizes first, then hands the entries to yazl one after another, the end of
 * each source starting the next. An error from a source or from yazl destroys the output, so the
 * consumer's loop ends with it.
 */
import { createReadStream } from "node:fs";
import { PassThrough, Readable } from "node:stream";
import { counted } from "../../base/index.ts";
import type { IncludedFile } from "./export-plan.ts";
import { assertImportArchiveLimits } from "./format.ts";
import { type OnProgress, trackProgress } from "./progress.ts";

export interface WrittenEntry {
  readonly name: string;
  readonly size: number;
  readonly isExecutable: boolean;
  open(): AsyncIterable<Buffer> | Iterable<Buffer>;
}

export const fileEntry = (name: string, file: Omit<IncludedFile, "relPath">): WrittenEntry => ({
  name,
  size: file.size,
  isExecutable: file.isExecutable,
  open: () => (file.text === undefined ? createReadStream(file.fullPath) : [Buffer.from(file.text)]),
});

/**
 * The size counts UTF-8 bytes, not characters: "é" is one character but two bytes.
 */
export const textEntry = (name: string, text: string): WrittenEntry => ({
  name,
  size: Buffer.byteLength(text),
  isExecutable: false,
  open: () => [Buffer.from(text)],
});

/** The bytes of a zip file. One entry is read at a time, as fast as the result is taken. */
export async function* zipped(
  entries: readonly WrittenEntry[],
  onProgress?: OnProgress,
): AsyncIterable<Buffer> {
  const sizes = entries.map(({ size }) => size);
  assertImportArchiveLimits(sizes);
  const onBytes = trackProgress(sizes, onProgress);
  const { default: yazl } = await import("yazl");
  const zip = new yazl.ZipFile();
  const output = zip.outputStream.pipe(new PassThrough());
  const fail = (error: Error) => output.destroy(error);
  let source: Readable | undefined;

  // Each is added when the one before has been read: adding thousands at once would hold up the main loop.
  const addFrom = (index: number): void => {
    // Past the last entry the zip is closed; with an empty list that happens at once.
    const entry = entries[index];
    if (!entry) {
      zip.end();
      return;
    }
    zip.addReadStreamLazy(entry.name, { mode: entry.isExecutable ? 0o100755 : 0o100644 }, (hand) => {
      // The consumer may have stopped meanwhile: a source opened now would have no reader.
      if (output.destroyed) return;
      source = Readable.from(counted(entry.open(), onBytes), { objectMode: false });
      hand(
        null,
        source.on("error", fail).on("end", () => addFrom(index + 1)),
      );
    });
  };
  zip.on("error", fail);
  try {
    addFrom(0);
    for await (const piece of output) yield piece;
  } finally {
    // Destroying the output does not reach back through the pipe, so an entry that is still being
    // read is closed here.
    source?.destroy();
  }
}
