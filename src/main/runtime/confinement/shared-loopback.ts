import { spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { MachinePrograms } from "./machine.ts";

const log = getLogger("confinement");

/** A network that leads nowhere, where a command finds the servers that others have started. */
export interface SharedLoopback {
  /** The words before a program that starts it in there. Empty when the network is gone. */
  readonly enter: readonly string[];
  close(): void;
}

/** The network lives as long as a process in it: one that waits for its input to end, and so ends with this process. */
export async function openSharedLoopback({
  bwrap,
  nsenter,
  isRoot,
}: MachinePrograms): Promise<SharedLoopback> {
  let enter: readonly string[] = [];
  const own = isRoot ? [] : ["--unshare-user"];
  const holder = spawn(
    bwrap,
    [...own, "--unshare-net", "--dev-bind", "/", "/", "--info-fd", "3", "--", "cat"],
    {
      stdio: ["pipe", "ignore", "ignore", "pipe"],
    },
  );
  holder.on("error", (error) => log.warn("no shared network: %s", errorMessage(error)));
  holder.on("exit", () => {
    enter = [];
  });
  const told = await text(holder.stdio[3] as Readable).catch(() => "");
  const pid = Number(fieldsOf(parseJson(told))["child-pid"]);
  if (nsenter && pid > 0) {
    const user = isRoot ? [] : ["--preserve-credentials", `--user=/proc/${pid}/ns/user`];
    enter = [nsenter, ...user, `--net=/proc/${pid}/ns/net`, "--"];
  }
  return {
    get enter() {
      return enter;
    },
    close: () => void holder.stdin?.end(),
  };
}
