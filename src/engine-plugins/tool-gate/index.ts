import { existsSync, statSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { isFileUrl } from "../../shared/addresses/index.ts";
import {
  BROWSER_ARGUMENT,
  type BroughtFiles,
  CALL_TIME_VARIABLE,
  type CommandLaunch,
  EARLIER_FOLDER,
  type EarlierFile,
  type EndedCall,
  FAILED_STEP,
  type GatedCall,
  type GateVerdict,
  isPathIn,
  jobToolOf,
  KEPT_PRIVATE_NAME,
  LAUNCH_ARGUMENT,
  LAUNCH_VARIABLE,
  type LeftPlaces,
  launchScript,
  MORE_REACH,
  OFFLINE_BROWSER,
  type OpenedPlace,
  PASSED_OVER_LIST,
  RAN_OFFLINE,
  type ReadExcerpt,
  refusalText,
  type ShownDocument,
  type ShownJob,
  type ShownPicture,
  STAYED_IN_WORKSPACE,
  TOOL_GATE_VARIABLE,
  type ToolGateAddress,
  type WantedFile,
  type WrittenFiles,
  type WrittenList,
  withoutTokens,
} from "../../shared/engine-plugins/index.ts";
import { PASSWORD_TEXT_VARIABLE, passwordTextOf } from "../../shared/locked-files/index.ts";
import {
  isFileWritingTool,
  isOwnReadingTool,
  readToolInput,
  wantsPrivateWords,
  withoutWrittenTexts,
  writtenPaths,
} from "../../shared/turn/index.ts";
import {
  errorMessage,
  escapeRegExp,
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  parseJson,
  textOf,
} from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { liveConversation } from "../live-identity.ts";
import {
  closedToFailedJob,
  describePrivateFolder,
  findPrivatePlace,
  isUsers,
  listedPrivate,
  listsFolder,
  missingPrivateFiles,
  noteOnPassed,
  notesOnList,
  PROGRAM_CANNOT_READ,
  privateFilesIn,
  refusalOfPrivate,
  refusalWithCopy,
  STANDS_FOR_PRIVATE,
  speaksOfPrivate,
} from "../private-files.ts";
import { hidePrivateNames } from "../private-names.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { addMember, addRemark, appendNote, resultText } from "../tool-result.ts";
import { addressesIn, markWebResult, shownPage, unnamedAddresses } from "./named-addresses.ts";
import { withReason } from "./reason-parameter.ts";
import { type Deciders, requestIn, requestsIn, SecretQuestions } from "./secret-questions.ts";
import { showPictures } from "./shown-pictures.ts";
import { filesHold, writtenTexts } from "./spared-values.ts";
import { StepCalls } from "./step-calls.ts";
import { TempFiles } from "./temp-files.ts";
import { commandShells, notePiece } from "./whole-output.ts";

// Read once for all folders, and then removed: commands and tool servers inherit this environment.
const host = JSON.parse(process.env[TOOL_GATE_VARIABLE] ?? "null") as ToolGateAddress | null;
delete process.env[TOOL_GATE_VARIABLE];

const HOST_CHECK_MS = 1000;
if (host) setInterval(endWithoutHost, HOST_CHECK_MS, host.processId).unref();

/** After a crash of the application its engine would go on with the turn, one paid model request after the other. */
function endWithoutHost(processId: number): void {
  try {
    process.kill(processId, 0);
  } catch {
    // The tool servers are in the engine's process group.
    process.kill(process.platform === "win32" ? process.pid : -process.pid, "SIGKILL");
  }
}

const ENGINE_READERS = ["read", "grep"];

const namesIn = (option: unknown) => (Array.isArray(option) ? option.map(String) : []);

/** Says in any language that the network or a place to write was missing, where a pipe has swallowed the exit code. */
const CONFINEMENT_SHOWS =
  /ENETUNREACH|EAI_AGAIN|ENOTFOUND|EROFS|EBUSY|resolve host|name resolution|Name or service not known|network is unreachable|Read-only file system|resource busy|readonly database/i;

/** One of our programs has refused something, and says why itself. */
const IS_REFUSAL = /"ok": false,\s*"error": "(?!\w*FAILED")[A-Z_]+"/;

const tempFiles = new TempFiles();
const { TOVIX_USER_DATA_DIR: userData } = process.env;
const pagesFolder = userData ? path.join(userData, "browser-output") : "";

