import { pathToFileURL } from "node:url";
import type { ProgramCall } from "./run-program.ts";

const FILE_MANAGER = "org.freedesktop.FileManager1";
const FILE_MANAGER_OBJECT = "/org/freedesktop/FileManager1";
const ANSWER_TIMEOUT_MS = 5_000;

/** The ways to show a file selected in the file manager, best first. None may work. */
export function revealCommands(platform: NodeJS.Platform, filePath: string): ProgramCall[] {
  if (platform === "darwin") return [{ command: "open", args: ["-R", filePath] }];
  if (platform === "win32") {
    // Explorer splits at commas unless the path is quoted, and ends with 1 when all went well.
    const args = [`/select,"${filePath}"`];
    return [{ command: "explorer.exe", args, verbatim: true, ignoreExitCode: true }];
  }
  const address = fileAddress(filePath);
  const bus = { timeoutMs: ANSWER_TIMEOUT_MS };
  return [
    {
      ...bus,
      command: "gdbus",
      args: [
        ...["call", "--session", "--dest", FILE_MANAGER, "--object-path", FILE_MANAGER_OBJECT],
        ...["--method", `${FILE_MANAGER}.ShowItems`, `['${address}']`, "''"],
      ],
    },
    {
      ...bus,
      command: "dbus-send",
      args: [
        ...["--session", "--print-reply", `--dest=${FILE_MANAGER}`, FILE_MANAGER_OBJECT],
        ...[`${FILE_MANAGER}.ShowItems`, `array:string:${address}`, "string:"],
      ],
    },
  ];
}

/** Quotes and commas would end the address inside the list that both programs parse. */
function fileAddress(filePath: string): string {
  return pathToFileURL(filePath).href.replaceAll("'", "%27").replaceAll(",", "%2C");
}
