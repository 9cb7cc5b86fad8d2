import { randomUUID } from "node:crypto";
import { accessSync, constants } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { SHOWN_DATA_VARIABLE } from "../../shared/engine-plugins/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";

/** The engine's own temp folder is the one that every command can write to. */
function tempFolder(): string {
  const own = path.join(tmpdir(), "opencode");
  try {
    accessSync(own, constants.W_OK);
    return own;
  } catch {
    return tmpdir();
  }
}

/**
 * Takes what a command shows in the conversation past its output. That may be cut, or go into a file, and beside it may
 * stand a stranger's text that only looks like ours. Nobody sees what a sub-agent shows, so its commands get no place
 * for it, and the script says so.
 */
export const ShownDataPlugin: Plugin = async () => {
  const subAgents = new Set<string>();
  /** By session and call: some models number their calls anew in each conversation. */
  const places = new Map<string, string>();

  return {
    async event({ event }) {
      if (event.type === "session.created" && event.properties.info.parentID)
        subAgents.add(event.properties.info.id);
    },

    async "shell.env"({ sessionID = "", callID }, { env }) {
      if (!callID || subAgents.has(sessionID)) return;
      const place = path.join(tempFolder(), `shown-${randomUUID()}`);
      places.set(`${sessionID} ${callID}`, place);
      env[SHOWN_DATA_VARIABLE] = place;
    },

    "tool.execute.after": failOpen(async ({ sessionID, callID }, result) => {
      const place = places.get(`${sessionID} ${callID}`);
      if (!place) return;
      places.delete(`${sessionID} ${callID}`);
      const lines = await readFile(place, "utf8").catch(() => "");
      if (!lines) return;
      await rm(place);
      const shownData = lines
        .trimEnd()
        .split("\n")
        .map((line) => JSON.parse(line));
      result.metadata = { ...fieldsOf(result.metadata), shownData };
    }),
  };
};
