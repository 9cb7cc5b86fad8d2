import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { UNSEEN_FILES_VARIABLE } from "../../shared/engine-plugins/index.ts";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { BODY_KEYS, targetPaths } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { isOff } from "../settings.ts";
import { appendNote, hasFailed, resultText } from "../tool-result.ts";
import { WORK_FOLDER } from "../work-folder.ts";
import { ENCODING_NOTE, isUtf8File, whyDestructive } from "./destructive-write.ts";
import { forgetGitPlace, noteGitAfter, noteGitBefore, tellGitPlace } from "./git-place.ts";
import { HistoryMap } from "./history-map.ts";
import {
  COMMAND_TOOL,
  callBegins,
  callEnds,
  callsStop,
  forgetFrom,
  tellChanges,
  unseenWorkbooks,
} from "./known-files.ts";
import { keepLineEnds } from "./line-ends.ts";
import { digestOf, type LiveFile, liveFile } from "./live-file.ts";
import { keepFiles, tellOverwritten } from "./overwritten-files.ts";
import { type SeenTexts, wasSeen } from "./seen-text.ts";

const SWITCH = "TOVIX_LIVE_FILE_GUARD";
const READ_REQUIRED = "TOVIX_LIVE_FILE_READ_REQUIRED";
const READ_TOOLS = ["read", "read_file"];
const MAX_SESSIONS = 128;

interface SessionState {
  /** The content of each file after the session's last read or write of it. */
  readonly freshReads: HistoryMap<string>;
  /** As last sent to the model. */
  seen: SeenTexts;
  /** Files whose write was let through and has not been recorded yet: the calls of one step run side by side. */
  readonly beingWritten: Set<string>;
  /** The next request makes the summary that takes the place of all it holds. What is told there would be lost. */
  isForSummary: boolean;
}

const sessionState = new RecentlyUsed<SessionState>(MAX_SESSIONS, () => ({
  freshReads: new HistoryMap(),
  seen: { printed: [], all: [] },
  beingWritten: new Set(),
  isForSummary: false,
}));

const historicalMarker = (file: string) =>
  `[tovix: historical snapshot omitted because ${file} has a live filesystem version; read the current file before editing]`;

/** Names all files at once: a model that is told of one sends the whole patch again for each. */
function refusal([file, ...others]: readonly string[]): Error {
  const more = others.length > 0 ? ` The same holds for ${others.join(", ")}.` : "";
  const message = `${READ_REQUIRED}: ${file} exists and may have changed since its historical snapshot. Read the current file in this turn before editing it.${more}`;
  return Object.assign(new Error(message), { code: READ_REQUIRED });
}

/**
 * Keeps the model from overwriting what the user has changed with what it remembers of a file, or going on with what it
 * took from it, and the engine from destroying what it cannot read or has no room to write.
 */
