import { type Change, nameIn } from "./file-change.ts";
import type { EarlierFile } from "./file-content.ts";
import type { VersionFiles } from "./found-files.ts";
import type { RecordedChanges } from "./recorded-changes.ts";

/** The files as they were before their turns: in the record itself, or in the version that holds them. */
export class EarlierFiles {
  readonly #records: RecordedChanges;
  readonly #versions: VersionFiles;

  constructor({ records, versions }: { readonly records: RecordedChanges; readonly versions: VersionFiles }) {
    this.#records = records;
    this.#versions = versions;
  }

  /** The files before their turns, without those that nobody holds. Each reading of a version starts several programs. */
  async of(sessionId: string, changes: readonly Change[]): Promise<Map<Change, EarlierFile>> {
    const folder = this.#records.folderOf(sessionId) ?? "";
    const originals = new Map<Change, EarlierFile>();
    const stored = new Map<string, Change[]>();
    for (const change of changes)
      if (change.original && "revision" in change.original) {
        const { revision } = change.original;
        stored.set(revision, [...(stored.get(revision) ?? []), change]);
      } else if (change.original) originals.set(change, change.original);
    for (const [revision, held] of stored) {
      const read = (some: readonly Change[]) =>
        this.#versions.readFiles(
          folder,
          revision,
          some.map((change) => nameIn(folder, change)),
        );
      const files = await read(held).catch(() => null);
      for (const change of held) {
        // One that is damaged must not keep the others back.
        const found = files ?? (await read([change]).catch(() => null));
        const file = found?.get(nameIn(folder, change));
        if (file) originals.set(change, file);
      }
    }
    return originals;
  }

  /** Those of versions are asked for only as the files go back. */
  async addDates(sessionId: string, originals: Map<Change, EarlierFile>): Promise<void> {
    const folder = this.#records.folderOf(sessionId) ?? "";
    for (const [change, earlier] of originals) {
      if (earlier.writtenAt || !change.original || !("revision" in change.original)) continue;
      const times = await this.#versions.writtenTimes(folder, change.original.revision);
      originals.set(change, { ...earlier, writtenAt: times.get(nameIn(folder, change)) });
    }
  }
}
