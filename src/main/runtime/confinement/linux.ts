import path from "node:path";

export interface ConfinedPlaces {
  readonly workspace: string;
  /** Set where nothing in the workspace may be changed but this folder of it. */
  readonly onlyOpen?: string | undefined;
  /** Folders elsewhere in which the user lets the assistant change what it likes. */
  readonly openFolders: readonly string[];
  /** Below the workspace or elsewhere; they stay as they are even where their surroundings can be changed. */
  readonly kept: readonly string[];
  /** In the workspace, whose folders can be renamed around them. */
  readonly keptFiles: readonly string[];
  /** What the user keeps from the model. Nothing there can be read. */
  readonly privateFolders: readonly string[];
  readonly privateFiles: readonly string[];
  readonly tempFolders: readonly string[];
  /** Folders of caches, of which the command gets a copy that is thrown away. */
  readonly caches: readonly string[];
}

export interface LinuxPrograms {
  readonly bwrap: string;
  /** Leads into the network that all confined commands share; empty for a network of its own. */
  readonly enterNetwork: readonly string[];
  readonly isRoot: boolean;
}

/** What is left of root's rights: those to its own files and processes. Root could undo its confinement otherwise. */
const ROOT_RIGHTS = ["CHOWN", "DAC_OVERRIDE", "FOWNER", "FSETID", "KILL", "SETGID", "SETUID"];

/** These systems keep their programs there. */
const PROGRAMS_IN_RUN = ["/run/current-system", "/run/wrappers", "/run/opengl-driver"];

/** It reads past all permissions. */
const READS_ALL = "DAC_OVERRIDE";

const each = (option: string, places: readonly string[]) => places.flatMap((place) => [option, place, place]);

/** Later places lie over earlier ones. */
export function confinedWords(
  { bwrap, enterNetwork, isRoot }: LinuxPrograms,
  places: ConfinedPlaces,
): string[] {
  const { workspace, onlyOpen, openFolders, kept, keptFiles, tempFolders, caches } = places;
  const { privateFolders, privateFiles } = places;
  const keptInside = kept.filter((place) => isInside(place, workspace));
  const hasPrivate = privateFolders.length + privateFiles.length > 0;
  const rights = ROOT_RIGHTS.filter((right) => !hasPrivate || right !== READS_ALL);
  return [
    ...enterNetwork,
    bwrap,
    ...(isRoot ? ["--cap-drop", "ALL", ...rights.flatMap((right) => ["--cap-add", `CAP_${right}`])] : []),
    ...["--unshare-pid", "--unshare-ipc", "--die-with-parent"],
    ...(enterNetwork.length ? [] : ["--unshare-net"]),
    ...["--ro-bind", "/", "/", "--dev", "/dev", "--proc", "/proc", "--tmpfs", "/run"],
    ...each("--ro-bind-try", PROGRAMS_IN_RUN),
    ...caches.flatMap((folder) => ["--overlay-src", folder, "--tmp-overlay", folder]),
    ...each("--bind", tempFolders),
    ...each(
      "--ro-bind-try",
      kept.filter((place) => !keptInside.includes(place)),
    ),
    ...each("--bind", openFolders),
    ...each(onlyOpen ? "--ro-bind" : "--bind", [workspace]),
    // A folder that is a mount of its own can't be moved away with what is kept in it.
    ...each("--bind-try", onlyOpen ? [onlyOpen] : [...new Set(keptInside.map(path.dirname))]),
    ...each("--ro-bind-try", [...keptInside, ...keptFiles]),
    // They are there, so that a backup or a commit fails aloud in place of leaving them out.
    ...privateFolders.flatMap((place) => ["--perms", "0000", "--tmpfs", place, "--remount-ro", place]),
    ...privateFiles.flatMap((place) => ["--ro-bind", "/dev/null", place]),
    "--",
  ];
}

const isInside = (place: string, folder: string) => place.startsWith(`${folder}${path.sep}`);

/** Everything as it is, but for the disks: they look empty, whoever opens them. */
export function withoutDisksWords(bwrap: string, disks: readonly string[]): string[] {
  return [
    bwrap,
    // With these, root could make itself another way to a disk.
    ...["--cap-drop", "CAP_MKNOD", "--cap-drop", "CAP_SYS_RAWIO"],
    ...["--dev-bind", "/", "/"],
    ...disks.flatMap((disk) => ["--ro-bind", "/dev/null", disk]),
    "--",
  ];
}
