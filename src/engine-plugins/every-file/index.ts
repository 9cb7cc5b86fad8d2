import { existsSync, statSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { ownToolOf } from "../../shared/turn/index.ts";
import { fieldsOf, isPlainRecord, textOf } from "../../shared/values/index.ts";
import { liveConversation } from "../live-identity.ts";
import { holdsPrivateFiles, leaveOutPrivateFiles, listsFolder, tellLeftOut } from "../private-files.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { appendNote, NOTHING_FOUND } from "../tool-result.ts";
import { decodeRead } from "./decoded-read.ts";
import {
  addDecoded,
  atAnyLineEnd,
  describeUnread,
  findOtherEncodings,
  inIntactLines,
} from "./unread-files.ts";

/** What a model writes when it wants to see all files: "*", "**" or any number of folders before them. */
const TAKES_EVERY_NAME = /^(?:\*\*\/)*\*{1,2}$/;

/** Takes every name that does not begin with ".tov": the engine enters a hidden folder only when a pattern takes it. */
const ALL_BUT_WORK_FOLDER = "{[!.]*,.[!t]*,.t[!o]*,.to[!v]*}";

/** A pattern that takes names enters the folders that `.ignore` keeps from searches. One that takes none away does not. */
const ALL_BUT_IGNORED = "!.tovix-work";

/** The engine searches the whole folder of a file that is named. A pattern that begins with "/" takes nothing below it. */
function inFileAlone(file: string): { path: string; include: string } {
  return { path: path.dirname(file), include: `/${path.basename(file).replace(/[*?[{}\\]/g, "[$&]")}` };
}

/** The engine's advice. In a command, nothing says that it has passed over a text. */
const COUNTS_BY_COMMAND = /^- If you need to identify\/count .*$/m;
const COUNTS_HERE =
  "- To count matches, count the lines that this tool returns: it also finds what stands in texts that are no UTF-8, such as " +
  "exports of older programs, where `rg` and `grep` in a command find nothing. Where it has more matches than it shows, " +
  "count with a script that decodes each file.";

/**
 * Leaves our work folder out when the model lists all files. The engine gives it the first hundred that it finds, and
 * the saved versions alone are thousands: the user's own files would be missing, and the model would say so.
 */
export const EveryFilePlugin: Plugin = async ({ directory }) => {
  /** What the model wrote, by its call's arguments: the history keeps them. */
  const asked = new WeakMap<object, object>();
  const change = (args: Record<string, unknown>, changed: object) => {
    asked.set(args, asked.get(args) ?? { ...args });
    Object.assign(args, changed);
  };
  /** By the arguments too: the searches in texts that the engine cannot read. */
  const decoded = new WeakMap<object, Parameters<typeof addDecoded>[1]>();
  /** By engine session. They name the copies of what was attached, which may be found in. */
  const ofUser = new RecentlyUsed<{ texts: readonly string[] }>(50, () => ({ texts: [] }));
  const subAgents = new Set<string>();
  return {
    async event({ event }) {
      if (event.type === "session.created" && event.properties.info.parentID)
        subAgents.add(event.properties.info.id);
    },

    async "experimental.chat.messages.transform"(_input, { messages }) {
      const sessionID = messages[0]?.info.sessionID;
      // A sub-agent's task is written by the model.
      if (!sessionID || subAgents.has(sessionID)) return;
      ofUser.use(sessionID).texts = messages
        .filter(({ info }) => info.role === "user")
        .flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? part.text : [])));
    },

    async "tool.definition"({ toolID }, output) {
      if (toolID === "grep") output.description = output.description.replace(COUNTS_BY_COMMAND, COUNTS_HERE);
    },

    async "tool.execute.before"({ tool }, { args }) {
      if (!isPlainRecord(args)) return;
      if (tool === "grep" && typeof args.path === "string") {
        const place = path.resolve(directory, args.path);
        if (statSync(place, { throwIfNoEntry: false })?.isFile()) change(args, inFileAlone(place));
      }
      if (tool === "grep" && textOf(args.pattern)) {
        const folder = path.resolve(directory, textOf(args.path));
        const files = await findOtherEncodings(folder, textOf(args.include));
        const pattern = atAnyLineEnd(textOf(args.pattern));
        if (files.length > 0) decoded.set(args, { folder, pattern, files });
        change(args, { pattern: files.length > 0 ? inIntactLines(pattern) : pattern });
      }
      if (tool !== "glob" || typeof args.pattern !== "string" || !TAKES_EVERY_NAME.test(args.pattern)) return;
      const pattern = existsSync(path.join(directory, PASSED_OVER_LIST))
        ? ALL_BUT_IGNORED
        : ALL_BUT_WORK_FOLDER;
      change(args, { pattern });
    },

    async "tool.execute.after"({ tool, args, sessionID }, result) {
      if (tool === "read" && isPlainRecord(args)) {
        const file = path.resolve(directory, textOf(args.filePath));
        const read = await decodeRead(result.output, file).catch(() => null);
        if (read) {
          result.output = read.output;
          appendNote(result, read.note);
        }
      }
      const others = isPlainRecord(args) ? decoded.get(args) : undefined;
      if (others) result.output = await addDecoded(result.output, others);
      const given = isPlainRecord(args) ? asked.get(args) : undefined;
      if (tool === "grep" && given) result.title = textOf(fieldsOf(given).pattern);
      const reader = { messages: ofUser.use(sessionID).texts, sessionId: liveConversation(sessionID) };
      const searches = tool === "grep" || tool === "glob" || ownToolOf(tool)?.tool === "query_index";
      // Here, since the next plug-in saves a long result as it is.
      const leavesOut =
        (searches || (tool === "read" && listsFolder(result))) &&
        leaveOutPrivateFiles(directory, result, reader);
      if (tool === "grep" && isPlainRecord(args) && result.output === NOTHING_FOUND) {
        const note = await describeUnread(path.resolve(directory, textOf(args.path)), textOf(args.include));
        if (note) appendNote(result, note);
      }
      const searched = textOf(fieldsOf(given ?? args).path);
      if (searches ? holdsPrivateFiles(directory, searched, reader) : leavesOut) tellLeftOut(result);
      if (!given) return;
      for (const name of Object.keys(args)) delete args[name];
      Object.assign(args, given);
    },
  };
};
