import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { OPEN_CHANGES_FOLDER } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { folderVariables, PROJECT_ROOT, userDataPath } from "../../config/index.ts";
import type { DataToClose } from "./closed-data.ts";
import { listeningPorts, type MachinePrograms } from "./machine.ts";
import { wayToRunningJobs } from "./running-network.ts";

const log = getLogger("confinement");

/** What commands share: a network that leads nowhere, where each finds the servers of the others, and a view of the disk. */
export interface SharedSurroundings {
  /** The words before a program that starts it in that network. Empty when it is gone. */
  readonly enterNetwork: readonly string[];
  /** Where programs outside that network listen. The servers of jobs are in there, and open to the outside as well. */
  unseenPorts(): readonly number[];
  /** Those that start it in the view, and in the network too if that is asked for. Empty where there is none. */
  enterView(withNetwork: boolean): readonly string[];
  /** Closes what has come to a place, to all that were started in the view. */
  cover(place: string, isFolder: boolean): void;
  uncover(place: string): void;
  /** The same for the application's own folder, for good. What is open there can then only be read by those that run. */
  closeData(data: DataToClose): void;
  /** Resolves when that is done. What begins in the view meanwhile could not copy it, and would fail, or not write. */
  ready(): Promise<void>;
  close(): void;
}

/**
 * What is mounted here reaches the programs that were started from here, and nothing outside. It reaches them without options
 * that it gets afterwards, so what covers a file, and lets its reader fail aloud, is made elsewhere first. There it parts from
 * the device itself: a renamed file keeps its cover, and what is laid over that would close the device too.
 *
 * Nor would that reach a program for which the new folder is a mount of its own, where the earlier cover is missing. So what has one is
 * closed below it: in a bare look at its folder, which nobody else sees and which ends with its shell.
 */
const HOLD = `mount --make-rshared /
lay() {
  [ ! -f "$place" ] && { [ -c "$place" ] || mountpoint -q "$place"; } &&
    unshare --mount --propagation unchanged /bin/sh -c "$BARE" "\${place##*/}" "\${place%/*}/" "$@" || "$@" "$place"
}
while IFS= read -r deed && IFS= read -r place && IFS= read -r cover; do
  case $deed in
    file)
      [ -c "$cover" ] || { mount -o bind,ro,nodev /dev/null "$cover" && mount --make-private "$cover"; }
      lay mount --bind "$cover" ;;
    folder) lay mount -t tmpfs -o ro,mode=0444 private ;;
    keep) set -- "$@" "$place" ;;
    data)
      unshare --mount --propagation unchanged /bin/sh -c "$DATA" "$place" "$@"
      for kept; do [ -f "$kept" ] || mount -o remount,bind,rw "$kept"; done
      set -- ;;
    open) while umount "$place"; do :; done ;;
  esac
done`;
/** Any folder would do that is a mount already: what is laid over it there shows nowhere else. */
const BARE = 'mount --make-private /dev && mount --bind "$1" /dev && shift && exec "$@" "/dev/$0"';
/**
 * All at once, since programs that run find their parts there. Whoever comes later may change what is open: that is told afterwards. One that
 * was made ready before closes the open changes by itself, and has to find their folder.
 */
const DATA = `mount --make-private /dev && mount -t tmpfs -o mode=0755 private /dev || exit
mkdir "/dev/${OPEN_CHANGES_FOLDER}"
for kept; do
  [ -e "$kept" ] || continue
  place=/dev\${kept#"$0"}
  mkdir -p "\${place%/*}"
  if [ -d "$kept" ]; then mkdir "$place"; else : >"$place"; fi
  mount --bind "$kept" "$place"
  [ ! -d "$kept" ] || mount -o remount,bind,ro "$place"
done
mount -o remount,ro,mode=0555 /dev && mount --rbind /dev "$0"`;

/**
 * Passes on to the view what is said here. Once this process has ended, or wants no more of the view, the guard says it, for as long
 * as jobs go on in there. A system that lacks memory may end it before them.
 */
const PASS_ON = 'read -r view && cat && for try in 1 2 3 4 5; do "$@" "$view" && break; sleep 1; done';
const GUARD = path.join(PROJECT_ROOT, "dist", "main", "job-guard.js");

/** The line by which the view closes a place, or opens it again. Empty for a place that no line can name. */
const coverFile = () => userDataPath("closed-to-commands");

export function lineFor(deed: "file" | "folder" | "open" | "keep" | "data", place: string): string {
  const cover = coverFile();
  writeFileSync(cover, "");
  return place.includes("\n") ? "" : `${deed}\n${place}\n${cover}\n`;
}

export const linesForData = ({ folder, open }: DataToClose): string =>
  [...[coverFile(), ...open].map((place) => lineFor("keep", place)), lineFor("data", folder)].join("");

/**
 * Both live as long as a process in them: one that waits for its input to end, and so ends with this process and its jobs. Where jobs
 * still run, the network is theirs.
 */
