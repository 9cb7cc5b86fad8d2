import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { mediaAsNames } from "../../shared/generated-media/index.ts";
import type { ExternalCommandChecks, ExternalCommandEnvelope } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { userDataPath } from "../config/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { SessionManager, SessionRecord } from "../sessions/index.ts";
import type { Turns } from "../turn/index.ts";
import { materializeMobileAttachments } from "./relay/attachments.ts";
import type { Frame, PhoneOperations } from "./relay/frames.ts";
import { mobileProjectionFrame } from "./relay/projection.ts";

const MAX_RECENT = 8;
const MAX_MSG_LEN = 800;
/** Leaves room for attempts that a later one has replaced. */
const MESSAGES_READ = 24;

export interface Desk {
  readonly projects: Pick<ProjectManager, "find" | "getActive" | "projects">;
  readonly sessions: SessionManager;
  readonly turns: Pick<Turns, "admitExternalCommand" | "interrupt" | "snapshot">;
}

/**
 * Where the phone sits: it drives a workspace and a conversation of its own choosing, and those of the desktop until
 * it chooses. Its choices never change what the desktop shows.
 */
export class PhoneSeat implements PhoneOperations {
  readonly #desk: Desk;
  readonly #send: (frame: Frame) => void;
  #chosen: { readonly projectId?: string; readonly sessionId?: string } = {};

  constructor(desk: Desk, send: (frame: Frame) => void) {
    this.#desk = desk;
    this.#send = send;
  }

  async admit(envelope: ExternalCommandEnvelope, checks: ExternalCommandChecks) {
    const tovixSessionId = (this.#inReach(envelope.tovixSessionId) ?? this.#session())?.id ?? "";
    // Read first, so that a failure to read cannot refuse a command that was admitted.
    const context = tovixSessionId === envelope.tovixSessionId ? null : this.getSessionContext();
    const answer = await this.#desk.turns.admitExternalCommand({ ...envelope, tovixSessionId }, checks);
    // The command went elsewhere than the phone said.
    if (answer.ok && context) this.#send(context);
    return answer;
  }

  interrupt() {
    const session = this.#session();
    return session ? this.#desk.turns.interrupt(session.id, { clearQueue: false }) : { ok: false };
  }

  getSessionContext(): Frame | null {
    const { sessions, turns } = this.#desk;
    const session = this.#session();
    if (!session) return null;
    const { phase, queueLength } = turns.snapshot(session.id);
    const recent = sessions
      .getConversationPage(session.id, { limit: MESSAGES_READ })
      .conversation.filter(({ meta }) => !meta?.superseded)
      .slice(-MAX_RECENT)
      .map(({ role, content }) => ({
        role: role === "assistant" ? role : "user",
        text: mediaAsNames(textOf(content)).slice(0, MAX_MSG_LEN),
      }))
      .filter(({ text }) => text);
    const { id: sessionId, title } = session;
    return { type: "session.context", sessionId, title, phase, queueLength, recent };
  }

  getSessionList(): Frame {
    const { sessions } = this.#desk;
    const projectId = this.#projectId();
    return {
      type: "sessions.list",
      projectId,
      activeSessionId: sessions.activeSessionId ?? "",
      selectedSessionId: this.#session()?.id ?? "",
      sessions: sessions.listForProject(projectId).map(({ id, title, updatedAt, messageCount }) => ({
        id,
        title: title || "当前会话",
        updatedAt,
        messageCount,
      })),
    };
  }

  getProjectList(): Frame {
    const { projects } = this.#desk;
    return {
      type: "projects.list",
      activeProjectId: projects.getActive()?.id ?? "",
      selectedProjectId: this.#projectId(),
      projects: projects.projects.map(({ id, name, path }) => ({ id, name: name || path })),
    };
  }

  selectSession(sessionId: string): Frame | null {
    if (!this.#inReach(sessionId)) return null;
    this.#chosen = { ...this.#chosen, sessionId };
    return this.getSessionContext();
  }

  selectProject(projectId: string): Frame | null {
    if (!this.#desk.projects.find(projectId)) return null;
    this.#chosen = { projectId };
    return this.getSessionList();
  }

  materializeAttachments(attachments: readonly unknown[], stamp: string) {
    return materializeMobileAttachments(attachments, {
      tmpDir: userDataPath(OPEN_DATA.phoneAttachments),
      stamp,
      pathsInUse: () => this.#filesOfOpenTurns(),
    });
  }

  /** Shows the phone every turn of the conversation that it drives, whoever began it. */
  observe(sessionId: string, events: readonly RuntimeEvent[]): void {
    if (sessionId !== this.#session()?.id) return;
    const frames = events.flatMap((event) => mobileProjectionFrame(event) ?? []);
    for (const frame of frames) this.#send(frame);
    const context = frames.some(({ type }) => type === "turn.ended") && this.getSessionContext();
    // The turn still tidies up while its end is told, and nothing would tell the phone that this is over too.
    if (context) this.#send(context.phase === "finalizing" ? { ...context, phase: "idle" } : context);
  }

  #projectId(): string {
    const { projects } = this.#desk;
    return (projects.find(this.#chosen.projectId) ?? projects.getActive())?.id ?? "";
  }

  #session(): SessionRecord | null {
    const { sessions } = this.#desk;
    return (
      this.#inReach(this.#chosen.sessionId) ??
      this.#inReach(sessions.activeSessionId) ??
      sessions.findById(sessions.listForProject(this.#projectId())[0]?.id)
    );
  }

  /** A conversation of the workspace that the phone drives. In an archived one a command would run unseen. */
  #inReach(sessionId: string | null | undefined): SessionRecord | null {
    const session = this.#desk.sessions.findById(sessionId);
    return session?.projectId === this.#projectId() && session.status !== "archived" ? session : null;
  }

  #filesOfOpenTurns(): Set<string> {
    const { turns } = this.#desk.sessions;
    const open = turns
      .sessionsWithOpenTurns()
      .flatMap((id) => [...turns.pendingTurnInputs(id), ...turns.outcomeUnknownTurnInputs(id)]);
    return new Set(open.flatMap(({ files }) => files.map((file) => textOf(fieldsOf(file).path))));
  }
}
