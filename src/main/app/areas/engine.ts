/*
 * Builds the engine host and lends it functions of the other areas, so that the runtime need not
 * know them. Turns and the folder keeper stand above the engine and are handed in afterwards;
 * until then the closures that need them answer with neutral values. A background warm-up prepares
 * the engine for the active conversation once the window is open. At the stop the runners end
 * first and the shared server after them.
 */
import { withinTime } from "../../../shared/time-limit/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { opencodeSharedDir, resolveOpencodeCommand } from "../../config/index.ts";
import {
  markSessionCompacted,
  markSessionCompactionFailed,
  writeCompactionMemoryFile,
} from "../../context/index.ts";
import { stageLargeInputText } from "../../documents/index.ts";
import { resolveContextBudget } from "../../engine-text/index.ts";
import {
  askForRulings,
  assessWorkspaceWrite,
  fewAtOnce,
  findSecretMarks,
  HarmlessValues,
} from "../../evidence/index.ts";
import { isArchiveFilePath, resolveLiveFilePath } from "../../files/index.ts";
import { rulesInForce } from "../../memory/index.ts";
import { askModel, directConnectionOf } from "../../models/index.ts";
import {
  appendProcessJobProtocolGuidance,
  buildProcessJobTurnGuidance,
  ensureLongTaskSecret,
  issueTurnScopeToken,
} from "../../process-jobs/index.ts";
import {
  createEngineHost,
  type EngineHost,
  type EngineHostOptions,
  endLeftoverServers,
  type FolderKeeper,
  resetSharedServer,
} from "../../runtime/index.ts";
import {
  buildOpencodeRuntimeIdentityConfig,
  grantOpencodeRuntimeIdentity,
  revokeOpencodeRuntimeIdentity,
} from "../../runtime-identity/index.ts";
import { runtimeLocations } from "../../runtime-packs/index.ts";
import { workspaceAccessCheck } from "../../support/index.ts";
import { NOTHING_UNSENT } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import { askAboutWorkspace } from "../ask-about-workspace.ts";
import type { CharacterDraftsArea } from "./character-drafts.ts";
import type { ConnectorsArea } from "./connectors.ts";
import type { HooksArea } from "./hooks.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";
import type { SkillsArea } from "./skills.ts";
import type { UsageArea } from "./usage.ts";

/** Whether the agent engine was found when the application started. */
export type AgentBootstrap =
  { ok: true; mode: "opencode"; cliPath: string } | { ok: false; error: "OPENCODE_ENGINE_MISSING" };

/**
 * Optional for the host, but required here, so that whoever connects the turns cannot leave one
 * out.
 */
type TurnsOfEngine = Required<Pick<EngineHostOptions, "bindRunner" | "isOpenTurn">>;

export interface EngineArea {
  readonly engine: EngineHost;
  readonly agentBootstrap: AgentBootstrap;
  /** Gets the engine ready, in the background, for the first message of the conversation on show. */
  warmUpEngine(): void;
  /** The turns stand above the engine: they say here that they follow each runner which is made ready. */
  connectEngine(turns: TurnsOfEngine, keeper: FolderKeeper): void;
}

const log = getLogger("engine");
/**
 * The signed configuration decides the engine's tools, so for one that starts before it has come the first turn starts another.
 * A service that does not answer must not keep the engine from starting before that turn.
 */
const CONFIG_WAIT_MS = 5000;

