import { statSync } from "node:fs";
import path from "node:path";
import { KEPT_PRIVATE_NAME } from "../../../shared/engine-plugins/index.ts";
import type { DataToClose } from "./closed-data.ts";
import { closedFolder, unreadableFile } from "./machine.ts";

/** What the user keeps from the model. Nothing there can be read. */
export interface PrivatePlaces {
  readonly privateFolders: readonly string[];
  readonly privateFiles: readonly string[];
  /** The folders in which they lie. Renamed, these would take them away from where they are named. */
  readonly aroundPrivate: readonly string[];
  /** The files that name them stay as they are: a command such as `git stash` would open them all by the way. */
  readonly privateLists: readonly string[];
  /** Files in the private folders that the command may read all the same. */
  readonly openCopies?: readonly string[];
  /** The application's own folder, in which the command sees only what is `open`. */
  readonly data?: DataToClose | undefined;
}

export interface ConfinedPlaces extends PrivatePlaces {
  readonly workspace: string;
  /** Set where nothing in the workspace may be changed but this folder of it. */
  readonly onlyOpen?: string | undefined;
  /** Folders elsewhere in which the user lets the assistant change what it likes. */
  readonly openFolders: readonly string[];
  /** Below the workspace or elsewhere; they stay as they are even where their surroundings can be changed. */
  readonly kept: readonly string[];
  /** In the workspace, whose folders can be renamed around them. */
  readonly keptFiles: readonly string[];
  readonly tempFolders: readonly string[];
  /** Folders of caches, of which the command gets a copy that is thrown away. */
  readonly caches: readonly string[];
}

export interface LinuxPrograms {
  readonly bwrap: string;
  /** Leads into what all commands share, by words without spaces; empty where there is nothing like that. */
  readonly enter: readonly string[];
  readonly isRoot: boolean;
}

/** What is left of root's rights: those to its own files and processes. Root could undo its confinement otherwise. */
const ROOT_RIGHTS = ["CHOWN", "DAC_OVERRIDE", "FOWNER", "FSETID", "KILL", "SETGID", "SETUID"];

/** These systems keep their programs there. */
const PROGRAMS_IN_RUN = ["/run/current-system", "/run/wrappers", "/run/opengl-driver"];

/** It reads past all permissions. */
const READS_ALL = "DAC_OVERRIDE";
/** These lead around what lies over a private place. */
const UNCOVERS = ["DAC_READ_SEARCH", "SYS_ADMIN"];
/** With these, root could make itself another way to a disk. */
const REACHES_DISKS = ["MKNOD", "SYS_RAWIO"];

/** On the way in, a command leaves its folder, and where it can't be in there, `bwrap` would start it in the user's home. */
const inItsFolder = ({ bwrap, enter }: Pick<LinuxPrograms, "bwrap" | "enter">) => [
  ...["/bin/sh", "-c", `exec ${[...enter, '"$0"'].join(" ")} --chdir "$PWD" "$@"`, bwrap],
];

/** What is shown in a place is the place itself where nothing else is named. */
type Mount = readonly [option: string, place: string, shown?: string];

const each = (option: string, places: readonly string[]) => places.flatMap((place) => [option, place, place]);
const mounts = (option: string, places: readonly string[]) => places.map((place): Mount => [option, place]);

/**
 * Lays an empty folder over the application's own one, and what is open there over that. What the command may change lies around
 * that folder, as the home folder does, or in it.
 */
function withDataClosed(changeable: readonly Mount[], open: string, { data }: PrivatePlaces): string[] {
  const words = (some: readonly Mount[]) =>
    some.flatMap(([option, place, shown = place]) => [option, shown, place]);
  if (!data) return words(changeable);
  const { folder } = data;
  const isOpen = (place: string) => data.open.some((other) => place === other || isInside(place, other));
  return [
    ...words(changeable.filter(([, place]) => !isInside(place, folder))),
    ...["--perms", "0555", "--tmpfs", folder, ...each(open, data.open)],
    ...["--dir", path.join(folder, KEPT_PRIVATE_NAME), "--remount-ro", folder],
    ...words(changeable.filter(([, place]) => isInside(place, folder) && isOpen(place))),
  ];
}

