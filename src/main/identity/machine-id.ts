import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

const COMMAND_TIMEOUT_MS = 2000;

let known: string | undefined;

/** The operating system's own id of this machine, or the empty text. Asked once, since it may cost a process. */
export function stableMachineId(): string {
  known ??= readMachineId();
  return known;
}

function readMachineId(): string {
  if (process.platform === "win32") {
    const output = run("reg", ["query", "HKLM\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid"]);
    return /MachineGuid\s+REG_SZ\s+([0-9a-f-]+)/i.exec(output)?.[1] ?? "";
  }
  if (process.platform === "darwin") {
    const output = run("ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
    return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(output)?.[1] ?? "";
  }
  return readText("/etc/machine-id") || readText("/var/lib/dbus/machine-id");
}

function run(command: string, args: string[]): string {
  try {
    return execFileSync(command, args, {
      encoding: "utf8",
      timeout: COMMAND_TIMEOUT_MS,
      stdio: ["ignore", "pipe", "ignore"],
      windowsHide: true,
    }).trim();
  } catch {
    return "";
  }
}

function readText(filePath: string): string {
  try {
    return readFileSync(filePath, "utf8").trim();
  } catch {
    return "";
  }
}
