/*
 * Decides whether a conversation's runner may be touched, and if so gathers its options and gets
 * it from the pool. The session, the project and work in progress are looked at first, then the
 * engine and the folder, and only then is anything written or started. Where a process is wanted
 * and does not live, the runner is thrown away and built once more. Refusals share one shape,
 * whether they come from a check or from a caught error.
 */
import { mkdirSync } from "node:fs";
import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";
import { fileStagingDir } from "../../config/index.ts";
import { resolveSessionPermissionMode } from "../../preferences/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { sanitizeError } from "../policy/index.ts";
import type { RunnerExtraOptions } from "../pool/index.ts";
import type { OpencodeAgentSession } from "../runner/index.ts";
import { resumableEngineSession } from "./resume-checks.ts";
import { findMissingEngine, findMissingFolder, NO_PROJECT } from "./send-blocker.ts";
import type { EnsuredRunner, EnsureRunnerOptions, PreparationContext, RunnerRefusal } from "./types.ts";

const log = getLogger("runner");

const NO_SESSION: RunnerRefusal = {
  runner: null,
  error: "NO_SESSION",
  detail: "Conversation not found or has been deleted. Please select or create a new conversation.",
};

/**
 * The conversation's runner, ready for what comes next. Never throws: a failure is answered. A conversation whose
 * turn runs gets its runner as it is, so that nobody who merely looks at it can disturb the turn.
 */
export function ensureSessionRunner(
  context: PreparationContext,
  sessionId: string,
  options: EnsureRunnerOptions = {},
): EnsuredRunner {
  try {
    const session = context.sessions.findById(sessionId);
    if (!session) return NO_SESSION;
    const project = context.projects.find(session.projectId);
    if (!project) return { runner: null, ...NO_PROJECT };

    const running = context.pool.get(sessionId);
    // Comes before the checks of engine and folder, so a running turn keeps its runner even if its
    // folder has just vanished.
    if (running && isAtWork(context, running, options)) {
      return { runner: running, coldStart: false, usedResume: Boolean(session.agentResumeId), project };
    }
    const missing = findMissingEngine() ?? findMissingFolder(project);
    if (missing) return { runner: null, ...missing };
    return prepareRunner(context, session, project, options);
  } catch (error) {
    return refusal(error);
  }
}

/**
 * A turn that is about to begin brings its own settings, also while the last one is still being stopped. They hold
 * from then on: a look before its prompt is sent would put the conversation's mode and tools in place of its limits.
 */
function isAtWork(
  context: PreparationContext,
  runner: OpencodeAgentSession,
  { turnId }: EnsureRunnerOptions,
): boolean {
  if (turnId) return runner.busy;
  // Between preparation and prompt the runner is not busy yet; the id of the prepared turn is then
  // the only sign that its limits still hold. Without `isOpenTurn` only the busy flags count.
  const prepared = runner.spawnOptions?.turn;
  return (
    runner.busy || runner.isBusy() || Boolean(prepared && context.isOpenTurn?.(runner.sessionId, prepared.id))
  );
}