/** Later places lie over earlier ones. */
export function confinedWords({ bwrap, enter, isRoot }: LinuxPrograms, places: ConfinedPlaces): string[] {
  const { workspace, onlyOpen, openFolders, kept, keptFiles, tempFolders, caches } = places;
  const keptInside = kept.filter((place) => isInside(place, workspace));
  const covered = [...keptInside.filter(isFolder), ...places.privateFolders];
  const rights = ROOT_RIGHTS.filter((right) => !hasPrivate(places) || right !== READS_ALL);
  return [
    ...inItsFolder({ bwrap, enter }),
    ...(isRoot ? ["--cap-drop", "ALL", ...rights.flatMap((right) => ["--cap-add", `CAP_${right}`])] : []),
    ...["--unshare-pid", "--unshare-ipc", "--die-with-parent"],
    ...(enter.length ? [] : ["--unshare-net"]),
    ...["--ro-bind", "/", "/", "--dev", "/dev", "--proc", "/proc", "--tmpfs", "/run"],
    // A list of what runs would show all these words.
    ...["--ro-bind", "/dev/null", "/proc/1/cmdline"],
    ...each("--ro-bind-try", PROGRAMS_IN_RUN),
    ...caches.flatMap((folder) => ["--overlay-src", folder, "--tmp-overlay", folder]),
    ...each("--bind", tempFolders),
    ...each(
      "--ro-bind-try",
      kept.filter((place) => !keptInside.includes(place)),
    ),
    ...withDataClosed(
      [
        ...mounts("--bind", openFolders),
        [onlyOpen ? "--ro-bind" : "--bind", workspace],
        ...(onlyOpen
          ? mounts("--bind-try", [onlyOpen])
          : unmovable([...keptInside.map(path.dirname), ...places.aroundPrivate], covered)),
        ...mounts("--ro-bind-try", [...keptInside, ...keptFiles]),
      ],
      "--ro-bind-try",
      places,
    ),
    ...privateWords(places),
    "--",
  ];
}

export const hasPrivate = ({ privateLists }: PrivatePlaces): boolean => privateLists.length > 0;

/**
 * They are there, so that a copy or an archive fails aloud in place of leaving them out, while a list of names goes well.
 */
const privateWords = ({ privateFolders, privateFiles, privateLists, openCopies = [] }: PrivatePlaces) => [
  ...each("--ro-bind-try", privateLists),
  ...privateFolders.flatMap((place) => {
    const open = openCopies.filter((file) => isInside(file, place));
    if (open.length === 0) return ["--ro-bind", closedFolder(), place];
    return ["--perms", "0555", "--tmpfs", place, ...each("--ro-bind-try", open), "--remount-ro", place];
  }),
  ...privateFiles.flatMap((file) => ["--ro-bind", unreadableFile(), file]),
];

const hidden = (disks: readonly string[]) => disks.flatMap((disk) => ["--ro-bind", "/dev/null", disk]);

/**
 * A folder on which something is mounted can't be moved away with what is kept in it. From one that is a mount of its own, no program
 * could rename a file into another folder either. So each is shown in a folder in it that is `covered` afterwards: what covers
 * that then lies on this one, and nobody sees it. Only where there is none, it is a mount of its own. Outer ones come first.
 */
const unmovable = (folders: readonly string[], covered: readonly string[]) =>
  [...new Set(folders)]
    .toSorted()
    .map(
      (folder): Mount => ["--bind-try", covered.find((place) => isInside(place, folder)) ?? folder, folder],
    );

const isFolder = (place: string) => statSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false;

const isInside = (place: string, folder: string) => place.startsWith(`${folder}${path.sep}`);

/**
 * Everything as it is, but for the disks and what is private. `foreignSettings` are folders of settings that must be root's
 * or the user's own: in here nobody else's name is known, and `ssh` would refuse to start.
 */
export function openWords(
  programs: Pick<LinuxPrograms, "bwrap" | "enter">,
  places: PrivatePlaces & { readonly disks: readonly string[]; readonly foreignSettings: readonly string[] },
): string[] {
  const { disks, foreignSettings } = places;
  const withheld = [
    ...(disks.length > 0 ? REACHES_DISKS : []),
    ...(hasPrivate(places) ? [READS_ALL, ...UNCOVERS] : []),
  ];
  if (withheld.length === 0) return [];
  return [
    ...inItsFolder(programs),
    ...withheld.flatMap((right) => ["--cap-drop", `CAP_${right}`]),
    ...["--dev-bind", "/", "/"],
    ...foreignSettings.flatMap((folder) => ["--tmpfs", folder]),
    ...hidden(disks),
    ...withDataClosed(unmovable(places.aroundPrivate, places.privateFolders), "--bind-try", places),
    ...privateWords(places),
    "--",
  ];
}
