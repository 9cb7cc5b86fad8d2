import type { Plugin } from "@opencode-ai/plugin";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { targetPaths } from "../file-tools.ts";

interface Writing {
  readonly sessionID: string;
  isStopped: boolean;
  end(): void;
}

/** By file, when the last of the calls on it has ended. Helpers and conversations write to the same files. */
const lastEnds = new Map<string, Promise<void>>();
/** By call, from its start. */
const writings = new Map<string, Writing>();

const keyOf = (call: { readonly sessionID: string; readonly callID: string }) =>
  `${call.sessionID} ${call.callID}`;

/**
 * Lets calls that write to one file wait for each other. A model may send several patches of it at once, and the engine
 * runs them side by side: each takes the file as it was, reports success, and writes over what the others have changed.
 */
export const WriteOrderPlugin: Plugin = async ({ directory }) => ({
  async "tool.execute.before"({ tool, ...call }, { args }) {
    if (!isFileWritingTool(tool)) return;
    const files = targetPaths(args, directory);
    const earlier = files.map((file) => lastEnds.get(file));
    let settle: (() => void) | undefined;
    const ended = new Promise<void>((resolve) => {
      settle = resolve;
    });
    for (const file of files) lastEnds.set(file, ended);
    const writing = {
      sessionID: call.sessionID,
      isStopped: false,
      end: () => {
        writings.delete(keyOf(call));
        for (const file of files) if (lastEnds.get(file) === ended) lastEnds.delete(file);
        settle?.();
      },
    };
    writings.set(keyOf(call), writing);
    await Promise.all(earlier);
    // The engine would still run it.
    if (writing.isStopped) throw new Error("Stopped before it had begun.");
  },

  // Not `tool.execute.after`: it is not called for a call that has failed, and later plug-ins still look at the file in it.
  async event({ event }) {
    if (event.type !== "message.part.updated") return;
    const { part } = event.properties;
    if (part.type !== "tool" || (part.state.status !== "completed" && part.state.status !== "error")) return;
    if (part.state.metadata?.interrupted)
      for (const writing of writings.values())
        if (writing.sessionID === part.sessionID) writing.isStopped = true;
    writings.get(keyOf(part))?.end();
  },
});