function prepareRunner(
  context: PreparationContext,
  session: SessionRecord,
  project: ProjectRecord,
  options: EnsureRunnerOptions,
): EnsuredRunner {
  const { pool, services } = context;
  ensureStagingFolder();
  // Has to come before the options are put together, as the folder it returns is one of them.
  const configDir = services.writeSessionAgentGuide(session.id, session, project.path);
  const activeSkillIds = services.resolveSessionSkillIds(session);
  const resumeSessionId = resumableEngineSession(context, session, project, activeSkillIds);
  // Read before the pool is asked for the runner, because that may start a process and hide that
  // there was none.
  const wasAlive = pool.get(session.id)?.isAlive() ?? false;
  // A turn can only add to the standing bans, never lift one. ["bash"] and ["bash", "edit"] become
  // ["bash", "edit"].
  const disallowedTools = [...services.getDisallowedTools(), ...(options.disallowedTools ?? [])];
  // Only a `modelExecution` left undefined is replaced by the likely one; null is passed on as it
  // is. A mode given for the turn goes before the conversation's own.
  const extra: RunnerExtraOptions = {
    disallowedTools: [...new Set(disallowedTools)],
    ...(options.engineLimits && { engineLimits: options.engineLimits }),
    activeSkillIds,
    resumeSessionId,
    configDir,
    modelExecution:
      options.modelExecution === undefined
        ? services.likelyModelExecution(session.id)
        : options.modelExecution,
    modelPool: services.listRuntimeModelIds(),
    permissionMode: options.permissionMode ?? resolveSessionPermissionMode(session),
    ...turnOwnership(context, session, options),
  };
  const spawn = options.spawn === true;
  // Used for the first try and for the rebuild, so both get the same options. Each runner is bound
  // again, since the second is another object.
  const ensure = () => {
    const runner = pool.ensure(session.id, project.path, extra, { lazy: !spawn });
    context.bindRunner(runner);
    return runner;
  };
  const facts = { usedResume: resumeSessionId !== null, project };
  const runner = ensure();
  // Without `spawn` a runner that is not alive is a good answer. A start is cold only if it was
  // asked for and no process lived before.
  if (!spawn || runner.isAlive()) return { runner, coldStart: spawn && !wasAlive, ...facts };

  // Kept before the runner is ended, as the rebuilt one knows only its own error.
  const firstError = runner.lastSpawnError;
  // The dead runner has to leave the pool first, so that the second `ensure` builds a new one.
  pool.terminateSession(session.id);
  const rebuilt = ensure();
  if (!rebuilt.isAlive()) {
    // The newer error goes first; an empty one gives way to the first try's, and then to a general
    // sentence.
    const detail = rebuilt.lastSpawnError || firstError || "The assistant engine process failed to start.";
    return { runner: null, error: "RUNNER_ERROR", detail };
  }
  log.info("engine was dead at preflight; rebuilt a fresh runner");
  return { runner: rebuilt, coldStart: true, ...facts };
}

/**
 * A failure is only logged, because a runner can be prepared without this folder.
 */
function ensureStagingFolder(): void {
  try {
    mkdirSync(fileStagingDir(), { recursive: true });
  } catch (error) {
    log.warn("[runner] could not create staging dir: %s", errorMessage(error));
  }
}

/** For whom the conversation's tools work, and what holds for one turn only. */
function turnOwnership(
  { sessions, services }: PreparationContext,
  { id: sessionId, projectId }: SessionRecord,
  { turnId, isUnattended = false, permissionMode }: EnsureRunnerOptions,
): Pick<RunnerExtraOptions, "runtimeIdentityClaims" | "turn"> {
  // Without an owner the session stands for itself: "s1" gives the principal "session:s1", and
  // without a project the ids are the local ones.
  const { ownerScope } = sessions.turns.resolveTurnOwnerScope(sessionId);
  const runtimeIdentityClaims = {
    principalId: ownerScope ?? `session:${sessionId}`,
    workspaceId: projectId || "workspace:local",
    projectId: projectId || "project:local",
  };
  // A mere look leaves no `turn` in the options, so nothing in them marks a turn whose limits
  // would have to be kept.
  if (!turnId) return { runtimeIdentityClaims };
  // `hasOwnMode` records that the mode came with the turn, so that a later change of mode across
  // the pool can leave it alone.
  const turn = { id: turnId, isUnattended, hasOwnMode: Boolean(permissionMode) };
  if (!ownerScope) return { runtimeIdentityClaims, turn };
  // A token that can't be issued doesn't cost the turn: it goes on with the same identity but no
  // `scopeToken`.
  try {
    const secret = services.ensureLongTaskSecret();
    const scope = { ownerScope, sessionId, projectId, turnId };
    const scopeToken = services.issueTurnScopeToken({ secret, scope });
    return { runtimeIdentityClaims, turn: { ...turn, scopeToken } };
  } catch (error) {
    log.warn("[runner] process-job scope unavailable: %s", errorMessage(error));
    return { runtimeIdentityClaims, turn };
  }
}

function refusal(error: unknown): RunnerRefusal {
  const message = errorMessage(error);
  log.error("[runner] %s", redactSecrets(error instanceof Error ? (error.stack ?? message) : message));
  // The page has its own words for a missing engine.
  if (message === "OPENCODE_NOT_READY") return { runner: null, error: message };
  // An empty message or a code such as "NO_PROJECT" is put into words by `sanitizeError`. Other
  // messages, like "OPENCODE_CONFIG_INVALID:no model selected", are passed on with only their
  // secrets blanked.
  const isCode = !message || /^(?:RUNNER|AGENT|NO)_/.test(message);
  const detail = isCode ? sanitizeError(message) : redactSecrets(message);
  return { runner: null, error: "RUNNER_ERROR", detail };
}
