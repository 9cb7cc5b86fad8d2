import { randomUUID } from "node:crypto";
import path from "node:path";
import type { FileChange, MessageMeta, ToolRecord, TurnRecord } from "../../../../shared/records/index.ts";
import { withinTime } from "../../../../shared/time-limit/index.ts";
import { ownToolOf } from "../../../../shared/turn/index.ts";
import { shorten, textOf } from "../../../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf } from "../../../base/index.ts";
import { toolResultText } from "../../../evidence/index.ts";
import {
  type ConversationsWork,
  type EndedWork,
  lookForPrivateCopies,
  lookOnceFound,
  tellsPrivate,
} from "../../../files/index.ts";
import type {
  CommittedMessage,
  TurnArchiving,
  TurnCore,
  TurnKind,
  TurnServices,
  TurnState,
} from "../../model/index.ts";
import { COMPARISON_WAIT_MS, takeFolderChanges } from "./folder-changes.ts";
import { buildTurnRecord } from "./turn-record.ts";
import { workspaceFolderOf } from "./workspace-folder.ts";
import { WorkspaceIndexUpkeep } from "./workspace-index-upkeep.ts";

const log = getLogger("turn-archive");

/** Where the engine keeps the answer itself, the stored message stands beside it. */
const KEPT_BY_ENGINE = { canonicalSource: "opencode", tovixStorageRole: "metadata" } as const;

export function createTurnArchive(services: TurnServices): TurnArchiving {
  const index = new WorkspaceIndexUpkeep(services.workspaceIndex);
  return {
    buildRecord: (state, type, payload) => buildTurnRecord(services, state, type, payload),

    commit(sessionId, record, kind = {}) {
      if (!record) return null;
      const message = answerOf(record);
      services.sessionManager.pushAnswerTo(sessionId, record.assistantText, message);
      followUp(services, index, sessionId, record, kind);
      return message;
    },
  };
}

function answerOf(record: TurnRecord): CommittedMessage {
  const meta: MessageMeta = { ...record.meta, ...(record.engineMessageId && KEPT_BY_ENGINE) };
  return {
    id: `msg_${randomUUID()}`,
    turnId: record.turnId,
    record: record.engineMessageId ? { ...record, meta } : record,
    ...(record.terminal === "turn.failed" && { failed: true }),
    meta,
  };
}

/** What others learn from the turn. The answer is stored, so none of this can fail it. */
function followUp(
  services: TurnServices,
  index: WorkspaceIndexUpkeep,
  sessionId: string,
  record: TurnRecord,
  { isScene = false, isInVain = false }: TurnKind,
): void {
  const { context } = services;
  // A conversation that was deleted during its turn must leave no file behind.
  if (services.sessionManager.findById(sessionId) && !isInVain)
    attempt("[session-memory] update failed:", () =>
      context.updateSessionSummaryFromRecord(sessionId, record),
    );
  proposeMemory(services, sessionId, record, isScene).catch((error) =>
    log.warn("[auto-memory] proposal failed: %s", errorMessage(error)),
  );

  const workspacePath = workspaceFolderOf(services, sessionId);
  if (!workspacePath) return;
  const finding = findChanges(services, sessionId, record);
  // The turn may have begun to keep something private: what it holds now is known then, whatever becomes of it.
  const hasBeenJudged = record.meta.notes?.some(({ code }) => code === NEWLY_PRIVATE) === true;
  if (hasBeenJudged) void lookForPrivateCopies(workspacePath);
  else closePrivateWork(services, sessionId, finding);
  index.afterTurn(workspacePath, record.fileChanges);
  saveVersion(services, sessionId, workspacePath, record, finding).catch((error) =>
    log.warn("[workspace-version] automatic snapshot failed: %s", errorMessage(error)),
  );
}

