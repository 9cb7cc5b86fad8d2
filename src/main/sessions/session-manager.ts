import type { MigrationProgress, SessionSummary } from "../../shared/channels/index.ts";
import { readTaskPrompt } from "../../shared/conversation/index.ts";
import type { Attachment } from "../../shared/records/index.ts";
import type { RuntimeEventType } from "../../shared/runtime-events/index.ts";
import { shorten } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import {
  deletedSessionsPath,
  legacySessionsBackupPath,
  sessionsConfigPath,
  sessionsIndexPath,
} from "../config/index.ts";
import {
  type AppendableEvent,
  type CurrentSnapshot,
  type MessageEnvelope,
  type MessageRole,
  messageText,
  type ProjectedConversationItem,
  type StoredRuntimeEvent,
  type TurnProjection,
} from "../store/index.ts";
import type { TurnResultBuilder } from "./artifact-backfill.ts";
import { BackgroundWork } from "./background-work.ts";
import { SessionCatalogue } from "./catalogue.ts";
import {
  ConversationMessages,
  type ConversationPage,
  type MessageExtra,
  type MessageUpdater,
  type MetaUpdater,
  type PageRequest,
  pageNotFound,
} from "./conversation-messages.ts";
import { isDefaultTitle } from "./default-title.ts";
import { removeOrphanEngineFolders } from "./engine-cache.ts";
import { forkAtTurn } from "./fork.ts";
import { importHistory } from "./history-import.ts";
import { LegacySessionStore } from "./legacy-store.ts";
import { ConversationLifecycle, type DeleteResult } from "./lifecycle.ts";
import { loadSessions, type SessionProjects } from "./load-sessions.ts";
import type { ResumeBinding } from "./resume-binding.ts";
import { type ResumeClaim, ResumeLinks } from "./resume-links.ts";
import type { ConversationLeftovers, SessionContext } from "./session-context.ts";
import { SessionIndex } from "./session-index.ts";
import type { SessionRecord } from "./session-record.ts";
import { openSessionStores, type SessionStores } from "./session-stores.ts";
import { SessionTurnInputs } from "./session-turn-inputs.ts";
import { SessionTaskStores } from "./tasks/index.ts";
import { deletedSessionIds } from "./tombstones.ts";

const FIRST_WORDS_CHARS = 60;

export interface SessionManagerOptions {
  projects: SessionProjects;
  leftovers: ConversationLeftovers;
  /** Whose rows the turns of this moment are; null when nobody can tell. */
  resolveOwnerScope(): string | null;
  /** The character that a conversation has now, which its next turn is admitted with; null when it has none. */
  currentSnapshot: CurrentSnapshot;
  /** Without it turn records of earlier versions stay as they are. */
  turnResults?: TurnResultBuilder | null;
}

/**
 * The single owner of conversations: what there are, what was said in them, and which engine session continues
 * them. Reads nothing until `load`. Every operation is synchronous, and unknown ids are answered, not thrown.
 * A change that cannot be stored throws and does not happen.
 */
export class SessionManager {
  /** The ledger of admitted messages. */
  readonly turns: SessionTurnInputs;
  /** The facts of tasks, turn by turn. */
  readonly tasks: SessionTaskStores;