/**
 * Asks the host about every call that the engine's rules ask about, and allows them in those rules: when the user
 * refuses one request, the engine would drop all others of the conversation.
 *
 * Lets no call of the tools in `options.tools` run without the host's consent. The engine's own permission rules
 * are not enough for that: it asks nothing for a shell line that holds only redirections, `cd` or `export`.
 * The engine's settings deny these tools and this plug-in allows them, so an engine that failed to load it has no
 * shell at all.
 *
 * Calls of tools whose names begin with one of `options.filePrefixes` are put to the host too: the engine does not
 * know that they open files. The same holds for every call that names a web address.
 *
 * The host also says how a command is started. The engine's shell is a launcher that runs nothing without that word,
 * and the word travels in its environment, which no argument of a call can reach.
 */
export const ToolGatePlugin: Plugin = async ({ client, directory }, options) => {
  const tools = namesIn(options?.tools);
  const filePrefixes = namesIn(options?.filePrefixes);
  /** By engine session: ends what its run has left waiting. A stopped run leaves its hooks so. */
  const runs = new Map<string, AbortController>();
  /** Of the commands that run, by their calls. */
  const launches = new Map<
    string,
    CommandLaunch & { readonly sessionID: string; readonly startedAt: number }
  >();
  /** By engine session, as last sent to the model. */
  const conversations = new RecentlyUsed<{ messages: Parameters<typeof unnamedAddresses>[1] }>(50, () => ({
    messages: [],
  }));
  /** The session that started each sub-agent's. */
  const parents = new Map<string, string>();
  /** By conversation, the private places that were refused to it. */
  const refused = new RecentlyUsed(50, () => new Set<string>());
  /** By conversation, the private places that the user was asked about. */
  const putToUser = new RecentlyUsed(50, () => new Set<string>());
  /** By conversation, what a placeholder has stood for in the latest result that had one. */
  const hidden = new RecentlyUsed<{ names: readonly string[] }>(50, () => ({ names: [] }));
  const steps = new StepCalls();
  /** By engine session, the private files of its step that the user is about to be asked for. */
  const wanted = new Map<string, { readonly files: string[]; readonly verdict: Promise<GateVerdict> }>();
  /** By engine session, the private folders of which the user lets it open the files that they mean, in this turn. */
  const foldersToOpen = new Map<string, readonly FolderToOpen[]>();
  /** By the calls for private files, the copies that the user has allowed. */
  const copies = new RecentlyUsed(50, () => ({ place: "", original: "", sessionId: "" }));
  /** By the calls for a private folder, what the model gets in place of what the engine finds there. */
  const folders = new RecentlyUsed(50, () => ({ names: "" }));
  /** By the calls for what a file held before, what is missing there. */
  const earlier = new RecentlyUsed(50, () => ({ note: "" }));
  /** By the calls that run, what was on the workspace's list of private places as they began. */
  const lists = new RecentlyUsed(50, () => ({ before: listedPrivate(directory) }));
  /** Whether private places are closed to what is started here, as soon as that has shown. */
  let closesPrivate = false;
  const secrets = new SecretQuestions();
  /** By engine session. */
  const pages = new RecentlyUsed(50, () => ({ address: "" }));
  let rules: readonly (readonly [pattern: string, verdict: unknown])[] = [];

  function isAskedAbout(tool: string): boolean {
    // The engine has one rule for all tools that change a file.
    const name = isFileWritingTool(tool) ? "edit" : tool;
    return rules.findLast(([pattern]) => matchesRule(name, pattern))?.[1] === "ask";
  }

  /** What is known to an assistant is known to its helpers. */
  const conversationOf = (sessionID: string): string => {
    const parent = parents.get(sessionID);
    return parent ? conversationOf(parent) : sessionID;
  };

  const readerOf = (conversation: string) => ({
    messages: userTextsIn(conversations.use(conversation).messages),
    sessionId: liveConversation(conversation),
    hidden: hidden.use(conversation).names,
  });

  /** All of it. After a compaction the model is sent less. */
  const readHistory = async (sessionID: string) =>
    (await client.session.messages({ path: { id: sessionID } })).data ?? [];

  async function namedByNobody(sessionID: string, addresses: readonly string[]): Promise<string[]> {
    const places = { pagesFolder, workspace: directory };
    const { messages } = conversations.use(sessionID);
    const unnamed = unnamedAddresses(addresses, messages, { ...places, isChild: parents.has(sessionID) });
    if (unnamed.length === 0) return [];
    const history = await readHistory(conversationOf(sessionID)).catch(() => []);
    return unnamedAddresses(unnamed, history, { ...places, isChild: false });
  }

  let missing = "";
  /** While the assistant works, the user may rename or move what they keep private. */
  async function followPrivateFiles(): Promise<void> {
    const now = missingPrivateFiles(directory);
    if (now !== missing) await askHost({ leftIn: directory });
    missing = now;
  }

  const beginToOpen = (sessionID: string, folder: string, wasOpenedBefore = false): void => {
    const others = (foldersToOpen.get(sessionID) ?? []).filter((one) => one.folder !== folder);
    const toOpen = { folder, places: [folder], chosen: new Set<string>(), wasOpenedBefore };
    foldersToOpen.set(sessionID, [...others, toOpen]);
  };

  /**
   * Throws for a call that names what the user keeps private. The model knows whether they have said that it may read a file of that,
   * so the first call for one is refused with a question to it, and the next one is put to them. Who names a placeholder knows what it
   * stands for, and is not asked itself.
   */
  async function passPrivateFiles(call: Pick<GatedCall, "tool" | "sessionID" | "callID" | "args">) {
    await followPrivateFiles();
    // The name is that of a file in a mail.
    if (BRINGS_FILES.test(call.tool)) return;
    const conversation = conversationOf(call.sessionID);
    const reader = readerOf(conversation);
    const find = () => findPrivatePlace(directory, call.args, reader);
    if (find() === undefined) return;
    // It may have been closed before anybody knew that the conversation itself has written it.
    await askHost({ leftIn: directory });
    const closed = find();
    if (closed === undefined) return;
    const place = path.resolve(directory, closed);
    const isFile = isUsers(place);
    const mayBeGiven = call.tool === "read" && isFile;
    const give = ({ copy, copyText }: GateVerdict) => {
      if (!copy) return false;
      if (isPlainRecord(call.args)) call.args.filePath = copyText ?? copy;
      Object.assign(copies.use(call.callID), {
        ...{ place: copy, original: place, sessionId: reader.sessionId },
      });
      return true;
    };
    const showNames = (names: readonly string[]) => {
      // They are asked about another one as soon as the model calls for it.
      for (const name of names) refused.use(conversation).add(path.join(place, name));
      // The user has agreed, so the call doesn't fail. The model may have had a placeholder for its path.
      if (isPlainRecord(call.args)) call.args.filePath = place;
      folders.use(call.callID).names = describePrivateFolder(
        closed,
        names,
        privateFilesIn(directory, reader)(place),
      );
    };
    const findToOpen = () => foldersToOpen.get(call.sessionID)?.find(({ folder }) => isPathIn(folder, place));
    if (mayBeGiven && !findToOpen()) {
      const opened = { directory, openedAround: place, sessionId: reader.sessionId };
      const { folder, names } = await askHost(opened);
      if (folder) beginToOpen(call.sessionID, folder, true);
      if (folder && names) return showNames(names);
    }
    const toOpen = findToOpen();
    const isAllowed =
      mayBeGiven && toOpen?.places.some((one) => isPathIn(one, place)) === true && statSync(place).isFile();
    if (isAllowed) toOpen?.chosen.add(path.dirname(place) === toOpen.folder ? place : path.dirname(place));
    const wasAllowedBefore = toOpen?.wasOpenedBefore === true;
    const wanted = {
      ...{ directory, wantedFile: place, sessionId: reader.sessionId },
      ...{ isAllowed, wasAllowedBefore },
    };
    const known = isFile ? await askHost(wanted) : null;
    // What another conversation has written may have turned out to be nothing private.
    if (find() !== closed) return passPrivateFiles(call);
    if (known?.copy) {
      if (mayBeGiven && give(known)) return;
      throw new Error(refusalWithCopy(known.copy));
    }
    const wasRefused = refused.use(conversation).delete(place);
    const isKnown =
      path.basename(readToolInput(call.args, "filePath")) === KEPT_PRIVATE_NAME &&
      !putToUser.use(conversation).has(place);
    if (!(wasRefused || isKnown) || !mayBeGiven) {
      refused.use(conversation).add(place);
      const refusal = refusalOfPrivate(directory, closed, reader);
      throw new Error(call.tool === "write" ? `${refusal} ${PUTS_NEW_FILE}` : refusal);
    }
    putToUser.use(conversation).add(place);
    const verdict = await askForFile(call, place);
    const { allow, message, names } = verdict;
    // Who has answered in words hasn't been asked about the call that the model makes then.
    if (!allow && message) refused.use(conversation).add(place);
    if (names) {
      beginToOpen(call.sessionID, place);
      return showNames(names);
    }
    if (!give(verdict)) throw new Error(allow ? message : refusalText(message));
  }

  /** One question for all private files that a step of the model is to read, such as those for a letter to each of several people. */
  async function askForFile(
    call: Pick<GatedCall, "tool" | "sessionID" | "callID" | "args">,
    place: string,
  ): Promise<GateVerdict> {
    const { sessionID } = call;
    const asked = { ...call, isAskedAbout: false, unnamedAddresses: [] };
    // This opens nothing, and its answer says which files there are.
    if (statSync(place).isDirectory()) return putToHost({ ...asked, privateFiles: [place] });
    const files = wanted.get(sessionID)?.files ?? [];
    files.push(place);
    const end = endOfRun(sessionID);
    const ask = async () => {
      await steps.untilWritten(sessionID, () => files.length);
      wanted.delete(sessionID);
      // In the same order where the model makes the calls again.
      return putToHost({ ...asked, privateFiles: files.toSorted() }, end);
    };
    const question = wanted.get(sessionID) ?? { files, verdict: ask() };
    wanted.set(sessionID, question);
    const verdict = await question.verdict;
    if (!verdict.allow || verdict.message || files.length === 1) return verdict;
    return askHost({ directory, wantedFile: place, sessionId: liveConversation(conversationOf(sessionID)) });
  }

  /** For the model, of a file that it has saved and that is private. Its next call for that is put to the user. */
  function describeClosed(sessionID: string, result: LooseRecord): string {
    const saved = textOf(fieldsOf(parseJson(resultText(result) ?? "")).path);
    const conversation = conversationOf(sessionID);
    const reader = readerOf(conversation);
    if (!saved || !findPrivatePlace(directory, { path: saved }, reader)) return "";
    for (const place of [saved, path.dirname(saved)]) refused.use(conversation).add(place);
    return refusalOfPrivate(directory, saved, reader);
  }

  async function bringEarlier(callID: string, filePath: string): Promise<void> {
    const [folder, place] = [path.join(directory, EARLIER_FOLDER), path.resolve(directory, filePath)];
    if (!isPathIn(folder, place) || place === folder) return;
    // One of the copies.
    if (statSync(place, { throwIfNoEntry: false })?.isFile()) return;
    const earlierOf = path.relative(folder, place).split(path.sep).join("/");
    const { allow, message = "" } = await askHost({ directory, earlierOf });
    if (!allow) throw new Error(message);
    earlier.use(callID).note = message;
  }

  function endOfRun(sessionID: string): AbortSignal {
    const run = runs.get(sessionID) ?? new AbortController();
    runs.set(sessionID, run);
    return run.signal;
  }

  async function putToHost(
    call: Omit<GatedCall, "directory" | "page" | "madeTempFiles">,
    end = endOfRun(call.sessionID),
  ): Promise<GateVerdict> {
    const { address } = pages.use(call.sessionID);
    return askHost({ ...call, directory, page: address, madeTempFiles: tempFiles.made }, end);
  }

  function endCommand(callID: string): void {
    launches.delete(callID);
    tempFiles.commandEnds(callID);
  }

  return {
    async config(config) {
      if ("shell" in config) commandShells.add(textOf(config.shell));
      rules = Object.entries(config.permission ?? {});
      const allowed = rules.map(([pattern, verdict]) => [pattern, verdict === "ask" ? "allow" : verdict]);
      config.permission = Object.fromEntries([...allowed, ...tools.map((tool) => [tool, "allow"])]);
    },

    async "tool.definition"({ toolID }, output) {
      if (toolID === "bash") output.parameters = withReason(output.parameters);
      if (toolID === "question")
        output.description = output.description.replace(
          '"(Recommended)"',
          '"(Recommended)", in the language of the question,',
        );
    },

    async event({ event }) {
      if (event.type === "message.part.updated") {
        notePiece(event.properties.part);
        steps.note(event.properties.part);
      }
      if (event.type === "session.created" && event.properties.info.parentID)
        parents.set(event.properties.info.id, event.properties.info.parentID);
      if (event.type !== "session.idle") return;
      secrets.turnEnds(event.properties.sessionID);
      foldersToOpen.delete(event.properties.sessionID);
      runs.get(event.properties.sessionID)?.abort();
      runs.delete(event.properties.sessionID);
      for (const [callID, { sessionID }] of launches)
        if (sessionID === event.properties.sessionID) endCommand(callID);
    },

    async "experimental.chat.messages.transform"(_input, { messages }) {
      const sessionID = messages[0]?.info.sessionID;
      if (sessionID) conversations.use(sessionID).messages = [...messages];
      for (const toOpen of foldersToOpen.get(sessionID ?? "") ?? [])
        if (toOpen.chosen.size > 0) toOpen.places = [...toOpen.chosen];
      for (const part of messages.flatMap(({ parts }) => parts))
        if (part.type === "tool") {
          if (jobToolOf(part.tool)) delete part.state.input[LAUNCH_ARGUMENT];
          secrets.hideInStopped({ ...part, sessionID: conversationOf(part.sessionID) });
        }
    },

    async "tool.execute.before"({ tool, sessionID, callID }, { args }) {
      lists.use(callID);
      secrets.refuseHiddenValues({ sessionID: conversationOf(sessionID), args });
      const isCommand = tools.includes(tool);
      // For a command the host looks itself, when the user has answered.
      if (!isCommand) await passPrivateFiles({ tool, sessionID, callID, args });
      if (tool === "read") await bringEarlier(callID, readToolInput(args, "filePath"));
      // What the user is asked, or not, is about this page, so the call reaches no other browser than the one that shows it.
      const browserArgs = tool.startsWith("playwright_") && isPlainRecord(args) ? args : null;
      const shown = pages.use(sessionID);
      const showsFile = isFileUrl(browserArgs?.url ?? shown.address);
      const addresses = isCommand || OPENS_PAGES.test(tool) ? addressesIn(JSON.stringify(args ?? {})) : [];
      const unnamed = await namedByNobody(sessionID, addresses);
      const namesFile = filePrefixes.some((prefix) => tool.startsWith(prefix));
      const isAsked = isAskedAbout(tool);
      const wantsPrivate = wantsPrivateWords(tool, fieldsOf(args)) !== null;
      if (!isCommand && !isAsked && !namesFile && !wantsPrivate && unnamed.length === 0) return;
      const asked = putToHost({
        ...{ sessionID, callID, tool, args },
        isAskedAbout: isAsked,
        unnamedAddresses: unnamed,
      });
      const { address } = shown;
      // Calls beside this one are meant for the new page. Where it doesn't open, the browser may still show any other.
      if (browserArgs?.url !== undefined) shown.address = showsFile ? textOf(browserArgs.url) : "";
      const verdict = await asked;
      if (verdict.allow !== true) {
        if (browserArgs?.url !== undefined) shown.address = address;
        throw new Error(refusalText(verdict.message));
      }
      if (browserArgs && showsFile)
        browserArgs[BROWSER_ARGUMENT] = textOf(browserArgs[BROWSER_ARGUMENT]) + OFFLINE_BROWSER;
      closesPrivate ||= Boolean(verdict.launch?.privateNote);
      if (jobToolOf(tool) && isPlainRecord(args))
        args[LAUNCH_ARGUMENT] = JSON.stringify(verdict.launch ?? null);
      else if (verdict.launch) {
        const conversation = conversationOf(sessionID);
        const sent = userTextsIn(conversations.use(conversation).messages).map(requestIn);
        // After a compaction the model is sent less than the user has written.
        const earlier = (verdict.userTexts ?? []).filter((text) => !sent.includes(text));
        const told = verdict.launch.runsOwnProgram && {
          [PASSWORD_TEXT_VARIABLE]: passwordTextOf([
            ...secrets.valuesFound(conversation),
            ...earlier,
            ...sent,
          ]),
          [CALL_TIME_VARIABLE]: String(Number(args.timeout) || USUAL_CALL_TIME_MS),
        };
        const variables = { ...verdict.launch.variables, ...told };
        launches.set(callID, { ...verdict.launch, variables, sessionID, startedAt: Date.now() });
        tempFiles.commandStarts(callID);
      }
    },

    async "shell.env"({ callID = "" }, { env }) {
      const launch = launches.get(callID);
      if (launch) env[LAUNCH_VARIABLE] = launchScript(launch, Object.keys(process.env));
    },

    async "tool.execute.after"({ tool, sessionID, callID, args }, result) {
      const { names } = folders.use(callID);
      if (names) {
        result.output = names;
        return;
      }
      if (isFileWritingTool(tool))
        await failOpen(async () => {
          const files = writtenPaths(args).map((file) => path.resolve(directory, file));
          const sessionId = liveConversation(conversationOf(sessionID));
          await askHost({ writtenIn: directory, files, sessionId });
        })();
      if (BRINGS_FILES.test(tool)) await failOpen(() => askHost({ broughtTo: directory }))();
      // Taken now: a question put after the run's end would wait for ever, and others behind it.
      const end = endOfRun(sessionID);
      const page = shownPage(tool, resultText(result) ?? "");
      const shown = pages.use(sessionID);
      // A late result of the other browser changes nothing.
      if (page && isFileUrl(page) === isFileUrl(shown.address)) shown.address = page;
      const launch = launches.get(callID);
      // Added once the rest is checked: in our own words there is nothing to ask about.
      const isCommand = Boolean(launch || jobToolOf(tool));
      const notes = isCommand && RENAME_FAILED.test(resultText(result) ?? "") ? [COPY_INSTEAD] : [];
      // What holds a job names it too.
      const namesHidden = isCommand && JSON.stringify(withoutTokens(args) ?? {}).includes(KEPT_PRIVATE_NAME);
      const aboutPrivate = BRINGS_FILES.test(tool)
        ? describeClosed(sessionID, result)
        : namesHidden && STANDS_FOR_PRIVATE;
      const copy = copies.use(callID);
      // A model that takes no pages gets nothing else of them.
      if (copy.place) notes.push(noteOnCopy(copy));
      const { note } = earlier.use(callID);
      if (note) notes.push(note);
      const { before } = lists.use(callID);
      if (listedPrivate(directory) !== before) {
        const written = isFileWritingTool(tool) ? writtenPaths(args) : [];
        const isByModel = written.some((file) => path.basename(file) === PASSED_OVER_LIST);
        notes.push(...notesOnList(directory, before, isByModel));
        await failOpen(async () => {
          const sessionId = liveConversation(conversationOf(sessionID));
          const { message } = await askHost({ listedIn: directory, sessionId });
          if (message) notes.push(message);
        })();
      }
      const closed =
        closesPrivate && jobToolOf(tool)
          ? closedToFailedJob(directory, result, readerOf(conversationOf(sessionID)))
          : [];
      // Before the look for names that tell something.
      if (closed.length > 0) addMember(result, "closedToPrograms", closed);
      if (launch) {
        endCommand(callID);
        // Of a silent command it says more than all else, and what it means depends on the command. A record says itself what
        // has failed, and the page could not read it any more.
        const { exit } = fieldsOf(result.metadata);
        if (exit && !isPlainRecord(parseJson(resultText(result) ?? ""))) notes.push(`[exit code ${exit}]`);
        dropAnsweringCode(result, launch);
        if (launch.printsOnlyWeb) markWebResult(result);
        result.metadata = {
          ...fieldsOf(result.metadata),
          ...(launch.isOffline && { [RAN_OFFLINE]: true }),
          ...(launch.staysInWorkspace && { [STAYED_IN_WORKSPACE]: true }),
        };
        const isConflict = hasConflictSince(directory, launch.startedAt);
        const command = readToolInput(args, "command");
        const reader = readerOf(conversationOf(sessionID));
        const speaksOf = (words: string) => speaksOfPrivate(directory, words, reader);
        const passed = (printed: string) => noteOnPassed(directory, command, printed, reader);
        notes.push(...notesOf(result, launch, { command, isConflict, speaksOf, passed }));
        notes.push(...noteOnServers(resultText(result) ?? "", launch, command));
        await failOpen(async () => {
          const { message } = await askHost({ ended: callID });
          if (message) notes.push(message);
        })();
      }
      const shownFile = tool.startsWith("playwright_") && isFileUrl(shown.address) ? shown.address : "";
      const addNotes = async () => {
        if (aboutPrivate) addRemark(result, "keptPrivate", aboutPrivate);
        if (closed.length > 0) addMember(result, "aboutClosed", PROGRAM_CANNOT_READ);
        for (const note of notes) appendNote(result, note);
        if (jobToolOf(tool)) await tellJobLoss(directory, result);
      };
      if ((SHOWS_WEB.test(tool) && !shownFile) || launch?.printsOnlyWeb) return addNotes();
      const conversation = conversationOf(sessionID);
      const call = { sessionID: conversation, args: shownFile ? { url: shownFile } : args };
      const { messages } = conversations.use(conversation);
      // What a helper is asked to do are no words of the user.
      const own = conversations.use(sessionID).messages.filter(({ info }) => info.role === "assistant");
      const told = sessionID === conversation ? messages : [...messages, ...own];
      const showsList =
        tool === "read" && path.basename(textOf(fieldsOf(args).filePath)) === PASSED_OVER_LIST;
      const readsText = tool === "read" && !showsList && !listsFolder(result);
      if (!readsText && !SHOWS_OPEN_WORDS.test(tool))
        await failOpen(async () => {
          const written = () => writtenTexts(JSON.stringify(args ?? {}), told).join("\n");
          const reader = readerOf(conversation);
          const names = await hidePrivateNames(directory, result, written, reader, IS_MAIL.test(tool));
          if (names.length === 0) return;
          hidden.use(conversation).names = names;
          if (showsList) notes.push(NAMES_HIDDEN);
        })();
      const askAbout = (asksNobody: boolean) => (secretLines: readonly string[]) =>
        putToHost(
          {
            ...{ ...call, sessionID, callID, tool, secretLines, secretMail: subjectOf(result) },
            ...{ isAskedAbout: false, unnamedAddresses: [], asksNobody },
          },
          end,
        );
      const onlyReads = launch?.onlyReads || ENGINE_READERS.includes(tool) || isOwnReadingTool(tool);
      const deciders: Deciders = {
        readHistory: () => readHistory(conversation),
        findSecrets: async (excerpt, values) => {
          const requests = userTextsIn(messages).flatMap(requestsIn).slice(-MOST_REQUESTS);
          return (await askHost({ ...call, excerpt, requests, values }, end)).secretMarks ?? null;
        },
        ask: askAbout(false),
        askNobody: askAbout(true),
        canReadAgain: onlyReads
          ? undefined
          : async (values) => values.every(await filesHold(args, directory)),
      };
      await secrets.check({ ...call, directory }, result, told, deciders);
      await failOpen(() =>
        showPictures(result, {
          file: tool === "read" ? path.resolve(directory, readToolInput(args, "filePath")) : "",
          ask: askHost,
          hidden: secrets.valuesHidden(conversation),
          judge: (text) =>
            secrets.judge({ ...call, directory, isPicture: true }, text, told, {
              ...deciders,
              // It can be looked at again.
              canReadAgain: undefined,
            }),
        }),
      )();
      await addNotes();
    },
  };
};

