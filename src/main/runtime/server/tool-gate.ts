/*
 * Answers an engine plug-in over a loopback server: whether a call may run, what a picture or
 * document shows, and what a finished command has changed. `take` looks at which field a posted
 * record carries and serves it. A tool call goes through `readCall`, and one that raises a
 * question waits in `waiting` with its response open. The announced request is answered through
 * the client that `join` wraps, and `settle` then sends the verdict, with launch terms for a
 * command. What has to follow a command is kept in `afterwards` until the plug-in tells of its
 * end.
 */
import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import path from "node:path";
import type { PermissionRequest } from "@opencode-ai/sdk/v2/client";
import {
  type GatedCall,
  type GateVerdict,
  isPathIn,
  SCOPE_ARGUMENT,
  type ShownPicture,
  TOOL_GATE_VARIABLE,
  type ToolGateAddress,
  withoutTokens,
} from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { wantsPrivateWords } from "../../../shared/turn/index.ts";
import { distinct, firstFiles, listOf, textOf } from "../../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isPlainRecord,
  type LoopbackRequest,
  realPathOf,
  sendJson,
  startLoopbackServer,
  statOrNull,
} from "../../base/index.ts";
import { documentFormatOf, extractFileText, readEveryPart } from "../../documents/index.ts";
import {
  beforeMove,
  copyForConversation,
  copyIfKnown,
  findPrivatePlaces,
  findToldOfListed,
  followCommand,
  followPrivatePlaces,
  holdNewWork,
  isWrittenByOthers,
  lookForPrivateCopies,
  type ToldFile,
  untilJudged,
} from "../../files/index.ts";
import { filesOfCommand } from "../../workspace/index.ts";
import { noteMadeInTemp, openLaunches } from "../confinement/index.ts";
import {
  answersByExitCode,
  filesMovedBy,
  filesReadBy,
  keysForCommand,
  LISTS_PRIVATE,
  mayRunOwnProgram,
  onlyAddsLines,
  onlyMovesWithin,
  onlyReads,
  printsOnlyWeb,
  READS_PRIVATE,
  readsGitServers,
  SHELL_TOOLS,
  TELLS_MAIL,
  TELLS_TASKS,
} from "../policy/index.ts";
import type { EngineClient, LaunchTerms } from "./client-types.ts";
import {
  addressQuestion,
  fileAccessQuestion,
  type GateQuestion,
  privateFilesQuestion,
  scriptAddressQuestion,
  secretsQuestion,
} from "./file-access.ts";
import { showPicture } from "./shown-picture.ts";
import type { EngineEvent, ServeProfile } from "./types.ts";

/**
 * Tells the gate's own requests from the engine's when `join` is given an answer.
 */
const ID_PREFIX = "per_gate_";
/** A command may carry whole documents, and a scan comes as it was stored. */
const MAX_CALL_BYTES = 64 * 1024 * 1024;
const MOST_AFTERWARDS = 100;
/** What the model is told of a job waits so long for what the job has cost. */
const LOOK_WAIT_MS = 10_000;

interface WaitingCall {
  readonly directory: string;
  /** In the form of the engine's own permission requests. */
  readonly request: PermissionRequest;
  /**
   * Stays open until `settle` answers it, so the plug-in's call waits as long.
   */
  readonly response: ServerResponse;
}

export interface ToolGate {
  /** Leads the engine's plug-in here. */
  readonly env: Readonly<Record<string, string>>;
  /** The client, with the gate's requests among those that it lists and answers. */
  join(client: EngineClient, directory: string): EngineClient;
  /** Calls that still wait are not run. */
  close(): Promise<void>;
}

/**
 * The host's end of the engine plug-in `tool-gate`. A call that waits there becomes a permission request like the
 * engine's own: announced by the same events and answered through the same client. So conversations, sub-agents
 * and cards know one kind of request only.
 */
