import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { withinTime } from "../../shared/time-limit/index.ts";
import { isFileWritingTool, isOwnReadingTool, isSubagentTool } from "../../shared/turn/index.ts";
import { fieldsOf, isPlainRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { placeOf, targetPaths } from "../file-tools.ts";
import { wholePatch } from "./whole-patch.ts";

interface Call {
  readonly tool: string;
  readonly sessionID: string;
  readonly callID: string;
  /** The files that it writes or sends, or the browser of a session. */
  readonly places: readonly string[];
  readonly ended: Promise<void>;
  isStopped: boolean;
  hasFailed: boolean;
  end(): void;
}

/**
 * Whatever takes longer waits for the user's word, perhaps for days. That keeps no other conversation from the file: what
 * the user then allows is refused where the file has changed since.
 */
const LONGEST_WRITING_MS = 30_000;

/** From their start, in order. Helpers and conversations write to the same files. */
const calls = new Set<Call>();

const NOT_DONE =
  "Not done: a call before it in the same step has failed. Look at the page, and go on from what it shows.";
const NOT_SENT =
  "Nothing was sent, and the user was not asked: a call before it in the same step has failed to write a file that this brings. Write that first.";

const SENDING_TOOL = "mail_send_mail";
const isBrowserTool = (tool: string) => tool.startsWith("playwright_");

function placesOf(tool: string, sessionID: string, args: unknown, directory: string): string[] {
  if (isBrowserTool(tool)) return [`browser ${sessionID}`];
  if (isFileWritingTool(tool)) return targetPaths(args, directory);
  const sent = tool === SENDING_TOOL ? recordsOf(fieldsOf(args).attachments) : [];
  return sent.map((file) => placeOf(path.resolve(directory, textOf(file.path))));
}

/**
 * Lets calls that write to one file, or act in one browser, wait for each other. A model may send several at once, and the
 * engine runs them side by side: each patch takes the file as it was, reports success, and writes over what the others
 * have changed, and the button of a form is pressed before the form is filled in. A command waits for the script that it runs:
 * the host reads there which files the command may change. A mail waits for all calls before it: its card can only tell of files
 * that are there. Others ask the user or the host first, and so come through in any order: only here it is still the model's.
 */
export const WriteOrderPlugin: Plugin = async ({ directory }) => ({
  async "tool.execute.before"({ tool, sessionID, callID }, { args }) {
    // The engine may tell the end of a sub-agent under another id.
    if (isSubagentTool({ name: tool })) return;
    if (isFileWritingTool(tool) && isPlainRecord(args) && typeof args.patchText === "string")
      args.patchText = wholePatch(args.patchText, directory);
    const places = placesOf(tool, sessionID, args, directory);
    const isAtSamePlace = (other: Call) => other.places.some((place) => places.includes(place));
    const command = textOf(fieldsOf(args).command);
    const runsFileOf = (other: Call) =>
      other.sessionID === sessionID &&
      isFileWritingTool(other.tool) &&
      other.places.some((place) => command.includes(path.basename(place)));
    // Several mails are shown together.
    const earlier = [...calls].filter(
      (other) =>
        other.tool !== SENDING_TOOL &&
        (isAtSamePlace(other) ||
          runsFileOf(other) ||
          (tool === SENDING_TOOL && other.sessionID === sessionID)),
    );
    let end = (): void => undefined;
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    const call: Call = { tool, sessionID, callID, places, ended, isStopped: false, hasFailed: false, end };
    calls.add(call);
    const allEnded = Promise.all(
      earlier.map((other) =>
        other.sessionID === sessionID
          ? other.ended
          : withinTime(other.ended, LONGEST_WRITING_MS, () => undefined),
      ),
    );
    // The stop of its session ends a call that still waits.
    await Promise.race([allEnded, ended]);
    // The engine would still run it.
    if (call.isStopped) throw new Error("Stopped before it had begun.");
    if (!earlier.some((other) => other.hasFailed && isAtSamePlace(other))) return;
    if (tool === SENDING_TOOL) throw new Error(NOT_SENT);
    if (isBrowserTool(tool) && !isOwnReadingTool(tool)) throw new Error(NOT_DONE);
  },

  // Not `tool.execute.after`: it is not called for a call that has failed, and later plug-ins still look at the file in it.
  async event({ event }) {
    // Nobody tells the end of a call whose session was deleted.
    if (event.type === "session.idle") stopAll(event.properties.sessionID);
    if (event.type !== "message.part.updated") return;
    const { part } = event.properties;
    if (part.type !== "tool" || (part.state.status !== "completed" && part.state.status !== "error")) return;
    if (part.state.metadata?.interrupted) stopAll(part.sessionID);
    else
      endAll(
        ({ sessionID, callID }) => sessionID === part.sessionID && callID === part.callID,
        part.state.status === "error",
      );
  },
});

function stopAll(session: string): void {
  const isOfSession = ({ sessionID }: Call) => sessionID === session;
  for (const call of calls) if (isOfSession(call)) call.isStopped = true;
  endAll(isOfSession);
}

function endAll(isMeant: (call: Call) => boolean, hasFailed = false): void {
  for (const call of [...calls].filter(isMeant)) {
    calls.delete(call);
    call.hasFailed = hasFailed;
    call.end();
  }
}
