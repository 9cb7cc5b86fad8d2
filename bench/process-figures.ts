import { readdirSync, readFileSync } from "node:fs";

/* What the system counts of a process. Only Linux tells; elsewhere each figure is NaN. */

/** "" for a process that has ended, and on other systems. */
function read(pid: number | undefined, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return "";
  }
}

/** The fields after the program's name, which may hold spaces and brackets. */
const statOf = (pid: number | undefined): string[] => read(pid, "stat").split(") ").at(-1)?.split(" ") ?? [];

const figureOf = (pid: number | undefined, file: string, name: string): number =>
  Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(read(pid, file))?.[1]);

/** In milliseconds, of all its threads; the system counts in hundredths of a second. */
export function processorTimeOf(pid: number | undefined): number {
  const fields = statOf(pid);
  return (Number(fields[11]) + Number(fields[12])) * 10;
}

/** All that it handed to files, pipes and sockets, whether or not the system has put it on the disk yet. */
export const bytesWrittenBy = (pid: number | undefined): number => figureOf(pid, "io", "wchar");

/** In MB. Memory that several processes share is divided among them, so figures can be added up. */
export const memoryOf = (pid: number | undefined): number => figureOf(pid, "smaps_rollup", "Pss") / 1024;

/** The sum of a figure over the process's children whose command line matches, and all that they started. */
export function sumOverChildren(
  pid: number | undefined,
  command: RegExp,
  figureOfOne: (pid: number) => number,
): number {
  if (process.platform !== "linux") return Number.NaN;
  const processes = readdirSync("/proc").map(Number).filter(Number.isInteger);
  const parents = new Map(processes.map((child) => [child, Number(statOf(child)[1])]));
  const childrenOf = (parent: number | undefined) =>
    processes.filter((child) => parents.get(child) === parent);
  const treeOf = (root: number): number[] => [root, ...childrenOf(root).flatMap(treeOf)];
  const found = childrenOf(pid)
    .filter((child) => command.test(read(child, "cmdline")))
    .flatMap(treeOf);
  return found.length > 0 ? found.reduce((sum, member) => sum + (figureOfOne(member) || 0), 0) : Number.NaN;
}

/** What a process uses while something happens: milliseconds of processor time, and bytes written. */
export async function costOf<Result>(
  pid: number | undefined,
  work: () => Promise<Result>,
): Promise<{ processorTime: number; written: number; result: Result }> {
  const [time, bytes] = [processorTimeOf(pid), bytesWrittenBy(pid)];
  const result = await work();
  return { processorTime: processorTimeOf(pid) - time, written: bytesWrittenBy(pid) - bytes, result };
}