export const LiveFileHistoryGuardPlugin: Plugin = async ({ directory }) => ({
  async "tool.execute.before"({ tool, sessionID, callID }, { args }) {
    if (isOff(SWITCH)) return;
    await failOpen(callBegins)({ tool, sessionID, callID }, directory, args);
    await failOpen(noteGitBefore)(sessionID, callID, directory);
    if (!isFileWritingTool(tool)) return;
    const { freshReads, beingWritten, seen } = sessionState.use(sessionID);
    const files = targetPaths(args, directory);
    const unread: string[] = [];
    for (const file of files.filter((target) => !beingWritten.has(target))) {
      const live = await liveFile(file);
      const isKnown =
        !live ||
        file.split(path.sep).includes(WORK_FOLDER) ||
        freshReads.get(file) === live.content ||
        (await wasSeen(file, live.size, seen, { args, directory }));
      if (!isKnown) unread.push(file);
      const reason = live && (await whyDestructive(tool.toLowerCase(), args, file, live.size));
      if (reason) throw reason;
    }
    if (unread.length > 0) throw refusal(unread);
    for (const file of files) beingWritten.add(file);
    await failOpen(keepLineEnds)(fieldsOf(args), directory);
  },

  "shell.env": failOpen(async ({ sessionID, callID }, { env }) => {
    if (isOff(SWITCH) || !sessionID || !callID) return;
    const call = { tool: COMMAND_TOOL, sessionID, callID };
    await noteGitBefore(sessionID, callID, directory);
    const opened = await callBegins(call, directory);
    await keepFiles(call, opened, directory);
    const unseen = await unseenWorkbooks(sessionID, opened);
    if (Object.keys(unseen).length > 0) env[UNSEEN_FILES_VARIABLE] = JSON.stringify(unseen);
  }),

  "tool.execute.after": failOpen(async ({ tool, sessionID, callID, args }, result) => {
    if (isOff(SWITCH)) return;
    const name = tool.toLowerCase();
    await noteGitAfter(sessionID, callID, directory);
    if (hasFailed(result)) return;
    const call = { tool, sessionID, callID };
    const changed = await callEnds(call, directory, args, resultText(result) ?? "");
    if (name === COMMAND_TOOL) await tellOverwritten(call, changed, result, directory);
    if (!isFileWritingTool(name) && !READ_TOOLS.includes(name)) return;
    const { freshReads, beingWritten } = sessionState.use(sessionID);
    for (const file of targetPaths(args, directory)) {
      const live = await liveFile(file);
      if (live) freshReads.set(file, live.content);
      if (live && resultText(result)?.includes("\ufffd") && !(await isUtf8File(file)))
        appendNote(result, ENCODING_NOTE);
      beingWritten.delete(file);
    }
  }),

  async event({ event }) {
    if (event.type === "session.idle") await failOpen(callsStop)(event.properties.sessionID);
    if (event.type !== "message.removed") return;
    const { sessionID, messageID } = event.properties;
    sessionState.use(sessionID).freshReads.takeBack(messageID);
    forgetFrom(sessionID, messageID);
    forgetGitPlace(sessionID);
  },

  async "experimental.session.compacting"({ sessionID }) {
    sessionState.use(sessionID).isForSummary = true;
  },

  "experimental.chat.messages.transform": failOpen(async (_input, { messages }) => {
    if (isOff(SWITCH)) return;
    const sessionID = messages.at(-1)?.info.sessionID ?? "default";
    const session = sessionState.use(sessionID);
    session.freshReads.newest = messages.at(-1)?.info.id ?? "";
    // The step is over; what is left belongs to calls that failed.
    session.beingWritten.clear();
    const { isForSummary } = session;
    session.isForSummary = false;
    // First: below, calls lose the text that names their files.
    await failOpen(tellChanges)(sessionID, messages, directory, isForSummary);
    await failOpen(tellGitPlace)(sessionID, messages, directory, isForSummary);
    const calls = messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"));
    const looks = new Map<string, Promise<LiveFile | null>>();
    const look = (file: string) => looks.get(file) ?? looks.set(file, liveFile(file)).get(file);
    for (const { tool, state } of calls) {
      // A call that failed has left no state of a file, and the model may want to repeat it with the same text.
      if (!isFileWritingTool(tool) || state.status === "error") continue;
      const written = tool.toLowerCase() === "write" ? fieldsOf(state.input).content : undefined;
      for (const file of targetPaths(state.input, directory)) {
        const live = await look(file);
        if (!live || !historicalMutationIsStale(written, live, session.freshReads.get(file))) continue;
        state.input = sanitizeMutationInput(state.input, file);
        break;
      }
    }
    const done = calls.flatMap(({ tool, state }) => (state.status === "completed" ? { tool, ...state } : []));
    session.seen = {
      printed: done.flatMap(({ tool, output }) => (tool === COMMAND_TOOL ? output : [])),
      all: done.flatMap(({ input, output }) => [...Object.values(input).map(textOf), output]),
    };
  }),
});

/** A whole file that was written can be compared. Any other change holds while the file is as the session last saw it. */
function historicalMutationIsStale(written: unknown, live: LiveFile, lastSeen: string | undefined): boolean {
  return (typeof written === "string" ? digestOf(written) : lastSeen) !== live.content;
}

function sanitizeMutationInput(input: LooseRecord, file: string): LooseRecord {
  const bodies = BODY_KEYS.filter((key) => textOf(input[key]));
  return { ...input, ...Object.fromEntries(bodies.map((key) => [key, historicalMarker(file)])) };
}
