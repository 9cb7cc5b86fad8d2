import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { oneLine, type Stored } from "../../shared/values/index.ts";
import { isPidInUse, processStartTicks, sha256Hex } from "../base/index.ts";

/** Enough of a process to know it again later, and not to take another one with the same id for it. */
export interface ProcessIdentity {
  readonly pid: number;
  readonly processGroupId: number;
  readonly platform: string;
  /** For display only. */
  readonly command: string;
  readonly launchNonce: string;
  readonly startedAt: number;
  readonly fingerprint: string;
  /** Only on a weak identity: the system did not describe the process, so only its heartbeat tells that it lives. */
  readonly reconnectSafe?: false;
}

interface Launch {
  readonly command: string;
  readonly launchNonce: string;
  /** For a process whose command line may change, as a shell's does when it hands over to its last program. */
  readonly byStartOnly?: boolean;
}

const WEAK = "weak:";
const BY_START = "start:";

/** The process's id, start and command line as one text; empty when there is no such process, or no way to ask. */
function inspectProcess(pid: number, byStartOnly: boolean): string {
  if (!Number.isSafeInteger(pid) || pid <= 0 || process.platform === "win32") return "";
  try {
    if (process.platform === "linux") {
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ").trim();
      return `${pid}|${processStartTicks(pid)}|${byStartOnly ? "" : commandLine}`;
    }
    const columns = ["-o", "pid=", "-o", "lstart=", ...(byStartOnly ? [] : ["-o", "command="])];
    const listing = execFileSync("ps", ["-p", String(pid), ...columns], {
      encoding: "utf8",
      timeout: 2000,
      stdio: ["ignore", "pipe", "ignore"],
      // The start is printed in the language and time zone of whoever asks.
      env: { PATH: process.env.PATH, LC_ALL: "C", TZ: "UTC" },
    });
    return oneLine(listing);
  } catch {
    return "";
  }
}

function fingerprintOf(pid: number, byStartOnly = false): string | null {
  const observation = inspectProcess(pid, byStartOnly);
  return observation ? (byStartOnly ? BY_START : "") + sha256Hex(observation) : null;
}

/** For a process that leads its own group. Null when the system does not describe it. */
export function captureProcessIdentity(pid: number, launch: Launch): ProcessIdentity | null {
  const fingerprint = fingerprintOf(pid, launch.byStartOnly);
  return fingerprint ? identityOf(pid, launch, fingerprint) : null;
}

export function createWeakProcessIdentity(pid: number, launch: Launch): ProcessIdentity {
  return {
    ...identityOf(pid, launch, WEAK + sha256Hex(`${pid}:${launch.launchNonce}`)),
    reconnectSafe: false,
  };
}

function identityOf(pid: number, { command, launchNonce }: Launch, fingerprint: string): ProcessIdentity {
  return {
    pid,
    processGroupId: pid,
    platform: process.platform,
    command: command.slice(0, 1024),
    launchNonce,
    startedAt: Date.now(),
    fingerprint,
  };
}

/** A weak identity matches whichever process has its id now. */
export function matchesProcessIdentity({ pid, fingerprint }: Stored<ProcessIdentity>): boolean {
  if (typeof pid !== "number" || typeof fingerprint !== "string") return false;
  if (fingerprint.startsWith(WEAK)) return isPidInUse(pid);
  return fingerprintOf(pid, fingerprint.startsWith(BY_START)) === fingerprint;
}
