import type { CodedMessage, LooseRecord } from "../values/index.ts";
import type { SessionSummary } from "./conversations.ts";
import type { PermissionOverview } from "./engine-settings.ts";
import { call, plain, plainOrEmpty, push, send, value } from "./member.ts";
import type { ModelOverview } from "./models.ts";
import type { IpcResult, Refusal } from "./result.ts";
import type { RuntimeSnapshot } from "./turns.ts";
import type { WorkspaceSummary } from "./workspaces.ts";

/** All that the page needs to draw itself. */
export interface FullState {
  activeProjectId: string | null;
  activeSessionId: string | null;
  projects: (WorkspaceSummary & { sessions: SessionSummary[] })[];
  homeFolder: string;
  /** Always empty: messages are read a page at a time. */
  conversation: [];
  /** One snapshot for each conversation that has a runner. */
  runtime: { sessions: Record<string, RuntimeSnapshot> };
  runnerSessionIds: string[];
  /** Whether the engine can answer, as found now. */
  agent: { ok: boolean; ready: boolean; cliPath: string | null; error?: string };
  /** An empty list while there is no overview of them. */
  models: ModelOverview | [];
  permissions: PermissionOverview;
  /** What to do before a message can be answered; null when all is there. */
  setupHint: CodedMessage | null;
  /** Whether the active conversation is being answered. */
  busy: boolean;
}

export interface AppEdition {
  id: string;
  features: Record<string, boolean>;
}

/** What the maker's service allows, or what holds until it was asked. */
export interface ClientPolicy {
  region: string;
  features: Record<string, boolean>;
  [field: string]: unknown;
}

export interface LocaleChoice {
  locale: string;
  supported: readonly string[];
}

/** Sent once a second; the main process tells from it whether the page still runs. */
export interface RendererHeartbeat {
  /** 1 for the first beat of a page load. */
  seq: number;
  /** By how much the beat came later than planned. */
  rendererLagMs: number;
  visibilityState: string;
}

export interface WatchdogSnapshot {
  startedAt: string;
  lastRendererHeartbeatAt: string | null;
  rendererSeq: number;
  rendererLagMs: number;
  memory: LooseRecord | null;
  recent: LooseRecord[];
  activeSessionId: string | null;
  activeProjectId: string | null;
  engine: LooseRecord | null;
}

/** How the user is told that a task has ended. */
export interface NotificationSettings {
  sound: boolean;
  notify: boolean;
}

export interface TaskDoneNotice {
  title?: string;
  body?: string;
  /** The conversation that a click on the notification shows. */
  sessionId?: string;
  ok?: boolean;
}

export interface StartupIssue extends Partial<CodedMessage> {
  id: string;
  /** Shown when there is no sentence for a code. */
  message: string;
  /** Set for a stored file that is damaged, cannot be written, or could not be brought forward. */
  file?: string;
  reason?: string;
}

/** All that is wrong now. `ok`, without issues, says that what was reported has passed. */
export interface StartupHealth {
  ok: boolean;
  issues: StartupIssue[];
}

export interface MigrationProgress {
  phase: "migrating" | "done";
  done: number;
  total: number;
}

export const applicationMembers = {
  /** A data URL, or null while the icon cannot be loaded. */
  getAppIconUrl: value<string | null>("app:get-icon-url"),
  getAppVersion: call<IpcResult<{ version: string }>>("app:get-version"),
  getAppEdition: call<IpcResult<AppEdition>>("app:get-edition"),
  /** A refusal carries the policy that holds meanwhile. */
  getAppPolicy: call<({ ok: true } & ClientPolicy) | (Refusal & ClientPolicy)>("app:get-policy"),
  getLocale:
    call<IpcResult<LocaleChoice & { defaultLocale: string; systemLocale: string }>>("app:get-locale"),
  setLocale: call<[locale: string], IpcResult<LocaleChoice>>("app:set-locale", plain),
  getFullState: value<FullState>("state:full"),
  sendRendererHeartbeat: send<[beat?: RendererHeartbeat]>("app:renderer-heartbeat", plainOrEmpty),
  getWatchdogSnapshot: call<IpcResult<WatchdogSnapshot>>("app:watchdog-snapshot"),

  getNotificationSettings: call<IpcResult<NotificationSettings>>("notifications:get"),
  setNotificationSettings: call<[patch: Partial<NotificationSettings>], IpcResult<NotificationSettings>>(
    "notifications:set",
    plain,
  ),
  notifyTaskDone: call<[notice: TaskDoneNotice], { ok: true; shown: boolean } | { ok: false }>(
    "notifications:task-done",
    plain,
  ),

  /** The user clicked the notification of a finished task. */
  onFocusSession: push<{ sessionId: string }>("assistant:focus-session"),
  /** A conversation that nobody had named has got a title. */
  onSessionTitled: push<{ sessionId: string; title: string }>("assistant:session-titled"),
  /** The next answer may come from somebody else than the last turn's end has shown. */
  onSpeakerSettled: push<{ sessionId: string }>("assistant:speaker-settled"),
  onMigrationProgress: push<MigrationProgress>("sessions:migration-progress"),
  onStartupHealth: push<StartupHealth>("app:startup-health"),
};
