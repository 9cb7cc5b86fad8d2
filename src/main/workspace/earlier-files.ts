import { type Change, nameIn } from "./file-change.ts";
import { digestOf, type EarlierFile, type FileContent } from "./file-content.ts";
import { contentIfReadable, type VersionFiles } from "./found-files.ts";
import type { RecordedChanges } from "./recorded-changes.ts";

/** Of a repository's version nobody knows more exactly when it was saved. */
const TOLERANCE_MS = 1000;
/** Of those saved since a turn changed a file, the first may be from just before. */
const MOST_VERSIONS = 2;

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

  /** A file as the turn has left it, if the next one to change it has found it so, or a version has it. Else as it stands. */
  async asLeft(ownSession: string, change: Change): Promise<FileContent | undefined> {
    const { location, entry, changedAt } = change;
    const { digest, turnId } = entry;
    const now = contentIfReadable(location);
    if (digest === undefined || digestOf(now) === digest) return now;
    for (const [sessionId, { changes }] of this.#records.conversations()) {
      const next = changes.find((one) => one.location === location && one.originalDigest === digest);
      const content = next && (await this.of(sessionId, [next])).get(next)?.content;
      if (content !== undefined) return content;
    }
    const folder = this.#records.folderOf(ownSession) ?? "";
    const name = nameIn(folder, change);
    const since = changedAt || this.#records.foldersOf(ownSession, turnId).workedSince || Date.now();
    const history = await this.#versions.history(folder).catch(() => null);
    const later = history?.ok
      ? history.versions.filter(({ timestamp }) => timestamp >= since - TOLERANCE_MS)
      : [];
    for (const { id } of later.slice(-MOST_VERSIONS).reverse()) {
      const held = await this.#versions.readFiles(folder, id, [name]).catch(() => null);
      const content = held?.get(name)?.content;
      if (content && digestOf(content) === digest) return content;
    }
    return now;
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
