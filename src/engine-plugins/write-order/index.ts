import type { Plugin } from "@opencode-ai/plugin";
import { withinTime } from "../../shared/time-limit/index.ts";
import { isFileWritingTool, ownToolOf } from "../../shared/turn/index.ts";
import { isPlainRecord } from "../../shared/values/index.ts";
import { targetPaths } from "../file-tools.ts";
import { wholePatch } from "./whole-patch.ts";

interface Writing {
  readonly sessionID: string;
  readonly callID: string;
  /** Files, or the browser of a session. */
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
const writings = new Set<Writing>();

const NOT_DONE =
  "Not done: a call before it in the same step has failed. Look at the page, and go on from what it shows.";

const isBrowserTool = (tool: string) => tool.startsWith("playwright_");
const onlyLooks = (tool: string) => {
  const own = ownToolOf(tool);
  return own?.server.readingTools.includes(own.tool) === true;
};

/**
 * Lets calls that write to one file, or act in one browser, wait for each other. A model may send several at once, and the
 * engine runs them side by side: each patch takes the file as it was, reports success, and writes over what the others
 * have changed, and the button of a form is pressed before the form is filled in. Others ask the user or the host first,
 * and so come through in any order: only here it is still the model's.
 */
export const WriteOrderPlugin: Plugin = async ({ directory }) => ({
  async "tool.execute.before"({ tool, sessionID, callID }, { args }) {
    if (!isFileWritingTool(tool) && !isBrowserTool(tool)) return;
    if (isPlainRecord(args) && typeof args.patchText === "string")
      args.patchText = wholePatch(args.patchText, directory);
    const places = isBrowserTool(tool) ? [`browser ${sessionID}`] : targetPaths(args, directory);
    const earlier = [...writings].filter((other) => other.places.some((place) => places.includes(place)));
    let end = (): void => undefined;
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    const writing: Writing = { sessionID, callID, places, ended, isStopped: false, hasFailed: false, end };
    writings.add(writing);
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
    if (writing.isStopped) throw new Error("Stopped before it had begun.");
    if (isBrowserTool(tool) && !onlyLooks(tool) && earlier.some(({ hasFailed }) => hasFailed))
      throw new Error(NOT_DONE);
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
  const isOfSession = ({ sessionID }: Writing) => sessionID === session;
  for (const writing of writings) if (isOfSession(writing)) writing.isStopped = true;
  endAll(isOfSession);
}

function endAll(isMeant: (writing: Writing) => boolean, hasFailed = false): void {
  for (const writing of [...writings].filter(isMeant)) {
    writings.delete(writing);
    writing.hasFailed = hasFailed;
    writing.end();
  }
}
