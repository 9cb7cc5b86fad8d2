/*
 * Joins nearly everything the application has wired so far into the turns, and builds the event
 * bus and the tracking of file changes beside them. The bus and the file changes come first, and
 * hooks, tasks and usage are attached to the bus before `createTurns` runs, because that call can
 * already make events. Code that needs the turns earlier reads `standing`, which is filled right
 * after. The engine is connected to the finished turns last, followed by the channels and the
 * steps for the open window.
 */
import { tellChineseDays } from "../../../shared/calendar/index.ts";
import { assistantMembers } from "../../../shared/channels/index.ts";
import { MEDIA_PREVIEW_LABELS } from "../../../shared/turn/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { loopRounds } from "../../base/index.ts";
import { publish, registerSendChannels, registerTurnControlChannels } from "../../channels/index.ts";
import { longTaskDbPath, shareCopies } from "../../config/index.ts";
import {
  mergeMentionedDocumentFiles,
  persistDocumentQueryIndex,
  resolveMentionedDocumentFiles,
} from "../../documents/index.ts";
import { noteMovedArtifacts, registerArtifactPath } from "../../media/index.ts";
import { getLocale } from "../../preferences/index.ts";
import {
  findJobsAtWork,
  findMakingJobs,
  findUnfinishedFiles,
  findUnreportedWork,
} from "../../process-jobs/index.ts";
import {
  buildDocumentFailureContext,
  buildVisionFailureContext,
  mergeDisplayFileMetadata,
} from "../../runtime/index.ts";
import { describeLearnedTool } from "../../tools/index.ts";
import { createTurns, RuntimeEventBus, type Turns } from "../../turn/index.ts";
import { createLearningGuides } from "../../web-systems/index.ts";
import { compileVocabularies } from "../../words/index.ts";
import { nameFiles, OwnFiles, TurnFileChanges } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import { readEventContext } from "../event-context.ts";
import type { CapabilitiesArea } from "./capabilities.ts";
import type { CharacterDraftsArea } from "./character-drafts.ts";
import type { CharacterWorldsArea } from "./character-worlds.ts";
import type { ConnectorsArea } from "./connectors.ts";
import type { ContextArea } from "./context.ts";
import type { DocumentsArea } from "./documents.ts";
import type { EngineArea } from "./engine.ts";
import type { EvidenceArea } from "./evidence.ts";
import type { HooksArea } from "./hooks.ts";
import type { LegalKnowledgeArea } from "./legal-knowledge.ts";
import type { ModelsArea } from "./models.ts";
import type { PhoneCommandsArea } from "./phone.ts";
import type { ProjectsArea } from "./projects.ts";
import type { RuntimePacksArea } from "./runtime-packs.ts";
import type { SchedulesArea } from "./schedules.ts";
import type { SessionsArea } from "./sessions.ts";
import type { SkillsArea } from "./skills.ts";
import type { SupportArea } from "./support.ts";
import type { TasksArea } from "./tasks.ts";
import type { UsageArea } from "./usage.ts";
import type { WorkspaceIndexArea } from "./workspace-index.ts";
import type { WorkspaceVersionsArea } from "./workspace-versions.ts";

export interface TurnsArea {
  readonly turns: Turns;
  /** Whoever only watches turns adds an observer here. */
  readonly eventBus: RuntimeEventBus;
  readonly fileChanges: TurnFileChanges;
}

/** As long as the request stands for one. */
const TITLE_LENGTH = 60;

/**
 * Of the connectors only two members are asked for, so a caller need not have more of that area.
 */
type Needs = Application &
  Pick<ConnectorsArea, "connectLearning" | "sentMails"> &
  SkillsArea &
  SupportArea &
  TasksArea &
  UsageArea &
  CapabilitiesArea &
  ContextArea &
  DocumentsArea &
  RuntimePacksArea &
  EvidenceArea &
  HooksArea &
  LegalKnowledgeArea &
  CharacterDraftsArea &
  CharacterWorldsArea &
  ModelsArea &
  PhoneCommandsArea &
  ProjectsArea &
  SchedulesArea &
  SessionsArea &
  WorkspaceIndexArea &
  WorkspaceVersionsArea &
  EngineArea;