export function wireEngine(
  app: Application &
    CharacterDraftsArea &
    ConnectorsArea &
    HooksArea &
    ModelsArea &
    ProjectsArea &
    ServiceArea &
    SessionsArea &
    UsageArea &
    SkillsArea,
): EngineArea {
  const { shell, lifeCycle, projects, sessions } = app;
  const agentBootstrap = findEngine();
  // Not awaited: the wiring goes on while servers left from an earlier run are ended.
  void endLeftoverServers(opencodeSharedDir());
  // Both are read through closures at each call. Passing their present values to the host would
  // leave it with undefined for good.
  let turns: TurnsOfEngine | undefined;
  let keeper: FolderKeeper | undefined;
  const ask = (sessionId: string, question: Parameters<typeof askModel>[1]) =>
    askModel(app.models.environmentOf(sessionId), question);
  // Only the rulings go through this wrapper. The search for secrets uses the plain function, so
  // neither has to wait for the other's questions here.
  const askOfCards = fewAtOnce(ask);
  // One instance serves all conversations, which is why the model's name is passed with the values
  // to be judged.
  const harmless = new HarmlessValues();
  const engine = createEngineHost({
    sessions,
    projects,
    // A runner made ready before the turns are connected is passed over silently and not bound
    // later by this code.
    bindRunner: (runner) => turns?.bindRunner(runner),
    isOpenTurn: (sessionId, turnId) => turns?.isOpenTurn(sessionId, turnId) ?? false,
    neighbours: {
      ...app.connectors,
      ...app.service,
      ...app.models,
      resolveContextBudget,
      assembleCharacterWorldsBrokerBlock: () => app.characterDrafts.assembleCharacterWorldsBrokerBlock(),
      changedCardOf: (revisionId) => app.characterDrafts.changedCardOf(revisionId),
      compactionMemory: { markSessionCompacted, markSessionCompactionFailed, writeCompactionMemoryFile },
      hooks: app.hooks,
      usage: app.usage,
      getPublicHookEnv: app.getPublicHookEnv,
      ...app.skills.services,
      ...runtimeLocations,
      stageLargeInputText,
      workspaceAccessCheck,
      keeper: {
        // These defaults hold until the keeper is connected: nothing unkept, nothing held, and
        // copying is allowed. They let a runner work without a keeper instead of failing.
        findUnkept: async (folder) => keeper?.findUnkept(folder) ?? { files: [], held: new Set() },
        findUnsent: async (...command) => keeper?.findUnsent(...command) ?? NOTHING_UNSENT,
        copyHeld: async (...files) => keeper?.copyHeld(...files),
        copyEarlier: async (...file) => keeper?.copyEarlier(...file) ?? { allow: true },
        // The answer is itself a function that resolves to a text. The default has the same shape,
        // so callers can call it without a check.
        holdUnkept: async (...files) => keeper?.holdUnkept(...files) ?? (async () => ""),
        describeLossSince: async (...loss) => keeper?.describeLossSince(...loss) ?? "",
        hasTurnWritten: (...file) => keeper?.hasTurnWritten(...file) ?? false,
      },
      grantStore: {
        // Grants live in the session's record, so they are read from there each time and no second
        // copy can fall behind.
        read: (sessionId) => sessions.findById(sessionId)?.permissionGrants,
        write: (sessionId, grants) => void sessions.setPermissionGrants(sessionId, grants),
      },
      assessWorkspaceWrite,
      askYesOrNo: (...question) => askForRulings({ ask: askOfCards }, ...question),
      // An unknown conversation, or one without a project, asks for the rules of the empty project
      // id.
      rulesOf: (sessionId) => rulesInForce(sessions.findById(sessionId)?.projectId ?? ""),
      userTextsOf: (sessionId) => sessions.getUserTexts(sessionId),
      // The engine names its own session here, while the pool is keyed by the application's ids.
      // The runner is therefore found by comparing the engine id of each one in the pool.
      findSecrets: async (engineSessionId, read, signal) => {
        const runners = engine.pool.getSessionIds().map((id) => engine.pool.get(id));
        const runner = runners.find((each) => each?.agentResumeId === engineSessionId);
        // Where the runner shows secrets for this question, the result is an empty list and no
        // model is asked.
        if (runner?.showsSecrets(read.question)) return [];
        // Without a matching runner the search still goes on, with an empty conversation id for
        // the model's environment.
        const sessionId = runner?.sessionId ?? "";
        const { model } = directConnectionOf(app.models.environmentOf(sessionId));
        // The search is passed as a function, so it costs a model call only if the judge runs it.
        return harmless.judge(model, read.values, () => findSecretMarks({ ask }, sessionId, read, signal));
      },
      buildOpencodeRuntimeIdentityConfig,
      grantOpencodeRuntimeIdentity,
      revokeOpencodeRuntimeIdentity,
      ensureLongTaskSecret,
      appendProcessJobProtocolGuidance,
      buildProcessJobTurnGuidance,
      issueTurnScopeToken,
      prompt: { resolveLiveFilePath, isArchiveFilePath },
      // Not a "no": that would be kept, and the user never asked.
      askAboutWorkspace: async (review) =>
        app.isWindowless() ? null : askAboutWorkspace(shell.dialogs, review),
    },
  });
  // Called only after the host is complete, since the pool works with the neighbours given above.
  engine.pool.prepare();

  const warmUp = async () => {
    // The three waits run side by side, so the configuration adds no time to a slower one. A
    // refresh that takes 2,000 ms holds the warm-up that long, one that hangs holds it for 5,000.
    const configured = withinTime(app.firstConfigRefresh, CONFIG_WAIT_MS, () => null);
    await Promise.all([app.models.openKeys(), engine.pool.findSearchPath(), configured]);
    // Read after the waits, so the engine is warmed for the conversation open now and not for the
    // one open when the wait began.
    const active = sessions.getActive();
    // An engine that starts after the engines were stopped would outlive the application.
    if (active && agentBootstrap.ok && !lifeCycle.isStopping) await engine.warmUpSession(active.id);
  };
  // Nobody awaits the warm-up, so a failure must be caught here or it would become an unhandled
  // rejection. It leaves a warning in the log.
  const warmUpEngine = () => void warmUp().catch((error) => log.warn(errorMessage(error)));
  lifeCycle.when("windowOpen", "engine warm-up", warmUpEngine);
  lifeCycle.onStop("engines", resetSharedServer);
  // Registered after the shared server's reset and so run before it: runners are ended while the
  // server they talk to is still there.
  lifeCycle.onStop("runners", () => engine.pool.terminateAll());
  return {
    engine,
    agentBootstrap,
    warmUpEngine,
    // Has to be called before the first runner is made ready. The closures above pick up both
    // values from their next call on.
    connectEngine(builtTurns, builtKeeper) {
      turns = builtTurns;
      keeper = builtKeeper;
    },
  };
}

/** A missing engine does not stop the start: the page says what is wrong. */
function findEngine(): AgentBootstrap {
  // Looked up once while wiring. If the command is missing, the warm-up stays off until the
  // application starts again.
  const cliPath = resolveOpencodeCommand();
  if (!cliPath) {
    log.error("OPENCODE_ENGINE_MISSING");
    return { ok: false, error: "OPENCODE_ENGINE_MISSING" };
  }
  log.info("opencode", cliPath);
  return { ok: true, mode: "opencode", cliPath };
}
