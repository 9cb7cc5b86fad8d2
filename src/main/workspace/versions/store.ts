import type { VersionChange, VersionStatus } from "../../../shared/channels/index.ts";
import type { VersionMode, WorkspaceVersion } from "../../../shared/records/index.ts";
import { mapFew } from "./disk.ts";
import type { Brought } from "./repository.ts";
import type { ProtectedFile, Selection } from "./walk.ts";

export type SaveReason = "manual" | "before" | "task" | "reject" | "restore" | "restored";

export interface SaveOptions {
  /** The version that is being brought back: it, and all that it replaces, must be kept. */
  readonly restoring?: string;
  /** The message by which the user asked for it, by its id. */
  readonly request?: string;
}

/** A file as a version holds it. */
export interface StoredFile {
  readonly size: number;
  readonly digest: string;
  /** Without one, a restored file gets the mode of the file that it replaces. */
  readonly mode: number | undefined;
}

/** The same, to be brought back. */
export interface KeptFile {
  /** Undefined for one that is too large to be read at once. */
  readonly content: Buffer | undefined;
  readonly mode: number | undefined;
  /** When its content was last written. Undefined or 0 where nobody knows. */
  readonly writtenAt?: number | undefined;
  readonly putAt?: (filePath: string, mayReplace: () => void) => Promise<void>;
  readonly isAt?: (filePath: string) => Promise<boolean>;
}

/** What stood in a file, and the version that was the first to find it there. */
export interface FoundContent {
  readonly digest: string;
  /** No task had made it, or the user has accepted that. */
  readonly isUsers: boolean;
  /** A task had made it, whoever has accepted that. */
  readonly isMade: boolean;
  readonly version: string;
  readonly foundAt: number;
}

/** The files of a version, and those that were too large for it. */
export interface StoredFiles {
  readonly stored: ReadonlyMap<string, StoredFile>;
  readonly leftOut: readonly string[];
  /** The version itself, or for one outside of the history that from which it was made. */
  readonly inHistory: string;
}

/** A file that may differ from a version. */
export interface TouchedFile extends Brought {
  /** Relative to the workspace. */
  readonly path: string;
  readonly wasThere: boolean;
  /** The version holds the file as it was; one that was too large is only known to have been there. */
  readonly isKept: boolean;
  /** Where its content stands now, for a file that is gone. */
  readonly movedTo?: string | undefined;
  /** By which `readFiles` knows the copy of a file that no version holds. */
  readonly copy?: string | undefined;
  /** Where it stood in the version, when it or its folder has got another name since and something was written to it. */
  readonly heldAs?: string | undefined;
  /** Git has given it that name itself, as with a pull: nobody here has. */
  readonly isRenamedByGit?: boolean;
  /** It got that name while no command ran: the user has given it. */
  readonly isRenamedBetween?: boolean;
  /** It is the user's, and an earlier version had it in the same place: a stash or a copy has brought it back. */
  readonly isBack: boolean;
  /** The version with what the user had made of the file, where the turn has found it without that. */
  readonly usersIn?: string | undefined;
  /** What the user had saved there while something ran that has written over it, and of what, the latest first. */
  readonly readPassedOver?: () => Promise<readonly { readonly saved: Buffer; readonly from: Buffer }[]>;
  /** The file with what a stash has taken from it since. */
  readonly readWhole?: (() => Promise<Buffer | null>) | undefined;
}

/** How the workspace stands to its newest version. */
export interface Standing extends Pick<VersionStatus, "unprotectedFiles" | "currentFileCount" | "leftOut"> {
  readonly latest: WorkspaceVersion;
  /** The workspace is over the store's limits, and more may differ. */
  readonly truncated: boolean;
}

/** What bringing a version back would change. */
export interface Comparison {
  readonly entries: readonly VersionChange[];
  readonly stored: ReadonlyMap<string, StoredFile>;
  /** What no version could take in now. */
  readonly leftOut: readonly string[];
  readonly truncated: boolean;
}

/** Names what others may have saved during a turn, as its commands were about to run, or its tools to write there. */
export const BEFORE_COMMANDS = "before a command";

/** The disk gives the number of a deleted file to a new one, which is born after the other has changed for the last time. */
export interface DiskId {
  readonly number: number;
  readonly changedAt: number;
}

