import { hideAddressSecrets } from "./address-secrets.ts";
import type { WorkProgress } from "./types.ts";

/** Guesses from the command alone that a download or an upload begins; null for every other command. */
export function inferWorkProgressFromCommand(
  command: string,
  { platform = process.platform }: { readonly platform?: NodeJS.Platform } = {},
): WorkProgress | null {
  const usesCurl = /\bcurl\b/i.test(command);
  if (!usesCurl && !/\b(?:wget|aria2c|rsync|rclone|scp)\b/i.test(command)) return null;

  const isWindows = platform === "win32" || /\b(?:curl|wget|aria2c|rsync|rclone|scp)\.exe\b/i.test(command);
  const named = optionTarget(command) || extractStdoutRedirectTarget(command);
  const isDiscarded = named === "/dev/null" || (isWindows && /^(?:NUL:?|\$null)$/i.test(named));
  const path = isDiscarded ? "" : named;
  const isUpload = /\b(?:upload|put|scp|rsync|rclone\s+copy(?:to)?)\b/i.test(command);
  const keepsRemoteName = /(?:^|\s)(?:-O|--remote-name)(?=\s|$)/.test(command);
  // The body goes to the standard output: the model reads a page, nobody waits for a file.
  if (usesCurl && !isUpload && !path && !keepsRemoteName) return null;

  return {
    source: "command",
    ...(isUpload
      ? { domain: "upload", phase: "uploading", label: "Upload" }
      : { domain: "download", phase: "downloading", label: "Download" }),
    path: hideAddressSecrets(path),
    fromUrl: hideAddressSecrets(/https?:\/\/[^\s"'`]{1,4000}/i.exec(command)?.[0] ?? ""),
  };
}

function optionTarget(command: string): string {
  const [, double, single, plain] =
    /(?:^|\s)(?:-o|--output)\s+(?:"([^"]*)"|'([^']*)'|([^\s|;&<>]+))/.exec(command) ?? [];
  return (double ?? single ?? plain ?? "").trim();
}

/** The file that a command's standard output goes to; empty without one. */
function extractStdoutRedirectTarget(command: string): string {
  let quote = "";
  for (let index = 0; index < command.length; index += 1) {
    const character = command[index] ?? "";
    if (quote) {
      if (character === "\\" && quote === '"') index += 1;
      else if (character === quote) quote = "";
    } else if (character === '"' || character === "'") quote = character;
    else if (character === ">") {
      const stream = /\d*$/.exec(command.slice(0, index))?.[0] ?? "";
      const rest = command.slice(index).replace(/^>>?\s*/, "");
      if (command[index + 1] === ">") index += 1;
      if ((stream && stream !== "1") || !rest || rest.startsWith("&")) continue;
      const [, double, single, plain] = /^(?:"([^"]*)"|'([^']*)'|([^\s|;&"'][^\s|;&]*))/.exec(rest) ?? [];
      return (double ?? single ?? plain ?? "").trim();
    }
  }
  return "";
}