const NAMES_HIDDEN =
  `[Tovix: \`${KEPT_PRIVATE_NAME}\` stands for the names of single files, which may tell something too. Edit the other lines by themselves. ` +
  "To take one of these off without knowing its name, call `read` with its path as it stands here: the user can then let you see the names. " +
  "Edit the line by that, or have the user write the name and read this again.]";

interface FolderToOpen {
  readonly folder: string;
  /**
   * All of it until a step of the model has chosen files there, by their names alone. What it reads in these must not lead it to others, but
   * for those beside them in a folder of their own, such as one patient's.
   */
  places: readonly string[];
  readonly chosen: Set<string>;
  /** The user has allowed that in an earlier turn. */
  readonly wasOpenedBefore: boolean;
}

/** "Yes, go on" says little without those before it. */
const MOST_REQUESTS = 3;

/** Said of any file, since nobody may learn that way which names are taken in a private folder. */
const PUTS_NEW_FILE =
  "To put a new file there, write it elsewhere in the workspace, and move it with a command that runs `mv -n NEW PLACE` and nothing else.";

const noteOnCopy = ({
  place,
  original,
  sessionId,
}: Readonly<Record<"place" | "original" | "sessionId", string>>): string =>
  `[The user lets this conversation read ${JSON.stringify(path.basename(original))}. Its copy is ${JSON.stringify(place)}, and the original stays closed. ` +
  'If the file cannot be shown to you, read the copy with `node "$TOVIX_EXTRACT_SCRIPT" --text COPY` before you say so. ' +
  "To change the original, save the changed file under a new name in the workspace, and put that in its place with a command that runs " +
  "`mv NEW ORIGINAL` and nothing else: it stays closed. In a later turn call `read` for it again first, since the user may have changed it: nobody has to agree again, not even for a task that is scheduled here. " +
  "Of the user's files that you write, new ones that tell something private are closed to other conversations by a line on `.ignore`, and open ones " +
  "in which you put more of it than the user has asked for: take it off when " +
  "the user says that a file isn't private. When another conversation works here, your working files outside your scratch folder move to " +
  `${JSON.stringify(path.join(path.dirname(place), sessionId))}.]`;