/** Known already, except after a turn whose end could not wait for it, or only for a part. */
async function findChanges(services: TurnServices, sessionId: string, record: TurnRecord): Promise<DoneWork> {
  const { turnId, tools, meta } = record;
  const baseline = () => meta.workspaceVersionBaseline ?? null;
  await takeFolderChanges(services, { sessionId, turnId, tools, baseline, hasEnded: true });
  return { ...record, fileChanges: [...services.workspace.getDiffsForTurn(sessionId, turnId)] };
}

/** What the turn has written of something private, as soon as all that it has changed is known. */
export function closePrivateWork(
  services: TurnServices,
  sessionId: string,
  finding: Promise<DoneWork>,
): void {
  const folder = workspaceFolderOf(services, sessionId);
  if (!folder) return;
  const ended = finding.then((work) => endedWorkOf(services, sessionId, work));
  void lookOnceFound(folder, sessionId, ended);
}

/** Below the answer of a turn that has put something on the list of private places. What it has written was judged before that was said. */
export const NEWLY_PRIVATE = "NEWLY_PRIVATE";

export interface DoneWork extends Pick<TurnRecord, "turnId" | "tools" | "user"> {
  readonly fileChanges: readonly Pick<FileChange, "filePath" | "status" | "movedFrom" | "movedTo">[];
}

function workOf(
  { workspace, sessionManager }: TurnServices,
  sessionId: string,
  { turnId, fileChanges, tools, user }: DoneWork,
): ConversationsWork {
  const said = [user?.text, ...tools.flatMap(({ input }) => Object.values(input ?? {}))];
  const changed = new Set(fileChanges.map(({ filePath }) => realPathOf(filePath)));
  let earlier: readonly ToolRecord[] | undefined;
  let made: ReadonlySet<string> | undefined;
  return {
    sessionId,
    files: fileChanges
      .filter(({ status }) => status !== "deleted")
      .map(({ filePath, status, movedFrom }) => ({
        place: realPathOf(filePath),
        isNew: status === "added",
        ...(movedFrom && { movedFrom: realPathOf(movedFrom) }),
        readBefore: () => workspace.readBefore(sessionId, turnId, filePath),
      })),
    deleted: fileChanges.flatMap(({ filePath, status, movedTo }) =>
      status === "deleted" && !movedTo ? realPathOf(filePath) : [],
    ),
    // What was closed before its command had ended is on no list of changes.
    hasWritten: (file) => changed.has(file) || workspace.hasCommandWritten(sessionId, file),
    hasMade(file) {
      made ??= new Set(
        [...sessionManager.getConversation(sessionId).map(({ record }) => record?.fileChanges), fileChanges]
          .flatMap((changes) => changes ?? [])
          .flatMap(({ filePath, status, movedFrom }) =>
            status === "added" && !movedFrom ? realPathOf(filePath) : [],
          ),
      );
      return made.has(file);
    },
    words: said.map(textOf),
    answersBefore(time, file) {
      earlier ??= sessionManager.getConversation(sessionId).flatMap((message) => message.record?.tools ?? []);
      return [...earlier, ...tools]
        .filter((tool) => !isOfMail(tool) && (!file || isNamedIn(JSON.stringify(tool.input), file)))
        .flatMap(({ startedAt, result }) => ((startedAt ?? 0) < time ? toolResultText(result) : []));
    },
  };
}

/** A list of people has names and addresses in common with each look into the inbox, which is open to all conversations. */
const isOfMail = ({ name = "" }: ToolRecord): boolean => ownToolOf(name)?.key === "mail";

/** By its own name, since a command may begin in its folder. */
const isNamedIn = (json = "", file: string): boolean =>
  json.includes(JSON.stringify(path.basename(file)).slice(1, -1));

/** The engine tells of a call's start a little late. */
const TOLERANCE_MS = 1000;
/** Nobody waits for it, and without a verdict other conversations have to ask the user about an invoice. */
const JUDGING_MS = 60_000;
const MOST_REQUESTS = 5;
const REQUEST_CHARS = 500;
/** The user waits for the end of the answer. */
const JUDGING_AT_END_MS = 20_000;

