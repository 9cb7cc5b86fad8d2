import { readdirSync, readFileSync, readlinkSync } from "node:fs";

const networkOf = (process: number | string): string => readlinkSync(`/proc/${process}/ns/net`);

/** Each thread has those that it has started itself. */
export const childrenOf = (pid: number): number[] =>
  readdirSync(`/proc/${pid}/task`).flatMap((thread) =>
    readFileSync(`/proc/${pid}/task/${thread}/children`, "utf8").split(" ").filter(Boolean).map(Number),
  );

/**
 * The process of a job that is in a network of its own. On a busy machine it stays outside for a while, and it may be the
 * child of a shell that waits for it there.
 */
export function processInside(pid: number): number | undefined {
  const outside = networkOf("self");
  return [pid, ...childrenOf(pid)].find((each) => networkOf(each) !== outside);
}

const ENTERED = /(?<=^--\w+=\/proc\/)\d+/;

/**
 * The words that start a program in the network of a process. `enter` led there when that began, by way of another process, which may
 * have ended with the application. This one is in there too, and stays.
 */
export function wayInto(pid: number, enter: readonly string[]): string[] {
  const [before = ""] = enter.flatMap((word) => ENTERED.exec(word) ?? []);
  const leadsThere = () => {
    try {
      return networkOf(before) === networkOf(pid);
    } catch {
      return false;
    }
  };
  return leadsThere() ? [...enter] : enter.map((word) => word.replace(ENTERED, String(pid)));
}