export async function openSharedSurroundings(programs: MachinePrograms): Promise<SharedSurroundings> {
  const { nsenter, isRoot } = programs;
  const { holder, speaker, pid, hasView, isJoined } = await holdBest(
    programs,
    nsenter ? wayToRunningJobs() : [],
  );
  let isGone = !nsenter || !pid;
  holder.on("exit", () => {
    isGone = true;
  });
  const enter = (process: number | undefined, ...kinds: readonly (keyof typeof PLACES)[]) => {
    const user = isRoot ? [] : ["--preserve-credentials", `--user=/proc/${process}/ns/user`];
    const places = kinds.map((kind) => `--${kind}=/proc/${process}/ns/${PLACES[kind]}`);
    return isGone ? [] : [nsenter, ...user, ...places, "--"];
  };
  // Only who is outside the view has the rights to a network that was there before it. `bwrap` itself waits there.
  const inNetwork = isJoined ? holder.pid : pid;
  const enterNetwork = () => enter(inNetwork, "net");
  const tell = (...deed: Parameters<typeof lineFor>) => void speaker.stdin?.write(lineFor(...deed));
  const begun = mounts();
  let waitsFor: ((mounts: string) => boolean)[] = [];
  return {
    get enterNetwork() {
      return enterNetwork();
    },
    unseenPorts() {
      const seen = inNetwork && !isGone ? listeningPorts(inNetwork) : [];
      return listeningPorts("self").filter((port) => !seen.includes(port));
    },
    enterView(withNetwork) {
      // Where the system doesn't share what it mounts, a disk that was connected since then is missing there.
      const isWhole = hasView && (/ \/ \/ \S+ shared:/.test(begun) || begun === mounts());
      if (!isWhole) return [];
      if (!withNetwork) return enter(pid, "mount");
      return isJoined ? [...enterNetwork(), ...enter(pid, "mount")] : enter(pid, "net", "mount");
    },
    cover: (place, isFolder) => tell(isFolder ? "folder" : "file", place),
    closeData(data) {
      const last = data.open.at(-1) ?? "";
      if (hasView) waitsFor.push((now) => now.includes(` ${asMount(last)} rw`));
      speaker.stdin?.write(linesForData(data));
    },
    uncover(place) {
      waitsFor.push((now) => !now.includes(` ${asMount(place)} `));
      tell("open", place);
    },
    async ready() {
      const deadline = Date.now() + LONGEST_WAIT_MS;
      while (waitsFor.length > 0 && !isGone && Date.now() < deadline) {
        const now = mounts(pid);
        waitsFor = waitsFor.filter((isDone) => !isDone(now));
        if (waitsFor.length > 0) await pause(LOOK_MS);
      }
      waitsFor = [];
    },
    close: () => void speaker.stdin?.end(),
  };
}

const PLACES = { net: "net", mount: "mnt" } as const;
const LOOK_MS = 5;
const LONGEST_WAIT_MS = 2000;

const mounts = (process: number | "self" = "self") => readFileSync(`/proc/${process}/mountinfo`, "utf8");

/** In its list of mounts, the system writes these signs by their numbers. */
const asMount = (place: string) =>
  place.replace(/[ \t\\]/g, (sign) => `\\${sign.charCodeAt(0).toString(8).padStart(3, "0")}`);

/** Some systems have a `bwrap` that gives no rights. Then there is the network alone. */
async function holdBest(programs: MachinePrograms, running: readonly string[]) {
  const isAnyRunning = running.length > 0;
  let held = isAnyRunning ? await hold(programs, running, true) : null;
  if (!held?.pid) held = await hold(programs, [], true);
  if (!held.pid && isAnyRunning) held = await hold(programs, running, false);
  return held.pid ? held : hold(programs, [], false);
}

/** `way` leads into the network that it is to be in; empty for a new one. */
async function hold({ bwrap, isRoot }: MachinePrograms, way: readonly string[], hasView: boolean) {
  const isJoined = way.length > 0;
  const own = [...(isRoot ? [] : ["--unshare-user"]), ...(isJoined ? [] : ["--unshare-net"])];
  const rights = hasView ? ["--cap-add", "CAP_SYS_ADMIN"] : [];
  const around = [
    "--dev-bind",
    "/",
    "/",
    "--info-fd",
    "3",
    "--setenv",
    "BARE",
    BARE,
    "--setenv",
    "DATA",
    DATA,
  ];
  const [program = "", ...words] = [...way, bwrap, ...own, ...rights, ...around, "--", "/bin/sh", "-c", HOLD];
  const speaker = startSpeaker();
  // In a group of its own, as the jobs are: what ends the application from its terminal must not open anything to them.
  const holder = spawn(program, words, {
    stdio: [speaker.stdout, "ignore", "ignore", "pipe"],
    detached: true,
  });
  speaker.stdout?.destroy();
  holder.on("error", (error) => log.warn("commands share no network: %s", errorMessage(error)));
  const told = await text(holder.stdio[3] as Readable).catch(() => "");
  const pid = Number(fieldsOf(parseJson(told))["child-pid"]) || 0;
  if (pid) speaker.stdin?.write(`${pid}\n`);
  else speaker.stdin?.end();
  return { holder, speaker, pid, hasView, isJoined };
}

function startSpeaker(): ChildProcess {
  const env = { ...process.env, ...folderVariables() };
  const words = ["-c", PASS_ON, "sh", process.execPath, GUARD];
  const speaker = spawn("/bin/sh", words, { stdio: ["pipe", "pipe", "ignore"], env, detached: true });
  speaker.on("error", (error) => log.warn("nothing closes later what is private: %s", errorMessage(error)));
  speaker.stdin?.on("error", () => undefined);
  return speaker;
}