/** Of the mail that was read: the number by which the call names it tells the user nothing. */
const subjectOf = (result: LooseRecord): string =>
  textOf(fieldsOf(fieldsOf(parseJson(resultText(result) ?? "")).message).subject);

const userTextsIn = (messages: Parameters<typeof unnamedAddresses>[1]): string[] =>
  messages.flatMap(({ info, parts }) =>
    info.role === "user" ? parts.flatMap((part) => (part.type === "text" ? part.text : [])) : [],
  );

/** A job has no result of its own: what it has cost stands in every answer about it, once. */
const tellJobLoss = failOpen(async (directory: string, result: LooseRecord) => {
  const jobStartedAt = Date.parse(textOf(fieldsOf(parseJson(resultText(result) ?? "")).startedAt));
  if (Number.isNaN(jobStartedAt)) return;
  const { message } = await askHost({ directory, jobStartedAt });
  if (message) addMember(result, "lostFiles", message);
});

/** As the engine reads its rules: "*" stands for any characters. */
const matchesRule = (name: string, pattern: string) =>
  new RegExp(`^${pattern.split("*").map(escapeRegExp).join(".*")}$`).test(name);

/** The engine's own, for a command that asks for no other. */
const USUAL_CALL_TIME_MS = 120_000;

/** They send the address that they are given to whoever it names. */
const OPENS_PAGES = /^(?:webfetch|playwright_)/;
/** The user says in an answer what they want to. */
const SHOWS_OPEN_WORDS = /^(?:question$|skill$)/;
const IS_MAIL = /^mail_/;
/** What comes with a mail may be what the user has sent of their private files, or keeps private here. */
const BRINGS_FILES = /^mail_save_attachment$/;
/** What stands on the web is no secret of the user's files. */
const SHOWS_WEB = /^(?:webfetch|websearch|playwright_)/;

