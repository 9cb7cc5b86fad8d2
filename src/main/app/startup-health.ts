import path from "node:path";
import type { StartupHealth, StartupIssue } from "../../shared/channels/index.ts";
import type { ShellWindow } from "../../shell/index.ts";
import {
  errorMessage,
  getLogger,
  onStartupProblem,
  type StartupProblem,
  startupProblems,
} from "../base/index.ts";

/** Leaves the first seconds after the page has loaded to the user. */
export const STARTUP_HEALTH_DELAY_MS = 4000;
/** Gathers a burst of problems into one report, and gives a page that was loaded again the time to listen. */
const LATE_PROBLEM_DELAY_MS = 1000;

export interface SupportCheck extends Pick<StartupIssue, "code" | "params"> {
  id: string;
  status: string;
  label: string;
  detail?: string;
}

export interface StartupHealthSources {
  getAgentBootstrap(): { ok: boolean } | null;
  runDiagnostics(): Promise<{ checks?: SupportCheck[] }>;
}

export interface StartupHealthOptions extends StartupHealthSources {
  getWindow(): Pick<ShellWindow, "isDestroyed" | "onPageReady"> | null;
  push(report: StartupHealth): void;
  delayMs?: number;
}

const logger = getLogger("startup-health");

/**
 * Looks once, after the page has loaded, for what is broken already, and tells the page before the user finds
 * out by a failed send. An error of the check itself shows nothing. The report is repeated whenever a problem
 * of stored data comes or goes, and for a page that is loaded again while one lasts.
 */
export function scheduleStartupHealthCheck(options: StartupHealthOptions): void {
  const delayMs = options.delayMs ?? STARTUP_HEALTH_DELAY_MS;
  let scheduled = false;
  const schedule = () => {
    if (scheduled) return;
    scheduled = true;
    setTimeout(() => void runCheck(options), delayMs).unref();
  };
  const window = options.getWindow();
  if (window && !window.isDestroyed) window.onPageReady(schedule);
  else schedule();
}

async function runCheck(options: StartupHealthOptions): Promise<void> {
  try {
    const issues = await collectStartupIssues(options);
    if (issues.length > 0) pushIssues(options, issues);
    reportLateProblems(options, issues);
  } catch (error) {
    logger.warn("startup health check failed open: %s", errorMessage(error));
  }
}

function pushIssues(options: StartupHealthOptions, issues: StartupIssue[]): void {
  const window = options.getWindow();
  if (!window || window.isDestroyed) return;
  if (issues.length > 0)
    logger.warn("startup health issues detected: %s", issues.map((issue) => issue.id).join(", "));
  options.push({ ok: issues.length === 0, issues });
}

function reportLateProblems(options: StartupHealthOptions, found: StartupIssue[]): void {
  const others = found.filter((issue) => issue.file === undefined);
  let waiting = false;
  const reportSoon = () => {
    if (waiting) return;
    waiting = true;
    setTimeout(() => {
      waiting = false;
      pushIssues(options, [...others, ...startupProblems().map(problemIssue)]);
    }, LATE_PROBLEM_DELAY_MS).unref();
  };
  onStartupProblem(reportSoon);
  // The first call is for the page that has just been told.
  let loads = 0;
  options.getWindow()?.onPageReady(() => {
    loads += 1;
    if (loads > 1 && startupProblems().length > 0) reportSoon();
  });
}

/** Local checks only: nothing on the way to a usable window may wait for a network. */
export async function collectStartupIssues(sources: StartupHealthSources): Promise<StartupIssue[]> {
  const issues: StartupIssue[] = [];
  if (sources.getAgentBootstrap()?.ok === false) {
    issues.push({
      id: "engine.missing",
      code: "OPENCODE_ENGINE_MISSING",
      message: "AI 引擎缺失，无法开始对话。",
    });
  }
  try {
    const { checks = [] } = await sources.runDiagnostics();
    issues.push(...checks.filter((check) => check.status === "error").map(checkIssue));
  } catch (error) {
    logger.warn("startup diagnostics failed open: %s", errorMessage(error));
  }
  return [...issues, ...startupProblems().map(problemIssue)];
}

function checkIssue({ id, label, detail, code, params }: SupportCheck): StartupIssue {
  return {
    id,
    ...(code && { code }),
    ...(params && { params }),
    message: detail ? `${label}：${detail}` : label,
  };
}

/** The usual sentences for a damaged database speak of conversations. By how the name of the kept file begins. */
const SET_ASIDE_CODES = [
  ["scheduled-tasks.db.damaged", "SCHEDULES_DAMAGED"],
  ["long-tasks.db.damaged", "JOBS_DAMAGED"],
] as const;

function problemIssue({ code, params, file, reason }: StartupProblem): StartupIssue {
  const name = path.basename(file);
  const ownCode =
    code.startsWith("DATABASE_") && SET_ASIDE_CODES.find(([start]) => name.startsWith(start))?.[1];
  return {
    id: "data.file",
    code: ownCode || code,
    params: { file: name, ...params },
    message: `${name}：${reason}`,
    file,
    reason,
  };
}

export interface FullStateSources<Project extends { id: string }, Session extends object, Runtime> {
  projectState: { activeProjectId: string | null; projects?: readonly Project[] };
  sessionManager: { activeSessionId: string | null; listForProject(projectId: string): readonly Session[] };
  runnerPool: { getSessionIds(): readonly string[] };
  getRuntimeSnapshot(sessionId: string): Runtime;
  /** What was found at start-up; the path and the readiness beside it are resolved now. */
  agent?: Record<string, unknown> | null;
  cliPath?: string | null;
  cliReady: unknown;
  models: unknown;
  permissions: unknown;
}

/** All that the page needs to draw itself: the answer to `state:full`. */
export function buildFullStateSnapshot<Project extends { id: string }, Session extends object, Runtime>(
  sources: FullStateSources<Project, Session, Runtime>,
) {
  const { projectState, sessionManager, agent } = sources;
  const runnerSessionIds = [...sources.runnerPool.getSessionIds()];
  const ready = Boolean(sources.cliReady);
  return {
    activeProjectId: projectState.activeProjectId,
    activeSessionId: sessionManager.activeSessionId,
    projects: (projectState.projects ?? []).map((project) => ({
      ...project,
      sessions: sessionManager.listForProject(project.id).map(withoutMessages),
    })),
    conversation: [],
    runtime: {
      sessions: Object.fromEntries(runnerSessionIds.map((id) => [id, sources.getRuntimeSnapshot(id)])),
    },
    runnerSessionIds,
    agent: { ...agent, ok: ready, ready, cliPath: sources.cliPath || agent?.cliPath || null },
    models: sources.models,
    permissions: sources.permissions,
  };
}

function withoutMessages<Session extends object>(session: Session): Omit<Session, "messages"> {
  const { messages: _, ...summary } = session as Session & { messages?: unknown };
  return summary;
}
