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
import { WORK_FOLDER } from "../work-folder.ts";
import { decodeRead } from "./decoded-read.ts";
import { searchAmongLongLines, searchAsEngine } from "./long-lines.ts";
import { inAllSpellings, inOtherSpellings, namesInOtherSpellings } from "./spellings.ts";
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

/**
 * Takes every name in our work folder but those of the saved versions. What a pattern takes is found there although `.gitignore`
 * names it.
 */
const ALL_BUT_VERSIONS = "{[!v]*,v[!e]*,ve[!r]*,ver[!s]*,vers[!i]*,versi[!o]*,versio[!n]*,version[!-]*}";

const isInWorkFolder = (folder: string) => folder.split(path.sep).includes(WORK_FOLDER);

/** No file has this name. */
const NO_FILE = "/{/}";

/** The engine searches the whole folder of a file that is named. A pattern that begins with "/" takes nothing below it. */
function inFileAlone(file: string): { path: string; include: string } {
  return { path: path.dirname(file), include: `/${path.basename(file).replace(/[*?[{}\\]/g, "[$&]")}` };
}

interface Search {
  readonly folder: string;
  readonly include: string;
  readonly pattern: string;
  /** In other encodings. */
  readonly files: readonly string[];
  /** What was found in the engine's place. */
  readonly among: string | null;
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
  /** By the arguments too: what the engine searches for, and what it cannot find by itself. */
  const searches = new WeakMap<object, Search>();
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
        // Scratch files are no answer, unless it is they that are searched.
        if (!args.include)
          change(args, { include: isInWorkFolder(folder) ? ALL_BUT_VERSIONS : ALL_BUT_IGNORED });
        const include = textOf(args.include);
        const pattern = atAnyLineEnd(inOtherSpellings(textOf(args.pattern)));
        const [files, among] = await Promise.all([
          findOtherEncodings(folder, include),
          searchAmongLongLines(folder, include, pattern),
        ]);
        searches.set(args, { folder, include, pattern, files, among });
        change(args, { pattern: inIntactLines(pattern), ...(among !== null && { include: NO_FILE }) });
      }
      if (tool !== "glob" || typeof args.pattern !== "string") return;
      if (!TAKES_EVERY_NAME.test(args.pattern)) {
        const inAny = namesInOtherSpellings(args.pattern);
        if (inAny !== args.pattern) change(args, { pattern: inAny });
        return;
      }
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
      const search = isPlainRecord(args) ? searches.get(args) : undefined;
      if (search) result.output = search.among ?? result.output;
      if (search && search.files.length > 0) result.output = await addDecoded(result.output, search);
      const given = isPlainRecord(args) ? asked.get(args) : undefined;
      const inAll = result.output === NOTHING_FOUND ? inAllSpellings(textOf(fieldsOf(given).pattern)) : null;
      if (search && inAll)
        result.output = (await searchAsEngine(search.folder, search.include, inAll)) ?? result.output;
      if (tool === "grep" && given) result.title = textOf(fieldsOf(given).pattern);
      const reader = { messages: ofUser.use(sessionID).texts, sessionId: liveConversation(sessionID) };
      const isSearch = tool === "grep" || tool === "glob" || ownToolOf(tool)?.tool === "query_index";
      // Here, since the next plug-in saves a long result as it is.
      const leavesOut =
        (isSearch || (tool === "read" && listsFolder(result))) &&
        leaveOutPrivateFiles(directory, result, reader);
      if (search && result.output === NOTHING_FOUND) {
        const note = await describeUnread(search.folder, search.include);
        if (note) appendNote(result, note);
      }
      const searched = textOf(fieldsOf(given ?? args).path);
      if (isSearch ? holdsPrivateFiles(directory, searched, reader) : leavesOut) tellLeftOut(result);
      if (!given) return;
      for (const name of Object.keys(args)) delete args[name];
      Object.assign(args, given);
    },
  };
};
