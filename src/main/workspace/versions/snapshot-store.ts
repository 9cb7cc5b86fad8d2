/*
 * Keeps restore points of a workspace as plain folders of copied files, and compares the workspace
 * with them. A save copies the files first and writes the manifest last, then thins out old
 * snapshots; every reader starts from the manifest, so a folder without one is passed over or
 * refused. Order comes from the number inside each folder's name, not from file times. Comparing
 * goes by SHA-256 digests, which one store object remembers between calls so that unchanged files
 * are not read again.
 */
import { randomBytes } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import type { WorkspaceVersion } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../shared/values/index.ts";
import {
  ensureWorkFolder,
  errorMessage,
  getLogger,
  OWNER_ONLY,
  outsideRefilled,
  WORK_FOLDER,
  writeJsonFileAtomic,
} from "../../base/index.ts";
import { contentOf, digestOf, examine, mapFew, unlessMissing, writeBelow } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import { readOwners } from "./past-contents.ts";
import { isIgnoredName, isSafeRelativePath, LISTED_VERSIONS, ownDataIn, SNAPSHOT_BUDGET } from "./policy.ts";
import {
  type Comparison,
  differences,
  type FoundContent,
  type SaveOptions,
  type SaveReason,
  type Standing,
  type StoredFile,
  type StoredFiles,
  type VersionStore,
} from "./store.ts";
import { collectSafeFiles, listFiles, type ProtectedFile, totalBytesOf } from "./walk.ts";

const SNAPSHOTS = "version-snapshots";
const SNAPSHOT_ID = /^local-\d+-[0-9a-f]+$/i;

/** Some file systems count time in steps of two seconds: within one, a file can change and keep its time. */
const TIME_STEP_MS = 2000;

const log = getLogger("workspace-version");
/**
 * For "local-1700-ab12" this gives 1700. It is only meaningful for names that match SNAPSHOT_ID.
 */
const timeOf = (id: string): number => Number(id.split("-")[1]);

/** Versions without git: each is a folder with a copy of every file, and is complete once its manifest exists. */
export class WorkspaceSnapshotStore implements VersionStore {
  readonly mode = "local";
  readonly #root: string;
  readonly folder: string;
  /** By relative path. Every turn compares the whole workspace, and few files change between two turns. */
  readonly #digests = new Map<string, { changedAt: number; digest: string }>();

  constructor(root: string) {
    this.#root = root;
    this.folder = path.join(root, WORK_FOLDER, SNAPSHOTS);
  }