function endedWorkOf(
  services: TurnServices,
  sessionId: string,
  record: DoneWork,
  judgingMs = JUDGING_MS,
): EndedWork {
  const { tools } = record;
  const work = workOf(services, sessionId, record);
  let known: readonly ToolRecord[] | undefined;
  const knownCalls = () => {
    known ??= services.sessionManager
      .getConversation(sessionId)
      .flatMap(({ record }) => record?.tools ?? [])
      // Of one that was cut off nobody knows how long it wrote.
      .filter(({ endedAt }) => endedAt)
      .concat(tools);
    return known;
  };
  let words = "";
  const isNamed = (file: string) => {
    words ||= JSON.stringify([work.words, knownCalls().map(({ input }) => input)]);
    return isNamedIn(words, file);
  };
  return {
    ...work,
    // Other conversations may be at work: each names its own.
    hasToldOf(file, writtenAt) {
      const name = path.basename(file);
      return knownCalls().some(
        ({ startedAt, endedAt, result }) =>
          startedAt &&
          writtenAt >= startedAt - TOLERANCE_MS &&
          writtenAt < (endedAt ?? Date.now()) + 1 &&
          (toolResultText(result).includes(name) || isNamed(name)),
      );
    },
    request: textOf(record.user?.text),
    requestsBefore: () =>
      services.sessionManager
        .getConversation(sessionId)
        .filter(({ role, turnId }) => role === "user" && turnId !== record.turnId)
        .slice(-MOST_REQUESTS)
        .map(({ content }) => shorten(textOf(content), REQUEST_CHARS)),
    describeCalls: () => tools.map(({ input }) => JSON.stringify(input)).join("\n"),
    judge: (question) => services.evidence.askYesOrNo(sessionId, question, undefined, judgingMs),
    isAnswering: () => services.evidence.isAnswering(sessionId),
  };
}

/**
 * By the turns that have last changed these files. What no list of changes names counts to the last turn that could write. None for a
 * conversation without such turns.
 */
export function earlierWorkOn(
  services: TurnServices,
  sessionId: string,
  files: readonly string[],
): readonly EndedWork[] {
  const turns = services.sessionManager.getConversation(sessionId).flatMap(({ turnId, record }) => {
    const { tools = [], fileChanges = [], user = null } = record ?? {};
    return turnId && tools.length > 0 ? { turnId, tools, fileChanges, user } : [];
  });
  const lastChanges = new Map(
    turns.flatMap((turn) =>
      turn.fileChanges
        .filter(({ status }) => status !== "deleted")
        .map((change) => [realPathOf(change.filePath), { turn, change }] as const),
    ),
  );
  const changed = files.map(
    (file) =>
      lastChanges.get(file) ?? { turn: turns.at(-1), change: { filePath: file, status: "added" as const } },
  );
  return turns.flatMap((turn) => {
    const fileChanges = changed.flatMap((one) => (one.turn === turn ? one.change : []));
    return fileChanges.length > 0 ? endedWorkOf(services, sessionId, { ...turn, fileChanges }) : [];
  });
}

const doneSoFar = (
  { workspace }: TurnServices,
  sessionId: string,
  { turnId, tools, currentPayload }: TurnState,
): DoneWork => ({
  turnId: turnId ?? "",
  fileChanges: turnId ? [...workspace.getDiffsForTurn(sessionId, turnId)] : [],
  tools: [...tools.values()],
  user: { text: currentPayload?.rawText ?? "", files: [] },
});

/** Of the turns that run, as far as they have come. */
export const workAtHand = ({ services, states }: TurnCore): ConversationsWork[] =>
  [...states].flatMap(([sessionId, state]) =>
    state.turnId ? workOf(services, sessionId, doneSoFar(services, sessionId, state)) : [],
  );