/** The page and the turn's own judgement take any exit code but 0 for a failure. */
function dropAnsweringCode(result: LooseRecord, { answersByExitCode }: CommandLaunch): void {
  const { metadata } = result;
  const isAnswer = answersByExitCode && !/^npm (?:error|ERR!)/m.test(resultText(result) ?? "");
  if (isAnswer && isPlainRecord(metadata) && metadata.exit === 1) delete metadata.exit;
}

/** Whether git has left one in the files since then. It writes down what it could merge. */
function hasConflictSince(directory: string, time: number): boolean {
  const merged = path.join(directory, ".git", "AUTO_MERGE");
  return existsSync(merged) && statSync(merged).mtimeMs > time - CLOCK_STEP_MS;
}
/** The clock for files is so much behind. */
const CLOCK_STEP_MS = 20;

/** For a command, the temp folder and some folders with something private in them are disks of their own. */
const RENAME_FAILED = /cross-device link/i;
const COPY_INSTEAD =
  "[Tovix: the program could not rename a file into another folder, since to a command the two are different disks. Have it copy " +
  "the file and delete the old one, as `mv` does.]";

function notesOf(
  result: LooseRecord,
  { note, privateNote }: CommandLaunch,
  {
    command,
    isConflict,
    speaksOf,
    passed,
  }: {
    readonly command: string;
    readonly isConflict: boolean;
    speaksOf(words: string): boolean;
    passed(printed: string): string;
  },
): string[] {
  const text = resultText(result) ?? "";
  // A command that prints the exit code of its work ends well itself.
  const printsFailure = command.includes("$?") && /\b[1-9]\d{0,2}$/m.test(text);
  const endsFailed = isPlainRecord(result.metadata) && Boolean(result.metadata.exit);
  // Then it has failed for that.
  const hasFailed = !isConflict && (endsFailed || printsFailure || FAILED_STEP.test(text));
  // What becomes of Git's settings the host tells.
  const others = text.replace(/^.*\.git\/config\b.*$/gm, "");
  const isConfined = CONFINEMENT_SHOWS.test(others);
  // Of a file that could not be renamed, another note tells, and there is nothing to ask for.
  if (!isConfined && (!hasFailed || RENAME_FAILED.test(text))) return [];
  const notePassed = privateNote && !isConfined && passed(text);
  if (notePassed) return [notePassed];
  const about = privateNote && speaksOf(`${command}\n${text}`) ? privateNote : "";
  const reach = isConfined || !IS_REFUSAL.test(text) ? note : "";
  return [reach, about].flatMap((one) => one || []);
}