  readonly #options: SessionManagerOptions;
  readonly #catalogue = new SessionCatalogue();
  readonly #legacyStore = new LegacySessionStore(sessionsConfigPath, legacySessionsBackupPath);
  readonly #index = new SessionIndex(sessionsIndexPath, this.#catalogue, () =>
    this.#legacyStore.retire(this.#catalogue),
  );
  readonly #context: SessionContext;
  readonly #lifecycle: ConversationLifecycle;
  readonly #messages: ConversationMessages;
  readonly #links = new ResumeLinks(this.#catalogue, this.#index);
  readonly #background: BackgroundWork;
  #stores: SessionStores | null = null;
  #loaded = false;
  #notify: (progress: MigrationProgress) => void = () => undefined;
  /** The titles that `nameAfterMessage` gave; "" where there is a better one. */
  readonly #firstWords = new Map<string, string>();
  #tellTitle: (titled: { sessionId: string; title: string }) => void = () => undefined;

  constructor(options: SessionManagerOptions) {
    this.#options = options;
    this.#context = {
      catalogue: this.#catalogue,
      index: this.#index,
      leftovers: options.leftovers,
      stores: () => this.stores(),
      ensureImported: (session) => importHistory(this.stores(), session),
      ownerScopeOf: () => this.#ownerScope(),
    };
    this.#lifecycle = new ConversationLifecycle(this.#context);
    this.#messages = new ConversationMessages(this.#context);
    this.turns = new SessionTurnInputs(this.#context);
    this.tasks = new SessionTaskStores(this.#context, () => this.stores().tasks);
    this.#background = new BackgroundWork({
      context: this.#context,
      findFolder: (projectId) => {
        const folder = options.projects.workingFolder(projectId);
        return folder.ok ? folder.path : null;
      },
      turnResults: options.turnResults ?? null,
      onProgress: (progress) => this.#notify(progress),
    });
  }

  /** Once at start-up, after the workspaces are loaded and before any runner starts. */
  load(): void {
    const { projects } = this.#options;
    this.#loaded = loadSessions({
      context: this.#context,
      projects,
      links: this.#links,
      legacyStore: this.#legacyStore,
    });
    if (this.#loaded) this.#background.scheduleImport();
    this.#background.scheduleMaintenance();
  }

  /** Cancels what was still to come: `saveImmediate` before it keeps the last changes. */
  close(): void {
    this.#background.close();
    this.#index.close();
    this.#stores?.close();
    this.#stores = null;
  }

  /** The message database of the main process, opened on first use. */
  stores(): SessionStores {
    this.#stores ??= openSessionStores(this.#options.currentSnapshot);
    return this.#stores;
  }

  /** Soon, for changes that were made in a record itself. */
  save(): void {
    this.#index.save();
  }

  /** Throws when the index cannot be written. */
  saveImmediate(): void {
    this.#index.saveImmediate();
  }

  setProgressNotifier(notify: ((progress: MigrationProgress) => void) | null): void {
    this.#notify = notify ?? (() => undefined);
  }

  // Which conversations there are

  get activeSessionId(): string | null {
    return this.#catalogue.activeSessionId;
  }

  /** The conversation on show, else the first visible one of the active workspace. */
  getActive(): SessionRecord | null {
    const active = this.#catalogue.find(this.#catalogue.activeSessionId);
    if (active) return active;
    const project = this.#options.projects.getActive();
    return (project && this.#catalogue.visibleIn(project.id)[0]) ?? null;
  }

  /** Archived and hidden ones included, as in `iterateSessions`. */
  findById(sessionId: string | null | undefined): SessionRecord | null {
    return this.#catalogue.find(sessionId);
  }

  iterateSessions(): SessionRecord[] {
    return this.#catalogue.all();
  }

  /**
   * Those that nobody has named yet are listed by what was said in them. The page is drawn from this at the start, so no old
   * history is imported here, and a database that can't be opened costs only these titles.
   */
  listForProject(projectId: string): SessionSummary[] {
    const listed = this.#lifecycle.list(projectId);
    try {
      return listed.map((session) => {
        if (session.messageCount === 0 || !isDefaultTitle(session.title)) return session;
        const said = this.stores().messages.firstOfRole(session.id, "user");
        return { ...session, title: firstWordsOf(said) || session.title };
      });
    } catch (error) {
      getLogger("sessions").warn("conversations listed without their first words: %s", errorMessage(error));
      return listed;
    }
  }

  create(projectId: string, title?: string | null): SessionRecord {
    return this.#lifecycle.create(projectId, title);
  }

  /** Null when the workspace has a visible conversation. */
  ensureDefaultForProject(projectId: string): SessionRecord | null {
    return this.#lifecycle.ensureDefault(projectId);
  }

  /** The hidden conversation of a scheduled task. */
  createAutomationSession(
    projectId: string,
    title: string | null | undefined,
    taskId: string,
  ): SessionRecord {
    return this.#lifecycle.createForTask(projectId, title, taskId);
  }

  /** Throws "SESSION_NOT_FOUND", "TURN_REQUIRED" or "CHECKPOINT_TURN_NOT_FOUND". */
  forkAtTurn(sourceSessionId: string, title: string | null | undefined, turnId: string): SessionRecord {
    return forkAtTurn(this.#context, sourceSessionId, title, turnId);
  }

  switchTo(sessionId: string | null): void {
    this.#lifecycle.switchTo(sessionId);
  }

  rename(sessionId: string, title: string): boolean {
    return this.#lifecycle.rename(sessionId, title);
  }

  /** The title that somebody has given to the conversation; "" for the default one. */
  givenTitle(sessionId: string): string {
    const title = this.findById(sessionId)?.title ?? "";
    return isDefaultTitle(title) ? "" : title;
  }

  /** Gives a conversation that the user has not named a title, and tells the page. */
  nameUnnamed(sessionId: string, title: string): void {
    if (isDefaultTitle(title)) return;
    const firstWords = this.#firstWords.get(sessionId);
    this.#firstWords.set(sessionId, "");
    const session = this.findById(sessionId);
    if (session && (isDefaultTitle(session.title) || session.title === firstWords))
      this.#giveTitle(session, title);
  }

  /** Names a conversation after what the user said, until somebody thinks of a title. The model may never do so. */
  nameAfterMessage(sessionId: string): void {
    const session = this.findById(sessionId);
    if (!session || !isDefaultTitle(session.title) || this.#firstWords.has(sessionId)) return;
    const words = firstWordsOf(this.getFirstUserMessage(sessionId));
    if (!words) return;
    this.#giveTitle(session, words);
    this.#firstWords.set(sessionId, session.title);
  }

  #giveTitle(session: SessionRecord, title: string): void {
    const sessionId = session.id;
    try {
      if (this.rename(sessionId, title)) this.#tellTitle({ sessionId, title: session.title });
    } catch (error) {
      getLogger("sessions").warn("title not stored: %s", errorMessage(error));
    }
  }

  onTitled(tell: (titled: { sessionId: string; title: string }) => void): void {
    this.#tellTitle = tell;
  }

  /** When it is the conversation on show, `successorId` takes its place. */
  archive(sessionId: string, successorId?: string | null): boolean {
    return this.#lifecycle.archive(sessionId, successorId);
  }

  /** Its turn ends with the application: the conversation is marked until the user opens it. */
  markCutOff(sessionId: string): void {
    this.#lifecycle.markCutOff(sessionId);
  }

  setEnabledSkillIds(sessionId: string, enabledSkillIds: readonly string[] | null): boolean {
    return this.#lifecycle.setEnabledSkillIds(sessionId, enabledSkillIds);
  }

  setPermissionMode(sessionId: string, modeId: unknown): boolean {
    return this.#lifecycle.setPermissionMode(sessionId, modeId);
  }

  setPermissionGrants(sessionId: string, grants: object): boolean {
    return this.#lifecycle.setPermissionGrants(sessionId, grants);
  }

  /** The caller ends the conversation's runner next. */
  deleteById(sessionId: string): DeleteResult {
    const answer = this.#lifecycle.delete(sessionId);
    if (answer === "OK") this.#background.scheduleForgetting();
    return answer;
  }

  /** False for an id that was never a conversation's. */
  isDeleted(sessionId: string): boolean {
    return !this.findById(sessionId) && deletedSessionIds(deletedSessionsPath()).has(sessionId);
  }

  /** For a workspace that is about to be removed; gives the ids of its conversations. */
  purgeProject(projectId: string): string[] {
    this.#background.scheduleForgetting();
    return this.#lifecycle.purgeProject(projectId);
  }

  /** Removes engine folders of conversations that are gone. Without a catalogue nobody can tell which those are. */
  gcOrphanEngineSessions(): number {
    if (!this.#loaded) return 0;
    return removeOrphanEngineFolders(new Set(this.#catalogue.allStored().map(({ id }) => id)));
  }

  // What was said in them

  pushMessage(role: MessageRole, content: string, files?: readonly Attachment[] | null): void {
    const session = this.getActive();
    if (session) this.#messages.append(session, role, content, files);
  }

  /** Throws when an id is given that is taken; then nothing is stored. */
  pushMessageTo(
    sessionId: string,
    role: MessageRole,
    content: string,
    files?: readonly Attachment[] | null,
    extra?: MessageExtra,
  ): void {
    const session = this.findById(sessionId);
    if (session) this.#messages.append(session, role, content, files, extra);
  }

  /** For an answer that the user has read. One that the disk refuses is kept, and stored when there is room. */
  pushAnswerTo(sessionId: string, content: string, extra: MessageExtra): void {
    const session = this.findById(sessionId);
    if (session) this.#messages.appendAnswer(session, content, extra);
  }

  findMessage(sessionId: string, messageId: string): MessageEnvelope | null {
    return messageId && this.findById(sessionId) ? this.#messages.find(messageId) : null;
  }

  updateMessageMeta(sessionId: string, messageId: string, updater: MetaUpdater): MessageEnvelope | null {
    const session = messageId ? this.findById(sessionId) : null;
    return session && this.#messages.updateMeta(session, messageId, updater);
  }

  rewriteMessage(sessionId: string, messageId: string, updater: MessageUpdater): MessageEnvelope | null {
    const session = this.findById(sessionId);
    return session && this.#messages.rewrite(session, messageId, updater);
  }

  /** Rewinds the conversation to before a turn; gives the number of messages that went. */
  deleteMessagesFromTurn(sessionId: string, turnId: string): number {
    const session = turnId ? this.findById(sessionId) : null;
    return session ? this.#messages.deleteFromTurn(session, turnId) : 0;
  }

  popLastAssistantMessage(sessionId: string): boolean {
    const session = this.findById(sessionId);
    return session !== null && this.#messages.popLast(session, "assistant");
  }

  popLastUserMessage(sessionId: string): boolean {
    const session = this.findById(sessionId);
    return session !== null && this.#messages.popLast(session, "user");
  }

  /** The whole history, for model context; pages are for showing it. Without an id, of the active conversation. */
  getConversation(sessionId?: string | null): MessageEnvelope[] {
    const session = this.#named(sessionId);
    return session ? this.#messages.all(session) : [];
  }

  getConversationPage(sessionId?: string | null, options: PageRequest = {}): ConversationPage {
    const session = this.#named(sessionId);
    return session ? this.#messages.page(session, options) : pageNotFound(sessionId ?? null);
  }

  /** What is stored of one turn, without a look at the rest of the conversation. */
  getTurnMessages(sessionId: string, turnId: string): MessageEnvelope[] {
    const session = this.findById(sessionId);
    return session ? this.#messages.ofTurn(session, turnId) : [];
  }

  getLastMessage(sessionId: string): MessageEnvelope | null {
    const session = this.findById(sessionId);
    return session && this.#messages.last(session);
  }

  getLastUserMessage(sessionId: string): MessageEnvelope | null {
    const session = this.findById(sessionId);
    return session && this.#messages.lastOfUser(session);
  }

  /** All that the user has written in the conversation, without a look at the answers. */
  getUserTexts(sessionId: string): string[] {
    const session = this.findById(sessionId);
    return session ? this.#messages.textsOfUser(session) : [];
  }

  hasTurnMessage(sessionId: string, turnId: string, role: MessageRole): boolean {
    const session = this.findById(sessionId);
    return session !== null && this.#messages.hasTurnMessage(session, turnId, role);
  }

  getFirstUserMessage(sessionId: string): MessageEnvelope | null {
    const session = this.findById(sessionId);
    return session && this.#messages.firstOfUser(session);
  }

  /** Without an id, the active conversation. */
  clearConversation(sessionId?: string | null): void {
    const session = this.#named(sessionId);
    if (!session) return;
    this.#messages.clear(session);
    this.#background.scheduleForgetting();
  }

  // What happened while they ran. This runs for every batch of events, so no old history is imported here.

  appendRuntimeEvents<Event extends AppendableEvent>(sessionId: string, events: readonly Event[]) {
    return this.findById(sessionId) ? this.stores().events.appendRuntimeEvents(sessionId, events) : [];
  }

  getRuntimeEvents(sessionId: string, options?: { afterSeq?: number; limit?: number }): StoredRuntimeEvent[] {
    return this.findById(sessionId) ? this.stores().events.getRuntimeEvents(sessionId, options) : [];
  }

  getEventsOfTurn(
    sessionId: string,
    turnId: string,
    types: readonly RuntimeEventType[],
  ): StoredRuntimeEvent[] {
    return this.findById(sessionId) ? this.stores().events.getEventsOfTurn(sessionId, turnId, types) : [];
  }

  /** The number that the conversation's next event continues from. */
  getLastRuntimeEventSeq(sessionId: string): number {
    return this.findById(sessionId) ? this.stores().events.getLastRuntimeEventSeq(sessionId) : 0;
  }

  getTurnProjection(sessionId: string, turnId: string): TurnProjection | null {
    return this.findById(sessionId) && this.stores().events.getTurnProjection(sessionId, turnId);
  }

  getTurnProjections(sessionId: string, options?: { limit?: number }): TurnProjection[] {
    return this.findById(sessionId) ? this.stores().events.getTurnProjections(sessionId, options) : [];
  }

  getProjectedConversation(
    sessionId: string,
    options?: { limit?: number; includeOpen?: boolean },
  ): ProjectedConversationItem[] {
    return this.findById(sessionId) ? this.stores().events.getProjectedConversation(sessionId, options) : [];
  }

  // Which engine session continues them

  /** The caller ends the runners of the evicted conversations. */
  claimAgentResumeId(sessionId: string, agentResumeId: unknown, binding?: ResumeBinding | null): ResumeClaim {
    return this.#links.claim(sessionId, agentResumeId, binding);
  }

  setAgentResumeId(sessionId: string, agentResumeId: unknown, binding?: ResumeBinding | null): boolean {
    return this.#links.claim(sessionId, agentResumeId, binding).ok;
  }

  clearAgentResumeId(sessionId: string): boolean {
    return this.#links.clear(sessionId);
  }

  findAgentResumeOwner(agentResumeId: unknown, excludeSessionId?: string | null): SessionRecord | null {
    return this.#links.findOwner(agentResumeId, excludeSessionId);
  }

  /** Notes that old local history was replayed into an engine session, so that it happens once. */
  markLegacyContextHydrated(sessionId: string, agentResumeId?: string | null): boolean {
    return this.#links.markHydrated(sessionId, agentResumeId);
  }

  #named(sessionId: string | null | undefined): SessionRecord | null {
    return sessionId ? this.findById(sessionId) : this.getActive();
  }

  #ownerScope(): string | null {
    try {
      return this.#options.resolveOwnerScope() || null;
    } catch {
      // Whoever cannot tell the owner lets nobody own the row; each caller refuses in its own words.
      return null;
    }
  }
}

function firstWordsOf(said: MessageEnvelope | null): string {
  const text = said ? messageText(said) : "";
  // Around the request of a scheduled run stands what only the model is to read.
  const words = (readTaskPrompt(text)?.title ?? text).trim();
  return shorten(words || (said?.files ?? []).map(({ name }) => name).join(", "), FIRST_WORDS_CHARS);
}