export function wireTurns(app: Needs): TurnsArea {
  const { shell, lifeCycle, projects, sessions, engine } = app;
  const { workspaceVersionService } = app;
  // Gives an empty string when the conversation, its project or the path is missing. Callers that
  // need null convert it themselves, as `workspaceFolder` does.
  const folderOf = (sessionId: string) => projects.find(sessions.findById(sessionId)?.projectId)?.path ?? "";
  // Putting waiting messages back makes events already, before `createTurns` has answered.
  let standing: Turns | undefined;
  // Shared by the file changes and by `findUnkept` below, so both leave out the same files. The
  // jobs are looked up again on each call.
  const ownFiles = new OwnFiles(() => findMakingJobs(longTaskDbPath()));
  const fileChanges = new TurnFileChanges({
    workspaceFolder: (id) => folderOf(id) || null,
    requestBehind: (sessionId, turnId) => sessions.turns.requestBehind(sessionId, turnId),
    push: (change) => publish(shell.channels, assistantMembers.onFileDiff, change),
    versions: workspaceVersionService,
    ownFiles,
    findJobsAtWork: () => findJobsAtWork(longTaskDbPath()),
    // Without a running turn, or before `standing` is set, the facts are missing, `turnId` falls
    // back to null and the result is null. With a turn, a given title wins. An untitled
    // conversation with a request of 200 characters passes that text through `shorten` with a
    // limit of 60.
    findTask(sessionId) {
      const { turnId = null, userText = "" } = standing?.facts(sessionId) ?? {};
      // A conversation gets its title when its first turn ends.
      const title = sessions.givenTitle(sessionId) || shorten(userText, TITLE_LENGTH);
      return turnId ? { turnId, title } : null;
    },
    askWhether: (sessionId, question) => app.evidence.askYesOrNo(sessionId, question),
    // Read at the time of asking, as the life cycle begins to stop long after this wiring.
    isClosing: () => lifeCycle.isStopping,
  });
  lifeCycle.onStop("file changes", () => fileChanges.close());
  // The bus gets a function and not the value, because `standing` is still undefined here and is
  // assigned further down.
  const eventBus = createEventBus(app, () => standing);
  // Hooks, tasks, usage and the fork observer are attached before `createTurns`, so they also
  // receive the events made while waiting messages are put back.
  app.connectHooks(eventBus);
  app.connectTasks(eventBus);
  eventBus.addObserver((...batch) => app.usage.observe(...batch));
  eventBus.addObserver((sessionId, events) => {
    for (const event of events) {
      // A fork makes a new conversation out of an existing one. Both calls below tie the two
      // together, the source first and the fork second.
      if (event.type !== "checkpoint.forked") continue;
      app.sentMails.noteCopy(sessionId, event.payload.forkSessionId);
      shareCopies(sessionId, event.payload.forkSessionId);
    }
  });
  // In `engine` the preflights are spread after the engine's own members and replace those of the
  // same name; the two failure builders come last and win over both.
  const turns = createTurns({
    sessionManager: sessions,
    projectManager: projects,
    runnerPool: engine.pool,
    eventBus,
    loopRounds,
    // A function, so that the labels follow the language chosen at that moment and not the one at
    // start.
    mediaPreviewLabels: () => ({ ...MEDIA_PREVIEW_LABELS[getLocale()], learnedTool: describeLearnedTool }),
    engine: {
      ...engine,
      ...app.preflights,
      buildVisionFailureContext,
      buildDocumentFailureContext,
    },
    attachments: { mergeDisplayFileMetadata },
    models: app.models,
    tasks: app.tasks,
    evidence: app.evidence,
    context: app.context,
    capabilities: app.capabilities,
    workspaceIndex: app.workspaceIndex,
    runtimePacks: app.runtimePacks,
    documents: { persistDocumentQueryIndex, prepareLegalKnowledgeForTurn: app.prepareLegalKnowledgeForTurn },
    skills: app.skills.services,
    workspace: {
      versions: app.workspaceVersionService,
      resolveMentionedDocumentFiles,
      mergeMentionedDocumentFiles,
      registerArtifactPath,
      noteMovedArtifacts,
      // These forwarding functions keep `fileChanges` as the receiver; handing over the bare
      // methods would lose it.
      captureBeforeSnapshot: (...call) => fileChanges.captureBeforeSnapshot(...call),
      captureAgain: (...call) => fileChanges.captureAgain(...call),
      emitDiffForTool: (...call) => fileChanges.emitDiffForTool(...call),
      takeFolderChanges: (...work) => fileChanges.takeFolderChanges(...work),
      noteUncompared: (turn) => fileChanges.noteUncompared(turn),
      uncomparedTurns: () => fileChanges.uncomparedTurns(),
      takeJobChanges: (...jobs) => fileChanges.takeJobChanges(...jobs),
      getDiffsForTurn: (...turn) => fileChanges.getDiffsForTurn(...turn),
      hasCommandWritten: (...file) => fileChanges.hasCommandWritten(...file),
      isLeftByTurn: (file) => fileChanges.isLeftByTurn(file),
      readBefore: (...file) => fileChanges.readBefore(...file),
      // The version service is asked about unfinished work only when an earlier verdict for this
      // folder is still marked unfinished. Otherwise `open` is empty and that search is spared.
      // The start time 0 is the same one `tellLeftInGit` uses for a turn without `startedAt`.
      async fileVerdictsSince(since, sessionId, folder) {
        const isLeft = app.fileVerdicts.hasUnfinished(folder);
        const open = isLeft ? await workspaceVersionService.findUnfinished(folder, 0) : [];
        return app.fileVerdicts.toldSince(since, sessionId, folder, open);
      },
      hasUserRemoved: (name) => app.fileVerdicts.hasRemoved(name),
      // The parameter `turns` hides the constant of the same name in the enclosing function.
      nameFilesLeftBy: (sessionId, turns) =>
        nameFiles(folderOf(sessionId), fileChanges.filesLeftBy(sessionId, turns)),
      // Files of turns that are taken back are recorded as "left", so that later verdicts can tell
      // about them. The list comes from the same `filesLeftBy` that names them above.
      noteTakenBack(sessionId, turns) {
        const files = fileChanges.filesLeftBy(sessionId, turns);
        app.fileVerdicts.add({ kind: "left", sessionId, folder: folderOf(sessionId), files });
      },
      // Records the file names as a verdict and also returns the full findings, so the caller need
      // not search again.
      async tellCutShort(since, sessionId, folder) {
        const found = await workspaceVersionService.findCutShort(folder, since);
        const files = found.map(({ file }) => file);
        app.fileVerdicts.add({ kind: "cut_short", sessionId, folder, files });
        return found;
      },
      // Asks the version service three things one after another: unfinished work, stashed files,
      // and what the turn has sent. The first two are limited by the start time, the last one by
      // the turn's id. The results go to the verdicts as well as to the caller.
      async tellLeftInGit({ startedAt: since = 0, turnId }, sessionId, folder) {
        const unfinished = await workspaceVersionService.findUnfinished(folder, since);
        // Each unfinished piece of work gets a verdict of its own: two of them with three and one
        // files aside give two verdicts, not one with four files. Without any, none is added.
        for (const { aside, ...work } of unfinished)
          app.fileVerdicts.add({ kind: "unfinished", sessionId, folder, files: [...aside], ...work });
        const left = await workspaceVersionService.findStashed(folder, since);
        const { aside: stashed, inConflict, until, bringBack } = left;
        // The fields of `until` are spread into the verdict itself, after `files` and `bringBack`.
        const inStash = { files: [...stashed], bringBack, ...until };
        // Neither this verdict nor the next is guarded by a check, so `add` also receives empty
        // lists of files.
        app.fileVerdicts.add({ kind: "in_stash", sessionId, folder, ...inStash });
        app.fileVerdicts.add({ kind: "in_conflict", sessionId, folder, files: [...inConflict] });
        const published = await workspaceVersionService.takeSent(folder, turnId);
        return { stashed, bringBack, inConflict, unfinished, published };
      },
    },
    hooks: app.hooks,
    schedules: app.schedules,
    characterWorlds: app.characterTurns,
    characterDrafts: app.characterDrafts,
    externalCommands: app.externalCommands,
    mail: {
      // Narrows the sent mails to the four questions and answers a turn needs.
      sentFrom: (sessionId) => app.sentMails.sentFrom(sessionId),
      endOf: (...mail) => app.sentMails.endOf(...mail),
      hasBegun: (...mail) => app.sentMails.hasBegun(...mail),
      closeTelling: (...mails) => app.sentMails.closeTelling(...mails),
    },
    usage: app.usage,
    support: app.support,
    processJobs: {
      // The path of the job database is resolved on each call, here and in the other job searches.
      findUnreportedWork: (turn) => findUnreportedWork(longTaskDbPath(), turn),
      findUnfinishedFiles: () => findUnfinishedFiles(longTaskDbPath()),
    },
  });
  // From here on `findTask` and the event context get real facts; events made earlier had none.
  standing = turns;
  app.connectEngine(turns, {
    // Takes the unkept files, removes those `withoutMade` sorts out, then the application's own.
    // With a, b and c unkept, a made and b own, the answer keeps all other fields and has c as its
    // files. When nothing is found, the missing value is passed through; an empty collection is
    // truthy and still gives a full answer.
    findUnkept: async (folder) => {
      const unkept = await workspaceVersionService.findUnkept(folder);
      const files = unkept && ownFiles.withoutOwn(folder, fileChanges.withoutMade(folder, unkept.files));
      return files && { ...unkept, files };
    },
    findUnsent: (...command) => fileChanges.findUnsent(...command),
    copyHeld: (...files) => workspaceVersionService.copyHeld(...files),
    copyEarlier: (...file) => workspaceVersionService.copyEarlier(...file),
    holdUnkept: (...command) => fileChanges.holdUnkept(...command),
    hasTurnWritten: (...file) => fileChanges.hasTurnWritten(...file),
    // Files that were meant to go and files taken back since then do not count as lost. With a
    // meant and a and b taken back, the set holds a and b once each. Since `turnId` follows
    // `meant`, a caller passes undefined to get the empty set.
    describeLossSince(folder, since, meant = new Set(), turnId) {
      const notLost = new Set([...meant, ...fileChanges.takenBackSince(since)]);
      return fileChanges.describeLossSince(folder, since, notLost, turnId);
    },
  });

  app.connectLearning(createLearningGuides({ sessions, skills: app.skills }));
  registerSendChannels({ ...app, turns });
  registerTurnControlChannels({ ...app, turns });
  // Both start together and the step ends when both are done; if one rejects, the step rejects at
  // once while the other goes on.
  lifeCycle.when("windowOpen", "waiting messages", async () => {
    await Promise.all([turns.resumePendingParentClosures(), turns.startRecoveredTurns()]);
  });
  // The compilation is not awaited, so this step ends without waiting for the word lists.
  lifeCycle.when("windowOpen", "word lists", () => {
    // The fixed part of a task request, left empty because only the text differs between the
    // calls.
    const request = { files: [], projectPath: "", messages: [], previousIntentContract: null };
    void compileVocabularies(
      (text) => app.scheduleDrafts.looksLikeScheduledTaskIntent(text, []),
      (text) => app.tasks.buildTaskContract({ ...request, text }),
      // The runtime takes a while to load its calendars, and keeps them in memory.
      ...(getLocale() === "zh-CN" ? [tellChineseDays] : []),
    );
  });
  lifeCycle.onStop("turns", () => turns.close());
  return { turns, eventBus, fileChanges };
}

/**
 * Builds the bus before there are turns, which is why they come in as a function. Events go to the
 * window through `push` and to the session database through `persistEvents`.
 */
function createEventBus({ shell, sessions, tasks, getWindow }: Needs, getTurns: () => Turns | undefined) {
  const sources = { sessions, tasks, factsOfTurn: (sessionId: string) => getTurns()?.facts(sessionId) };
  return new RuntimeEventBus({
    // Asked each time, as the window can come and go while the bus stays.
    hasWindow: () => getWindow() !== null,
    push: (batch) => publish(shell.channels, assistantMembers.onRuntimeEvents, batch),
    persistEvents: (sessionId, batch) =>
      sessions.stores().db.writeOrKeep(() => sessions.appendRuntimeEvents(sessionId, batch)),
    // `transaction` returns a function, and the second pair of parentheses runs it; without them
    // nothing would be written.
    inOneTransaction: (write) => sessions.stores().db.transaction(write)(),
    loadLastSeq: (sessionId) => sessions.getLastRuntimeEventSeq(sessionId),
    getEventContext: (sessionId) => readEventContext(sources, sessionId),
  });
}