/** The heading under which programs list who listens. An empty list looks like a free port. */
const LISTS_SERVERS = /\bLocal Address\b/;

/** What a command finds out about a port holds for its own network only, and the user's server may run outside it. */
function noteOnServers(text: string, { unseenPorts = [] }: CommandLaunch, command: string): string[] {
  const words = withoutWrittenTexts(command).replace(QUOTED_FILE, "");
  // "2024年" and "2024-05" are dates, and in square brackets stand the places of a list, as in `rows[:2024]`.
  const isNamed = (port: number) =>
    new RegExp(`(?<![\\w.-])${port}(?![\\p{L}\\d_]|[.-]\\w|[^[\\]]*\\])`, "u").test(words) ||
    new RegExp(`(?:[a-z\\]*:]|\\.\\d+):${port}\\b`, "i").test(`${command}\n${text}`);
  const ports = LISTS_SERVERS.test(text) ? unseenPorts : unseenPorts.filter(isNamed);
  if (ports.length === 0) return [];
  return [
    `[Tovix: other programs, perhaps the user's own, listen on port ${ports.slice(0, MOST_PORTS).join(", ")}. This command could neither ` +
      `see nor reach them. If it has to, run it again with ${MORE_REACH} written before it: the user is then asked.]`,
  ];
}
const MOST_PORTS = 20;
/** As in "Bauer 2024 Soils.pdf". */
const QUOTED_FILE = /(["'])(?:(?!\1)[^\n])*\.[a-z]\w{1,4}\1/gi;

async function askHost(
  call:
    | GatedCall
    | EndedCall
    | ShownJob
    | LeftPlaces
    | BroughtFiles
    | EarlierFile
    | WantedFile
    | OpenedPlace
    | WrittenFiles
    | WrittenList
    | ReadExcerpt
    | ShownDocument
    | ShownPicture,
  signal?: AbortSignal,
): Promise<GateVerdict> {
  try {
    if (!host) throw new Error("no address");
    const request = {
      method: "POST",
      headers: { authorization: `Bearer ${host.secret}` },
      body: JSON.stringify(call),
      ...(signal && { signal }),
      // The engine's runtime gives up after five minutes otherwise, and the user may be away for longer.
      timeout: false,
    };
    const response = await fetch(host.url, request);
    if (!response.ok) throw new Error(`status ${response.status}`);
    return (await response.json()) as GateVerdict;
  } catch (cause) {
    const reason = errorMessage(cause);
    throw new Error(`The call was not run, because its permission could not be checked (${reason}).`);
  }
}
