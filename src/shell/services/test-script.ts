import { readFileSync, renameSync, writeFileSync } from "node:fs";

/**
 * Answers and disturbances written down by a test. `TOVIX_SHELL_SCRIPT` names a JSON file:
 *
 *     { "dialogs":  { "folder": [["/a"]], "open": [null], "save": ["/a/b.txt"], "message": [0] },
 *       "channels": { "assistant:input": { "delayMs": 500, "refuse": "why" } } }
 *
 * It is read on each use, so a running test can change it. Without the variable nothing here acts.
 */
interface TestScript {
  dialogs?: Partial<Record<DialogKind, unknown[]>>;
  channels?: Record<string, ChannelScript>;
}

/** `folder` is an open dialog in which only folders may be chosen. */
export type DialogKind = "folder" | "open" | "save" | "message";

export interface ChannelScript {
  /** How long a request waits before its handler is called. */
  delayMs?: number;
  /** The message with which a request fails, after the delay, without reaching its handler. */
  refuse?: string;
}

/** What a test has planned for the requests of one channel. */
export function channelScript(channel: string): ChannelScript | null {
  const channels = readScript()?.script.channels;
  return channels && Object.hasOwn(channels, channel) ? (channels[channel] ?? null) : null;
}

/**
 * Takes the next answer for this kind of dialog out of the file, so what is left there was not asked for.
 * Null when there is none: then the dialog is shown.
 */
export function takeScriptedAnswer(kind: DialogKind): { answer: unknown } | null {
  const found = readScript();
  const answers = found?.script.dialogs?.[kind];
  if (!found || !answers?.length) return null;
  const answer = answers.shift();
  const draft = `${found.file}.${process.pid}.tmp`;
  writeFileSync(draft, JSON.stringify(found.script, null, 2));
  renameSync(draft, found.file);
  return { answer };
}

function readScript(): { file: string; script: TestScript } | null {
  const file = process.env.TOVIX_SHELL_SCRIPT;
  if (!file) return null;
  try {
    return { file, script: JSON.parse(readFileSync(file, "utf8")) as TestScript };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw new Error(`TOVIX_SHELL_SCRIPT names a file that cannot be read: ${file}`, { cause: error });
  }
}
