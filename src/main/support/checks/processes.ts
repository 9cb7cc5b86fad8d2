import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { firstText, firstUnits, numberOf, recordsOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { Finding } from "../finding.ts";

interface ProcessEntry {
  readonly pid: number;
  readonly command: string;
}

const SCAN_TIMEOUT_MS = 10_000;
const MOST_NAMED = 3;
const PROGRAM_CHARS = 240;
const PRODUCT_NAME_PATTERNS = [/tovix[ -]?workbench/i, /青岚/, /tovix[ -]?(?:desktop|agent)/i];
/** The task list gives no paths, by which alone the processes of this install are known. */
const WINDOWS_QUERY =
  "Get-CimInstance Win32_Process | Select-Object ProcessId,ExecutablePath,CommandLine | ConvertTo-Json -Compress -Depth 2";

/** Null when the system does not tell. */
export async function listProcesses(): Promise<ProcessEntry[] | null> {
  try {
    if (process.platform !== "win32") {
      const lines = (await outputOf("ps", ["-eo", "pid=,args="])).matchAll(/^ *(\d+) +(.+)$/gm);
      return [...lines].map(([, pid, command = ""]) => ({ pid: Number(pid), command }));
    }
    const options = [
      "-NoProfile",
      "-NonInteractive",
      "-ExecutionPolicy",
      "Bypass",
      "-Command",
      WINDOWS_QUERY,
    ];
    return recordsOf([JSON.parse(await outputOf("powershell", options))].flat()).flatMap((row) => {
      const pid = numberOf(row.ProcessId);
      return pid === null ? [] : [{ pid, command: firstText(row.CommandLine, row.ExecutablePath) }];
    });
  } catch (error) {
    getLogger("support").warn("the processes could not be listed: %s", errorMessage(error));
    return null;
  }
}

async function outputOf(program: string, options: string[]): Promise<string> {
  const limits = { timeout: SCAN_TIMEOUT_MS, killSignal: "SIGKILL", maxBuffer: 64 * 1024 * 1024 } as const;
  return (await promisify(execFile)(program, options, { ...limits, windowsHide: true })).stdout;
}

/** Windows puts quotation marks around a path with blanks. */
const normalForm = (text: string) =>
  text.replaceAll('"', "").replaceAll("\\", "/").replace(/\/+$/, "").toLowerCase();

/** The folder that holds the whole install, from the folder of the application's code. */
export function currentInstallRoot(applicationPath: string): string {
  const folder = applicationPath.replaceAll("\\", "/");
  return folder.match(/^.*?\.app(?=\/Contents\/)/)?.[0] ?? folder.replace(/\/resources\/app$/, "");
}

/** Looks for other installs of the product that run, and for what they left running. */
export function processesFinding(
  processes: readonly ProcessEntry[] | null,
  ownFolders: readonly string[],
): Finding {
  if (!processes) return { code: "DIAG_PROCESSES_UNKNOWN" };
  const roots = ownFolders.map(normalForm).filter(Boolean);
  // Anywhere in the command: the window's browser and the tool servers are programs of the system, given our folders.
  const isOwn = (command: string) =>
    roots.some((root) => command.includes(`${root}/`) || `${command} `.includes(`${root} `));
  const instances = new Map<string, string>();
  const strays: string[] = [];
  for (const { pid, command } of processes) {
    const normal = normalForm(command);
    if (pid === process.pid || pid === process.ppid || command.includes("--type=") || isOwn(normal)) continue;
    // Options may hold secrets, and may name the product in a process that is none of its own.
    const program = firstUnits(command.replace(/\s-+\w.*/s, ""), PROGRAM_CHARS);
    if (!PRODUCT_NAME_PATTERNS.some((pattern) => pattern.test(program))) continue;
    if (/\/contents\/macos\/|\.exe(?:\s|$)/.test(normal)) instances.set(normal.replace(/ .*/s, ""), program);
    else strays.push(program);
  }
  const found = [
    { what: "检测到其他安装位置的应用实例正在运行", commands: [...instances.values()].slice(0, MOST_NAMED) },
    { what: "检测到旧安装残留的引擎/运行时进程", commands: strays.slice(0, MOST_NAMED) },
  ].filter(({ commands }) => commands.length > 0);
  if (found.length === 0) return { code: "DIAG_PROCESSES_CLEAN" };
  const problems = found.map(({ what, commands }) => `${what}（${commands.join("；")}）`).join("；");
  const commands = found.flatMap((each) => each.commands).join("; ");
  return { code: "DIAG_PROCESSES_FOUND", params: { problems, commands } };
}
