import { type ProgramCall, runsWell } from "./run-program.ts";

/** The ways to show a message without a page, best first. */
export function fatalDialogCommands(platform: NodeJS.Platform, title: string, detail: string): ProgramCall[] {
  if (platform === "darwin") {
    const script = "display alert (item 1 of argv) message (item 2 of argv) as critical";
    const lines = ["on run argv", script, "end run"].flatMap((line) => ["-e", line]);
    return [{ command: "osascript", args: [...lines, title, detail] }];
  }
  if (platform === "win32") {
    const script =
      "Add-Type -AssemblyName System.Windows.Forms; " +
      "[void][System.Windows.Forms.MessageBox]::Show($env:SHELL_DETAIL, $env:SHELL_TITLE, 'OK', 'Error')";
    const args = ["-NoProfile", "-NonInteractive", "-Command", script];
    return [{ command: "powershell.exe", args, env: { SHELL_TITLE: title, SHELL_DETAIL: detail } }];
  }
  // Whoever closes the dialog by its frame makes these end as if they had failed.
  const once = { ignoreExitCode: true };
  return [
    {
      ...once,
      command: "zenity",
      args: ["--error", "--no-markup", "--width=420", `--title=${title}`, `--text=${detail}`],
    },
    { ...once, command: "kdialog", args: [`--title=${title}`, `--error=${detail}`] },
    { command: "xmessage", args: ["-center", "-file", "-"], input: `${title}\n\n${detail}\n` },
  ];
}

/** Standard error always gets the text; a dialog joins it where someone can see one. */
export async function showFatal(title: string, detail: string): Promise<void> {
  process.stderr.write(`${title}\n${detail}\n`);
  if (!hasScreen(process.platform, process.env)) return;
  for (const command of fatalDialogCommands(process.platform, title, detail)) {
    if (await runsWell(command)) return;
  }
}

export function hasScreen(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): boolean {
  if (env.TOVIX_SHELL_HEADLESS === "1") return false;
  return platform === "win32" || platform === "darwin" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}
