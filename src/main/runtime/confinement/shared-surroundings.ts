import { spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import type { MachinePrograms } from "./machine.ts";

const log = getLogger("confinement");

/** What commands share: a network that leads nowhere, where each finds the servers of the others, and a view of the disk. */
export interface SharedSurroundings {
  /** The words before a program that starts it in that network. Empty when it is gone. */
  readonly enterNetwork: readonly string[];
  /** Those that start it in the view, and in the network too if that is asked for. Empty where there is none. */
  enterView(withNetwork: boolean): readonly string[];
  /** Closes what has come to a place, to all that were started in the view. */
  cover(place: string, isFolder: boolean): void;
  uncover(place: string): void;
  close(): void;
}

/**
 * What is mounted here reaches the programs that were started from here, and nothing outside. It reaches them without options
 * that it gets afterwards, so what covers a file, and lets its reader fail aloud, is made elsewhere first. There it parts from
 * the device itself: a renamed file keeps its cover, and what is laid over that would close the device too.
 */
const HOLD = `mount --make-rshared /
while IFS= read -r deed && IFS= read -r place && IFS= read -r cover; do
  case $deed in
    file)
      [ -c "$cover" ] || { mount -o bind,ro,nodev /dev/null "$cover" && mount --make-private "$cover"; }
      mount --bind "$cover" "$place" ;;
    folder) mount -t tmpfs -o ro,mode=0444 private "$place" ;;
    open) while umount "$place"; do :; done ;;
  esac
done`;

/** Both live as long as a process in them: one that waits for its input to end, and so ends with this process. */
export async function openSharedSurroundings(programs: MachinePrograms): Promise<SharedSurroundings> {
  const { nsenter, isRoot } = programs;
  // Some systems have a `bwrap` that gives no rights. Then there is the network alone.
  const withView = await hold(programs, ["--cap-add", "CAP_SYS_ADMIN"]);
  const { holder, pid } = withView.pid ? withView : await hold(programs, []);
  let isGone = !nsenter || !pid;
  holder.on("exit", () => {
    isGone = true;
  });
  const user = isRoot ? [] : ["--preserve-credentials", `--user=/proc/${pid}/ns/user`];
  const network = `--net=/proc/${pid}/ns/net`;
  const enter = (...places: readonly string[]) => (isGone ? [] : [nsenter, ...user, ...places, "--"]);
  const tell = (deed: string, place: string) => {
    const cover = userDataPath("closed-to-commands");
    writeFileSync(cover, "");
    if (!place.includes("\n")) holder.stdin?.write(`${deed}\n${place}\n${cover}\n`);
  };
  const begun = mounts();
  return {
    get enterNetwork() {
      return enter(network);
    },
    enterView(withNetwork) {
      // Where the system doesn't share what it mounts, a disk that was connected since then is missing there.
      const isWhole = withView.pid && (/ \/ \/ \S+ shared:/.test(begun) || begun === mounts());
      return isWhole ? enter(...(withNetwork ? [network] : []), `--mount=/proc/${pid}/ns/mnt`) : [];
    },
    cover: (place, isFolder) => tell(isFolder ? "folder" : "file", place),
    uncover: (place) => tell("open", place),
    close: () => void holder.stdin?.end(),
  };
}

const mounts = () => readFileSync("/proc/self/mountinfo", "utf8");

async function hold({ bwrap, isRoot }: MachinePrograms, rights: readonly string[]) {
  const own = isRoot ? [] : ["--unshare-user"];
  const around = ["--unshare-net", "--dev-bind", "/", "/", "--info-fd", "3"];
  const words = [...own, ...rights, ...around, "--", "/bin/sh", "-c", HOLD];
  const holder = spawn(bwrap, words, { stdio: ["pipe", "ignore", "ignore", "pipe"] });
  holder.on("error", (error) => log.warn("commands share no network: %s", errorMessage(error)));
  holder.stdin?.on("error", () => undefined);
  const told = await text(holder.stdio[3] as Readable).catch(() => "");
  return { holder, pid: Number(fieldsOf(parseJson(told))["child-pid"]) || 0 };
}