  async hasAny(): Promise<boolean> {
    return (await this.#ids()).length > 0;
  }

  async history(limit: number): Promise<WorkspaceVersion[]> {
    const versions: WorkspaceVersion[] = [];
    for (const id of await this.#ids()) {
      // Only complete snapshots count towards the limit, so remains of an interrupted save do not
      // shorten the list.
      if (versions.length >= limit) break;
      const manifest = await this.#manifest(id);
      // Without a manifest there is no id to match, which is how an unfinished folder drops out.
      if (manifest.id !== id) continue;
      versions.push({
        id,
        timestamp: numberOf(manifest.timestamp) ?? timeOf(id),
        reason: textOf(manifest.reason),
        ...(textOf(manifest.request) && { request: textOf(manifest.request) }),
        fileCount: numberOf(manifest.fileCount) ?? 0,
        totalBytes: numberOf(manifest.totalBytes) ?? 0,
      });
    }
    return versions;
  }

  async standing(): Promise<Standing | null> {
    const [latest] = await this.history(1);
    // Null means that no complete snapshot exists, even if folders of interrupted saves do.
    if (!latest) return null;
    const { entries, leftOut, truncated, currentFileCount } = await this.compare(latest.id);
    const unprotectedFiles = entries.map((entry) => ({ ...entry, code: entry.kind }));
    return { latest, unprotectedFiles, leftOut, currentFileCount, truncated };
  }

  async countFiles({ fileCount = 0 }: WorkspaceVersion): Promise<number> {
    return fileCount;
  }

  async save(reason: SaveReason, { restoring, request = "" }: SaveOptions = {}): Promise<WorkspaceVersion> {
    const { files, leftOut, overLimit } = await collectSafeFiles(this.#root, SNAPSHOT_BUDGET);
    // Thrown before any folder is made, so a workspace over the budget leaves nothing behind.
    if (overLimit) throw overLimit;
    // With a clock that was set back, the new snapshot would count as the oldest and be pruned.
    const [newest] = await this.#ids();
    // If the newest id holds 5000 and the clock says 3000, the new one gets 5001. The same step
    // keeps two saves within one millisecond in order.
    const timestamp = Math.max(Date.now(), newest ? timeOf(newest) + 1 : 0);
    const id = `local-${timestamp}-${randomBytes(4).toString("hex")}`;
    const folder = ensureWorkFolder(this.#root, SNAPSHOTS, id);
    try {
      const copies = (
        await mapFew(files, (file) => keepCopy(file, path.join(folder, "files"), reason === "restore"))
      ).flat();
      // Counted from the copies rather than from the files found, since a file whose content could
      // not be had yields no copy.
      const size = { fileCount: copies.length, totalBytes: totalBytesOf(copies) };
      const version = { id, timestamp, reason, ...(request && { request }), ...size };
      // Has to stay after the copying: from here on the snapshot counts as complete, and pruning
      // spares it only because its manifest exists.
      writeJsonFileAtomic(path.join(folder, "manifest.json"), { ...version, files: copies, leftOut });
      // The error is caught here because the outer catch would delete the snapshot that has just
      // been saved. Only a restore names one to spare: the snapshot it is restoring from, which
      // might otherwise be pruned as too old.
      await this.#prune(reason === "restore" ? restoring : undefined).catch((error) =>
        log.warn("old snapshots not removed: %s", errorMessage(error)),
      );
      return version;
    } catch (error) {
      await rm(folder, { recursive: true, force: true });
      throw error;
    }
  }

  async touchedSince(id: string): Promise<string[]> {
    const { entries, leftOut } = await this.compare(id);
    // Files left out of the selection are added because they were not compared, so nothing shows
    // that they are unchanged.
    return distinct([...entries.map((entry) => entry.path), ...leftOut]);
  }

  async compare(id: string): Promise<Comparison & { currentFileCount: number }> {
    const { stored, leftOut: lackedByVersion } = await this.filesOf(id);
    const selection = await collectSafeFiles(this.#root, SNAPSHOT_BUDGET);
    const { files, leftOut, overLimit } = selection;
    const entries = await differences(selection, stored, lackedByVersion, (file) => this.digestOfFile(file));
    return { entries, stored, leftOut, truncated: overLimit !== null, currentFileCount: files.length };
  }

  async pastContents(paths: ReadonlySet<string>, last: string): Promise<Map<string, FoundContent[]>> {
    const contents = new Map<string, FoundContent[]>();
    const whoseIs = await readOwners(this);
    const versions = (await this.history(LISTED_VERSIONS)).filter(({ id }) => timeOf(id) <= timeOf(last));
    let before: StoredFiles["stored"] = new Map();
    // Walks from oldest to newest, so that each version can be compared with the one before it.
    for (const { id, reason, timestamp } of versions.reverse()) {
      const { stored } = await this.filesOf(id);
      for (const path of paths) {
        const digest = stored.get(path)?.digest;
        // Only changes are kept: contents A, A, B, A over four versions give three finds. A file
        // that was absent from one version is found anew when it returns, even with the same
        // content.
        if (!digest || digest === before.get(path)?.digest) continue;
        const whose = whoseIs(path, digest, { isOfTask: reason === "task" });
        const found = { digest, ...whose, version: id, foundAt: timestamp };
        // Putting each find in front leaves the list newest first.
        contents.set(path, [found, ...(contents.get(path) ?? [])]);
      }
      before = stored;
    }
    return contents;
  }

  async pastFiles(folder: string): Promise<string[]> {
    const versions = await mapFew(await this.history(LISTED_VERSIONS), ({ id }) => this.filesOf(id));
    // A path comes up once for each version that holds it, so the list can have duplicates.
    return versions.flatMap(({ stored }) => [...stored.keys()].filter((file) => isPathIn(folder, file)));
  }

  /** There are no rules but our own, and the folders that these name are made by programs. */
  ignored(): Promise<string[]> {
    return listFiles(this.#root, SNAPSHOT_BUDGET.maxFiles, { isWanted: isIgnoredName });
  }

  async unpack(id: string, paths: readonly string[], folder: string): Promise<void> {
    const { stored } = await this.filesOf(id);
    await mapFew(paths, async (relative) => {
      const copy = path.join(this.folder, id, "files", relative);
      const stats = await examine(copy);
      // The size is compared first, so a copy of the wrong length is refused without being read.
      const content = stats?.isFile() && stats.size === stored.get(relative)?.size && (await readFile(copy));
      if (!content || (await digestOf("SHA-256", content)) !== stored.get(relative)?.digest)
        throw new VersionFailure("VERSION_SNAPSHOT_CORRUPT", { path: relative });
      await writeBelow(folder, relative, content);
    });
  }

  /**
   * The paths go into the command as they are, so the caller must have quoted them. The folder is
   * relative: the command has to run in the workspace root.
   */
  archiveCommand(id: string, quotedPaths: string): string {
    return `tar -c -C ${WORK_FOLDER}/${SNAPSHOTS}/${id}/files -- ${quotedPaths}`;
  }

  /** Newest first, the remains of interrupted saves among them. */
  async #ids(): Promise<string[]> {
    const names = (await unlessMissing(readdir(this.folder))) ?? [];
    // Folders with other names are left out here, and so pruning never removes them.
    return names.filter((name) => SNAPSHOT_ID.test(name)).sort((left, right) => timeOf(right) - timeOf(left));
  }

  #manifestPath(id: string): string {
    return path.join(this.folder, id, "manifest.json");
  }

  async #manifest(id: string) {
    return fieldsOf(parseJson(await unlessMissing(readFile(this.#manifestPath(id), "utf8"))));
  }

  async filesOf(id: string): Promise<StoredFiles> {
    const { files, leftOut } = await this.#manifest(id);
    // A missing manifest ends up here too, since it has no list of files. One unusable entry
    // likewise makes the whole snapshot count as corrupt.
    if (!Array.isArray(files)) throw new VersionFailure("VERSION_SNAPSHOT_CORRUPT");
    const isOwnData = ownDataIn(this.#root);
    const all = files.map(readManifestEntry);
    const paths = all.map(([relative]) => relative);
    const isKept = outsideRefilled(this.#root, paths);
    const stored = new Map(all.filter(([relative]) => !isOwnData(relative) && isKept(relative)));
    return { stored, leftOut: listOf(leftOut).map(textOf), inHistory: id };
  }

  async writtenTimes(id: string): Promise<Map<string, number>> {
    const files = listOf((await this.#manifest(id)).files).map(fieldsOf);
    return new Map(files.map(({ relative, writtenAt }) => [textOf(relative), numberOf(writtenAt) ?? 0]));
  }

  async digestOfFile({ relative, absolute, changedAt }: ProtectedFile): Promise<string | null> {
    const known = this.#digests.get(relative);
    if (known?.changedAt === changedAt) return known.digest;
    // Taken before the read. A file changed at 10,000 ms and read at 11,000 is not remembered, as
    // a later write could leave the same time; read at 12,500, it is.
    const isSettled = Date.now() - changedAt > TIME_STEP_MS;
    const content = await contentOf(absolute);
    if (!content) return null;
    const digest = await digestOf("SHA-256", content);
    if (isSettled) this.#digests.set(relative, { changedAt, digest });
    return digest;
  }

  async #prune(spared: string | undefined): Promise<void> {
    let kept = 0;
    for (const id of await this.#ids()) {
      // The spared snapshot stays in addition to the LISTED_VERSIONS others, without using up a
      // place.
      if (id === spared) continue;
      if (kept < LISTED_VERSIONS && (await examine(this.#manifestPath(id)))) kept += 1;
      else await rm(path.join(this.folder, id), { recursive: true, force: true });
    }
  }
}

/**
 * Size and digest are those of the bytes that are stored, whatever writes to the file meanwhile. With `flush` they
 * outlive a power cut: a restore point is the only copy of what a restore replaces.
 */
async function keepCopy(
  { relative, absolute, mode, writtenAt }: ProtectedFile,
  folder: string,
  flush: boolean,
) {
  const content = await contentOf(absolute);
  // An empty list lets the caller's flat() drop the file instead of failing the save.
  if (!content) return [];
  await writeBelow(folder, relative, content, { mode: OWNER_ONLY, flush });
  return [{ relative, size: content.length, sha256: await digestOf("SHA-256", content), mode, writtenAt }];
}

function readManifestEntry(entry: unknown): [string, StoredFile] {
  const fields = fieldsOf(entry);
  const [relative, digest, size] = [textOf(fields.relative), textOf(fields.sha256), numberOf(fields.size)];
  // The path is checked because it is later joined to folders for reading and writing. A size of 0
  // is valid, hence the comparison with null.
  if (!isSafeRelativePath(relative) || size === null || !/^[0-9a-f]{64}$/.test(digest))
    throw new VersionFailure("VERSION_SNAPSHOT_CORRUPT");
  return [relative, { size, digest, mode: numberOf(fields.mode) ?? undefined }];
}