/** Of a turn whose record isn't written yet. */
export const endingWorkOf = ({ services }: TurnCore, sessionId: string, state: TurnState): EndedWork =>
  endedWorkOf(services, sessionId, doneSoFar(services, sessionId, state), JUDGING_AT_END_MS);

/** Asked for at once: a message that waits then finds nothing unsaved. */
async function saveVersion(
  services: TurnServices,
  sessionId: string,
  workspacePath: string,
  { turnId, terminal }: TurnRecord,
  finding: Promise<unknown>,
): Promise<void> {
  const { workspace, eventBus, sessionManager } = services;
  const projectId = sessionManager.findById(sessionId)?.projectId ?? "";
  await withinTime(finding, COMPARISON_WAIT_MS, () => undefined);
  const diffs = workspace.getDiffsForTurn(sessionId, turnId);
  const result = await workspace.versions.autoSaveTurn({
    workspacePath,
    terminal,
    request: requestOf(services, sessionId, turnId),
    changed: diffs.flatMap(({ filePath, movedTo }) => [filePath, movedTo ?? filePath]),
    isLeftByTurn: (file) => workspace.isLeftByTurn(file),
  });
  if (!result.saved) return;
  const payload = { projectId, mode: result.mode, version: result.version };
  eventBus.emit(sessionId, { type: "workspace.version.changed", turnId, source: "turn_archive", payload });
}

/**
 * The message by which a version is named, as its conversation and its own id: the user may delete it. For a turn that repeats
 * or checks another, or that the end of a background job has begun, it is what they had asked for first.
 */
function requestOf({ sessionManager }: TurnServices, sessionId: string, turnId: string): string {
  const asked = sessionManager.turns.requestBehind(sessionId, turnId);
  const message = sessionManager.getTurnMessages(sessionId, asked).find(({ role }) => role === "user");
  return message?.id ? `${sessionId}/${message.id}` : "";
}

async function proposeMemory(
  services: TurnServices,
  sessionId: string,
  record: TurnRecord,
  isScene: boolean,
): Promise<void> {
  const { sessionManager, context, eventBus } = services;
  const projectId = sessionManager.findById(sessionId)?.projectId;
  const wordRules = async (known: string) => {
    const { conversation } = sessionManager.getConversationPage(sessionId, { limit: 8 });
    const before = conversation.findLast(
      ({ role, turnId }) => role === "assistant" && turnId !== record.turnId,
    );
    const texts = { request: textOf(record.user?.text), answerBefore: textOf(before?.content), known };
    const rules = (await services.evidence.wordRules(sessionId, texts)) ?? [];
    // Meanwhile the user may have taken the message back.
    return sessionManager.getTurnMessages(sessionId, record.turnId).length > 0 ? rules : [];
  };
  const answer = projectId
    ? await context.promoteMemoryProposalsFromRecord(projectId, { ...record, sessionId, isScene }, wordRules)
    : null;
  if (!projectId || answer?.status !== "proposed") return;
  const { key, text, knowsPrivate = false } = answer.proposal;
  const folder = workspaceFolderOf(services, sessionId);
  const judge: Parameters<typeof tellsPrivate>[2] = (question) =>
    services.evidence.askYesOrNo(sessionId, question);
  const isPrivate = folder ? ((await tellsPrivate(folder, text, judge)) ?? true) : knowsPrivate;
  const noted = isPrivate === knowsPrivate ? null : context.noteWhetherPrivate(projectId, key, isPrivate);
  eventBus.emit(sessionId, {
    type: "memory.proposal",
    turnId: record.turnId,
    source: "turn_archive",
    payload: { projectId, proposal: noted ?? answer.proposal },
  });
}

function attempt(failure: string, action: () => unknown): void {
  try {
    action();
  } catch (error) {
    log.warn("%s %s", failure, errorMessage(error));
  }
}