export async function openToolGate(
  announce: (frame: { readonly directory: string; readonly payload: EngineEvent }) => void,
  {
    describeLossSince = async () => "",
    copyEarlier = async () => ({ allow: true }),
    findSecrets = async () => null,
    openedFolders = () => [],
    userTextsOf = () => [],
  }: Pick<
    ServeProfile,
    "describeLossSince" | "copyEarlier" | "findSecrets" | "openedFolders" | "userTextsOf"
  > = {},
): Promise<ToolGate> {
  // By request ID. `settle` takes an entry out before it answers, so a call gets one verdict,
  // whoever comes first.
  const waiting = new Map<string, WaitingCall>();
  /** By the calls of commands that may run. The engine tells of no end where a command was stopped. */
  const afterwards = new Map<string, () => Promise<string>>();
  const launches = await openLaunches();

  // Always allows, since these records ask for no decision. A description that fails or is empty
  // leaves the message out.
  async function answerWith(describe: Promise<string> | undefined, response: ServerResponse): Promise<void> {
    const message = await describe?.catch((error) => {
      getLogger("tool-gate").warn("what a command has changed is not told: %s", errorMessage(error));
      return "";
    });
    sendJson(response, { allow: true, ...(message && { message }) } satisfies GateVerdict);
  }

  // Most kinds of record are told apart by one field each, and the first that fits is served. A
  // tool call has no such mark and so comes last: a new kind has to be tried before `readCall`.
  function take({ body, signal }: LoopbackRequest, response: ServerResponse): void {
    if (isPlainRecord(body) && typeof body.ended === "string") {
      // Taken out right after it is called, so what follows a command runs one time. For an
      // unknown ID the answer has no message.
      void answerWith(afterwards.get(body.ended)?.(), response);
      afterwards.delete(body.ended);
      return;
    }
    if (isPlainRecord(body) && typeof body.jobStartedAt === "number") {
      const look = describeLossSince(textOf(body.directory), body.jobStartedAt);
      void answerWith(
        withinTime(look, LOOK_WAIT_MS, () => ""),
        response,
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.leftIn === "string") {
      void answerWith(
        followPrivatePlaces(body.leftIn).then(() => ""),
        response,
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.broughtTo === "string") {
      void answerWith(
        lookForPrivateCopies(body.broughtTo).then(() => ""),
        response,
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.writtenIn === "string") {
      const files = listOf(body.files).map(textOf);
      void answerWith(
        holdNewWork(body.writtenIn, textOf(body.sessionId), files).then(() => ""),
        response,
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.listedIn === "string") {
      void answerWith(findToldOfListed(body.listedIn, textOf(body.sessionId)).then(describeTold), response);
      return;
    }
    if (isPlainRecord(body) && typeof body.earlierOf === "string") {
      // Both outcomes are answers: a failure becomes a refusal with its reason.
      void copyEarlier(textOf(body.directory), body.earlierOf).then(
        (verdict) => sendJson(response, verdict),
        (error) => {
          const message = `The saved versions could not be read: ${errorMessage(error)}`;
          sendJson(response, { allow: false, message } satisfies GateVerdict);
        },
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.openedAround === "string") {
      const { directory, openedAround, sessionId } = body;
      // Links are resolved first, so a path is judged by where it really leads.
      const place = realPathOf(openedAround);
      const folder = openedFolders(textOf(sessionId)).find((one) => isPathIn(one, place));
      // Names are looked up just for a directory inside an open folder. For a file, or a place in
      // no open folder, there are none, and the answer still allows.
      const naming =
        folder && statOrNull(place)?.isDirectory()
          ? namesOfPrivate(textOf(directory), place, textOf(sessionId))
          : Promise.resolve(undefined);
      void naming.then(
        (names) =>
          sendJson(response, {
            allow: true,
            ...(folder && { folder }),
            ...(names && { names }),
          } satisfies GateVerdict),
        () => sendJson(response, { allow: false } satisfies GateVerdict),
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.wantedFile === "string") {
      const { directory, wantedFile, sessionId, isAllowed, wasAllowedBefore } = body;
      const [folder, reader] = [textOf(directory), textOf(sessionId)];
      // Of what others have put there since, the user knew nothing then.
      const isNew = () => wasAllowedBefore === true && isWrittenByOthers(wantedFile, reader);
      // Which copy is made is decided after `untilJudged`, so `isNew` looks at the file as it is
      // after that wait. A consent from before counts only while `isWrittenByOthers` says no;
      // otherwise `copyIfKnown` decides, and null becomes a refusal.
      const copying = untilJudged(folder, [wantedFile], reader).then(() =>
        (isAllowed === true && !isNew() ? copyForConversation : copyIfKnown)(
          folder,
          wantedFile,
          reader,
          textOfDocument,
        ),
      );
      void copying.then(
        (copy) => sendJson(response, { allow: copy !== null, ...copy } satisfies GateVerdict),
        () => sendJson(response, { allow: false } satisfies GateVerdict),
      );
      return;
    }
    // Without an answer, the model's step would wait for ever.
    const refuse = (error: unknown) => sendJson(response, { message: errorMessage(error) }, 500);
    if (isPlainRecord(body) && typeof body.picture === "string") {
      // Only the plug-in knows the gate's secret, so the record has the form that it sends.
      void showPicture(body as unknown as ShownPicture).then((shown) => sendJson(response, shown), refuse);
      return;
    }
    if (isPlainRecord(body) && typeof body.shownDocument === "string") {
      void readEveryPart(body.shownDocument, MAX_CALL_BYTES).then(
        ({ text }) => sendJson(response, { allow: true, text } satisfies GateVerdict),
        refuse,
      );
      return;
    }
    if (isPlainRecord(body) && typeof body.excerpt === "string") {
      const input = inputOf(body.args);
      // Built for its metadata alone: no request is announced on this path.
      const question = secretsQuestion(input, []).metadata;
      const source = JSON.stringify(input);
      const [requests, values] = [textsOf(body.requests), textsOf(body.values)];
      const read = { question, source, excerpt: body.excerpt, requests, values };
      // A search that fails ends in null, and the answer then carries no marks.
      const answer = findSecrets(textOf(body.sessionID), read, signal).catch(() => null);
      void answer.then((secretMarks) =>
        sendJson(response, { allow: true, ...(secretMarks && { secretMarks }) } satisfies GateVerdict),
      );
      return;
    }
    const call = readCall(body);
    if (!call) {
      sendJson(response, {}, 400);
      return;
    }
    // The sender has given the call up already, and an `abort` listener added now would not fire
    // any more.
    if (signal.aborted) return;
    const { request } = call;
    if (!request) {
      sendJson(response, { allow: true } satisfies GateVerdict);
      return;
    }
    // Entered before it is announced: a listener may answer at once, and `settle` ignores an ID
    // that is not here.
    waiting.set(request.id, { ...call, request, response });
    // A call given up while it waits is refused and told as cancelled, so those who heard of it
    // learn that it is over.
    signal.addEventListener("abort", () => settle(request.id, { allow: false }, { cancelled: true }));
    announce({ directory: call.directory, payload: { type: "permission.asked", properties: request } });
  }

  /** Without a reach the user has allowed the call, as it is. */
  function launchOf(
    { directory, request }: WaitingCall,
    movesPrivate: boolean,
    { reach = "free", openFolders = [], isWorkspaceClosed, largeFiles, sessionId }: LaunchTerms,
  ): Partial<GateVerdict> {
    // `reply` lays the result over the verdict, so the `allow: false` of a failed confinement
    // outweighs the user's yes.
    try {
      const keys = keysForCommand(request.metadata, directory);
      const places = {
        workspace: directory,
        isWorkspaceClosed,
        largeFiles,
        openFolders,
        sessionId,
        readsNothing: movesPrivate || onlyAddsLines(request.metadata),
        readsServers: readsGitServers(request.metadata, directory),
      };
      const runsOwnProgram = mayRunOwnProgram(request.metadata, directory);
      // The user's own texts go along only with a command that may run a program of its own.
      return {
        ...(runsOwnProgram && sessionId && { userTexts: userTextsOf(sessionId) }),
        launch: {
          ...launches.launchFor({ reach, keys, ...places }),
          runsOwnProgram,
          printsOnlyWeb: printsOnlyWeb(request.metadata, directory),
          onlyReads: onlyReads(request.metadata, directory),
          answersByExitCode: answersByExitCode(request.metadata),
        },
      };
    } catch (error) {
      const message = `The command was not run, because it could not be confined: ${errorMessage(error)}`;
      return { allow: false, message };
    }
  }

  // Sends the verdict of a waiting call and then announces it. Listing or reading private files
  // needs names or a copy first, and a command needs its launch terms, so these are answered
  // later; the entry is gone from `waiting` by then.
  function settle(
    requestID: string,
    verdict: GateVerdict,
    { cancelled = false, ...terms }: { readonly cancelled?: boolean } & LaunchTerms = {},
  ): void {
    const call = waiting.get(requestID);
    if (!call) return;
    waiting.delete(requestID);
    const isCommand = verdict.allow && SHELL_TOOLS.includes(call.request.permission);
    const reply = (start: Partial<GateVerdict>) => {
      sendJson(call.response, { ...verdict, ...start });
      const { sessionID, tool } = call.request;
      // Set just for a command that is launched offline and whose call has an ID.
      const offlineCall = start.launch?.isOffline && tool?.callID;
      const properties = {
        ...{ sessionID, requestID, reply: verdict.allow ? "once" : "reject" },
        ...(cancelled && { cancelled }),
        ...(offlineCall && { offlineCall }),
      };
      announce({ directory: call.directory, payload: { type: "permission.replied", properties } });
    };
    const { filePath, paths } = call.request.metadata;
    if (verdict.allow && call.request.permission === LISTS_PRIVATE) {
      namesOfPrivate(call.directory, textOf(filePath), terms.sessionId).then(
        (names) => reply({ names }),
        (error) => reply({ message: `The folder could not be read: ${errorMessage(error)}` }),
      );
      return;
    }
    if (verdict.allow && call.request.permission === READS_PRIVATE) {
      const copy = (file: string) =>
        copyForConversation(call.directory, file, terms.sessionId, textOfDocument);
      // Of several, each call then gets its own.
      const copying = Promise.all((paths ? textsOf(paths) : [textOf(filePath)]).map(copy));
      // The copy of a single file goes into the verdict; with `paths` the verdict says yes and no
      // more.
      copying.then(
        ([given]) => reply(paths ? {} : (given ?? {})),
        (error) => reply({ message: `The file could not be copied for you: ${errorMessage(error)}` }),
      );
      return;
    }
    if (!isCommand) {
      reply({});
      return;
    }
    const { directory } = call;
    // Both are needed: there are private lists for this folder, and the command does nothing but
    // move things within it.
    const movesPrivate =
      findPrivatePlaces(directory).lists.length > 0 && onlyMovesWithin(call.request.metadata, directory);
    // These two are filled in further down; the function registered next reads them when the
    // command has ended.
    let afterMove: (() => Promise<void>) | undefined;
    let end: (() => void) | undefined;
    // Registered before the verdict goes out, since a command can end soon after it starts. The
    // order inside matters: following the command stops first, then moved files are looked after,
    // and only then is new work held.
    afterwards.set(call.request.tool?.callID ?? "", async () => {
      end?.();
      // Before anything else can read them in their new places.
      if (movesPrivate) await lookForPrivateCopies(directory);
      await afterMove?.();
      const told = await Promise.all([terms.tellAfter?.() ?? "", launches.settleBranches(directory)]);
      // The user may be asked about what it has printed, and the engine tells of its end only after that.
      await holdNewWork(directory, terms.sessionId ?? "");
      return told.filter(Boolean).join("\n");
    });
    // A Map keeps its order of entry, so these are the oldest: with 101 kept, one goes; with 100
    // or fewer, the slice is empty.
    for (const callID of [...afterwards.keys()].slice(0, -MOST_AFTERWARDS)) afterwards.delete(callID);
    // Since the turn began, the user may have renamed or moved what they keep private.
    void followPrivatePlaces(directory).then(async () => {
      // Before the reply, because the command runs on it: later the files would no longer be in
      // their old places.
      if (movesPrivate)
        afterMove = await beforeMove(
          directory,
          distinct([filesReadBy, filesMovedBy].flatMap((find) => find(call.request.metadata, directory))),
          terms.sessionId,
        );
      // Made before `launches.ready()` is awaited, and the reply waits for both.
      const start = launchOf(call, movesPrivate, terms);
      await launches.ready();
      const names = filesOfCommand(call.request.metadata, directory);
      // Starts before the reply, so it is in place when the command begins.
      if (names) end = followCommand({ sessionId: terms.sessionId ?? "", workspace: directory, names });
      reply(start);
    });
  }

  // Only `permission` is replaced: answers to the engine's requests go on to the client
  // underneath, and those to the gate's are settled here.
  function join(client: EngineClient, directory: string): EngineClient {
    const permission: EngineClient["permission"] = {
      async reply(parameters) {
        // The launch terms are the host's own and stay here; the engine's client is given the
        // rest.
        const { reach, openFolders, isWorkspaceClosed, largeFiles, sessionId, tellAfter, ...answer } =
          parameters;
        const { requestID, reply, message } = answer;
        if (!requestID.startsWith(ID_PREFIX)) return client.permission?.reply?.(answer) ?? {};
        // `always` counts for this call alone: the gate keeps no rule from it, and the
        // announcement says `once`.
        const allow = reply === "once" || reply === "always";
        // Terms without a value are left out, so the defaults in `launchOf` apply: no reach
        // becomes `free`.
        const terms = {
          ...(reach && { reach }),
          ...(openFolders && { openFolders }),
          ...(isWorkspaceClosed && { isWorkspaceClosed }),
          ...(largeFiles && { largeFiles }),
          ...(sessionId && { sessionId }),
          ...(tellAfter && { tellAfter }),
        };
        settle(requestID, { allow, ...(typeof message === "string" && { message }) }, terms);
        return { data: true };
      },
      async list(parameters) {
        const answer = await client.permission?.list?.(parameters);
        // An engine answer without data is passed on as it is. The gate's calls are not added, as
        // they would hide a failure.
        if (!answer?.data) return answer ?? {};
        // Compared by real paths, so a folder reached through a link still finds its calls.
        const folder = realPathOf(directory);
        const calls = [...waiting.values()].filter((call) => realPathOf(call.directory) === folder);
        return { ...answer, data: [...answer.data, ...calls.map((call) => call.request)] };
      },
    };
    // The client stands behind as the prototype: all else is inherited from it, and it is not
    // changed itself.
    return Object.create(client, { permission: { value: permission } });
  }

  const { url, secret, close } = await startLoopbackServer({
    name: "tool gate",
    maxBodyBytes: MAX_CALL_BYTES,
    answer: take,
  });
  const address: ToolGateAddress = { url, secret, processId: process.pid };
  return {
    env: { [TOOL_GATE_VARIABLE]: JSON.stringify(address) },
    join,
    async close() {
      launches.close();
      await close();
    },
  };
}

const MOST_TOLD = 50;
/** Nobody has let the model read the private text, so it isn't shown which. */
const SOME_WORDS = "some of the same words";

/** For the model, which knows what the user has said. Of tables with the same columns, such as one for each shop, a few names will do. */
function describeTold(files: readonly ToldFile[]): string {
  // Nothing to tell gives no text, and `answerWith` then leaves the message out.
  if (files.length === 0) return "";
  const kindOf = ({ headings = [] }: ToldFile) => headings.join(", ");
  // Files with the same headings become one entry: four lists of shops read as `Shops/ (4)
  // (Receipt, Shop, Sum)`.
  const tables = distinct(files.map(kindOf))
    .filter(Boolean)
    .map(
      (kind) => `${firstFiles(files.flatMap((file) => (kindOf(file) === kind ? file.name : [])))} (${kind})`,
    );
  // Files without headings are named one by one, with the columns they hold and a hint where they
  // repeat private words.
  const others = files
    .filter((file) => !kindOf(file))
    .map(({ name, columns, said }) => {
      const held = [...columns, ...(said ? [SOME_WORDS] : [])];
      return JSON.stringify(name) + (held.length > 0 ? ` (${held.join(", ")})` : "");
    });
  const unread = files.some(({ said }) => said)
    ? ` Read first what says \`${SOME_WORDS}\`: that may be harmless, as an address.`
    : "";
  // With 53 such files the text names 50 and adds `, and 3 more`; the tables are not counted in.
  const more = others.length > MOST_TOLD ? `, and ${others.length - MOST_TOLD} more` : "";
  return (
    `[Tovix: other files say some of what is now private, and any conversation can still read them: ${[...others.slice(0, MOST_TOLD), ...tables].join("; ")}${more}. ` +
    `In brackets stands what they hold.${unread} Those that tell just what the user wants to keep private you add to the list now. A copy made without that ` +
    "stays open, as does a list with nothing but a name and a department, or the like. Ask nothing about these: below your answer the user reads " +
    "what can still be read, and can have you close it.]"
  );
}

/** Empty for what the engine's `read` shows itself: texts, pictures and the pages of a PDF. */
async function textOfDocument(file: string): Promise<string> {
  const format = documentFormatOf(file);
  if (format === null || format === "picture" || format === "pdf") return "";
  // A document that cannot be read counts as one without text.
  const read = await extractFileText(file);
  return read.ok ? read.text : "";
}

/** Of an open folder only the private ones in it, whose names are hidden. */
async function namesOfPrivate(directory: string, folder: string, sessionId?: string): Promise<string[]> {
  const { places } = findPrivatePlaces(directory, sessionId);
  // By real path, so a link to a private place is private too.
  const isPrivate = (file: string) => places.some((place) => isPathIn(place, realPathOf(file)));
  // A folder that is private itself gives all names below it, at every depth. Any other gives just
  // those of its direct entries that are private.
  if (isPrivate(folder)) return readdir(folder, { recursive: true });
  return (await readdir(folder)).filter((name) => isPrivate(path.join(folder, name)));
}

/** Null for a body that is no call. A call that needs nobody's consent has no request. */
function readCall(
  body: unknown,
): (Omit<WaitingCall, "request" | "response"> & { request?: PermissionRequest }) | null {
  if (!isPlainRecord(body)) return null;
  const { directory, sessionID, callID, tool, args } = body;
  if (typeof directory !== "string" || typeof sessionID !== "string" || typeof tool !== "string") return null;
  const input = inputOf(args);
  const call = { directory };
  // Noted whether or not a question follows, so reading a call has an effect beyond its result.
  noteMadeInTemp(directory, textsOf(body.madeTempFiles));
  const secretLines = textsOf(body.secretLines);
  // Lines with secrets come first, then private files, and only then the tool itself. One call
  // brings one question at most.
  const question =
    secretLines.length > 0
      ? secretsQuestion(input, secretLines, {
          subject: textOf(body.secretMail),
          directory,
          asksNobody: body.asksNobody === true,
        })
      : (privateFilesQuestion(textsOf(body.privateFiles)) ??
        questionAbout(tool, input, directory, {
          unnamedAddresses: textsOf(body.unnamedAddresses),
          isAskedAbout: body.isAskedAbout === true,
          page: textOf(body.page),
        }));
  if (!question) return call;
  const request = {
    ...question,
    id: ID_PREFIX + randomUUID(),
    sessionID,
    patterns: [],
    always: [],
    // A call whose result waits has run. Named here it would be told as one that did not.
    tool: { messageID: "", callID: secretLines.length > 0 ? "" : textOf(callID) },
  };
  return { ...call, request };
}

/**
 * Takes the scope argument and the call tokens out, so that no question carries them. Anything but
 * a record becomes empty input.
 */
function inputOf(args: unknown): Readonly<Record<string, unknown>> {
  const { [SCOPE_ARGUMENT]: _token, ...input } = isPlainRecord(args) ? withoutTokens(args) : {};
  return input;
}

const textsOf = (value: unknown) => listOf(value).filter((item) => typeof item === "string");

/**
 * The first kind that fits decides. A shell command always becomes a question, with its unnamed
 * addresses in the metadata. For other tools the order runs from mail and tasks over addresses in
 * a script to file access, and null lets the call run unasked.
 */
function questionAbout(
  tool: string,
  input: Readonly<Record<string, unknown>>,
  directory: string,
  { unnamedAddresses, isAskedAbout, page }: Pick<GatedCall, "unnamedAddresses" | "isAskedAbout" | "page">,
): GateQuestion | null {
  if (SHELL_TOOLS.includes(tool))
    return { permission: tool, metadata: { ...input, ...(unnamedAddresses.length && { unnamedAddresses }) } };
  const words = wantsPrivateWords(tool, input);
  if (words === "mail") return { permission: TELLS_MAIL, metadata: input };
  if (words) return { permission: TELLS_TASKS, metadata: {} };
  const script = scriptAddressQuestion(input);
  if (script) return script;
  if (isAskedAbout)
    return { permission: tool, metadata: { ...input, ...(tool.startsWith("playwright_") && { page }) } };
  return addressQuestion(tool, unnamedAddresses) ?? fileAccessQuestion(tool, input, directory);
}