/** The versions of one workspace. The caller runs one operation at a time, and only `save` leaves anything. */
export interface VersionStore {
  readonly mode: VersionMode;
  /** No command can change what it holds. */
  readonly folder: string;
  /** Newest first. */
  history(limit: number): Promise<WorkspaceVersion[]>;
  /** Null without a version. */
  standing(): Promise<Standing | null>;
  countFiles(latest: WorkspaceVersion): Promise<number>;
  save(reason: SaveReason, options?: SaveOptions): Promise<WorkspaceVersion>;
  /** A version with these files as they stand now, in the workspace or in `tree`, outside of the history. For one turn. */
  saveBeside?(id: string, files: readonly string[], turnId: string, tree?: string): Promise<string>;
  /** The last of these. */
  savedBeside?(turnId: string): Promise<string | null>;
  /** Of these versions, those that alone have what something has cost the user. The newest first. */
  withLost?(): Promise<WorkspaceVersion[]>;
  /** What a file has held outside of the history, the latest first, with the size in bytes. */
  pastBeside?(
    path: string,
  ): Promise<readonly (Omit<FoundContent, "isUsers" | "isMade"> & { readonly size: number })[]>;
  filesOf(id: string): Promise<StoredFiles>;
  /** When the files of a version were last written, as far as it or those before it tell: so many `versions`, or all. */
  writtenTimes(id: string, versions?: number): Promise<ReadonlyMap<string, number>>;
  /** All paths that may differ from the version, and few that do not. */
  touchedSince(id: string): Promise<string[]>;
  /** Where files of the version stand now under another name, as git pairs them by what most of their lines are. */
  findRenamed?(id: string, touched: readonly string[]): Promise<ReadonlyMap<string, string>>;
  /** By which the disk knew the files in these places when a version last took them in. */
  diskIds?(paths: readonly string[]): Promise<ReadonlyMap<string, DiskId>>;
  /** What this version of the history and those before it had found in these places, the latest first. */
  pastContents(paths: ReadonlySet<string>, id: string): Promise<ReadonlyMap<string, readonly FoundContent[]>>;
  /** The files that versions have found in a folder and below it. */
  pastFiles(folder: string): Promise<readonly string[]>;
  /** Of these files, which the newest version lacks, those that an earlier one has, by the id of the last that does. */
  lastHeld?(paths: ReadonlySet<string>): Promise<ReadonlyMap<string, readonly string[]>>;
  /** Of what the file holds now, to compare with that of a stored file. Null when it is gone. */
  digestOfFile(file: ProtectedFile): Promise<string | null>;
  compare(id: string): Promise<Comparison>;
  /** What versions leave out: files, and with a slash at the end whole folders. */
  ignored(): Promise<string[]>;
  /** Stored contents by their digests, all in memory at once. Faster than `unpack`. */
  read?(digests: readonly string[]): Promise<ReadonlyMap<string, Buffer>>;
  /** Writes these files of the version below `folder`, under their relative paths. */
  unpack(id: string, paths: readonly string[], folder: string): Promise<void>;
  /** A shell line for the workspace's folder that prints these files of the version as an archive. */
  archiveCommand(id: string, quotedPaths: string): string;
}

/**
 * Reads a file only when its size and mode leave the question open. `lacking` are files of which the version says nothing. What
 * is too large by now counts where the version holds it.
 */
export async function differences(
  { files, leftOut, tooLarge }: Selection,
  stored: ReadonlyMap<string, StoredFile>,
  lacking: Iterable<string>,
  digestOfFile: (file: ProtectedFile) => Promise<string | null>,
): Promise<VersionChange[]> {
  const grown = tooLarge.filter(({ relative }) => stored.has(relative));
  const current = [...files, ...grown];
  const spared = new Set([...lacking, ...leftOut]);
  for (const { relative } of grown) spared.delete(relative);
  const touchable = current.filter(({ relative }) => !spared.has(relative));
  const changed = await mapFew(touchable, async (file): Promise<VersionChange[]> => {
    const kept = stored.get(file.relative);
    if (!kept) return [{ path: file.relative, kind: "deleted" }];
    const looksSame = kept.size === file.size && (kept.mode ?? file.mode) === file.mode;
    const isSame = looksSame && kept.digest === (await digestOfFile(file));
    return isSame ? [] : [{ path: file.relative, kind: "modified" }];
  });
  const present = new Set(current.map(({ relative }) => relative));
  const missing = [...stored.keys()].filter((relative) => !present.has(relative) && !spared.has(relative));
  return [...changed.flat(), ...missing.map((path): VersionChange => ({ path, kind: "added" }))];
}
