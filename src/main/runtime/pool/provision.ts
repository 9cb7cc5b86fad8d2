/*
 * Gathers, in one synchronous pass, the options with which an engine runner is started or renewed,
 * and returns either them or an error code with a reason to log. Control runs from the persona
 * through mode, environment, identity and grade to the engine's configuration, and ends early when
 * the persona is blank or the configuration invalid. Only then are the fingerprints compared with
 * those the runner has, the guide written and the options put together. The engine's environment
 * leaves as a function, to be built by whoever needs it. Nothing is kept between calls: what the
 * runner had comes in with the request.
 */
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { documentTextsDir, type ProductEnvironment, userDataPath } from "../../config/index.ts";
import { learnedSkillsInboxDir } from "../../memory/index.ts";
import { getActivePermissionMode } from "../../preferences/index.ts";
import type { RuntimeIdentityConfig } from "../../runtime-identity/index.ts";
import { installedSkillsDir } from "../../skills/index.ts";
import {
  browserOutputDir,
  buildSharedBaseConfig,
  configFingerprints,
  type EngineConfigResult,
  engineOutputDir,
  modelConfigDiagnostics,
  searchPathsNow,
} from "../config/index.ts";
import { ensureCommandLauncher } from "../confinement/index.ts";
import type { RunnerSpawnOptions } from "../runner/index.ts";
import { buildEngineEnvironment } from "./engine-environment.ts";
import { enginePluginPath, enginePluginPaths } from "./engine-plugins.ts";
import { buildToolServers } from "./engine-tools.ts";
import { buildGuidance, buildSubagentPrompt, hasShortToolNames, withToolNames } from "./guidance.ts";
import { smallWindowOf } from "./small-window.ts";
import type { ProvisionServices, RunnerExtraOptions } from "./types.ts";

const log = getLogger("runner-pool");

/** What a runner is made ready for. */
export interface ProvisionRequest {
  /**
   * Handed to the identity service and the guide only. `engineConfig` and `buildEngineEnvironment`
   * don't get it: a configuration that named the conversation would differ from all others, and no
   * engine could be shared.
   */
  readonly sessionId: string;
  readonly cwd: string;
  readonly agentCommand: string;
  readonly extra: RunnerExtraOptions;
  /** What the runner has so far. */
  readonly present: RunnerSpawnOptions | null;
}

/**
 * The pool throws `error` as a code to its caller, and logs `reason` when it goes on with the
 * runner's earlier options instead.
 */
export type ProvisionResult =
  | { readonly ok: true; readonly options: RunnerSpawnOptions }
  | { readonly ok: false; readonly error: string; readonly reason: string };

/**
 * Turns the state of this moment into what a runner needs: settings, tool servers, guide and environment. The
 * engine's configuration and environment hold nothing of the conversation, so that equal settings share an engine.
 */
export function provisionRunner(request: ProvisionRequest, services: ProvisionServices): ProvisionResult {
  const { sessionId, cwd, agentCommand, extra, present } = request;
  const basePrompt = basePersona(services);
  // `basePersona` catches what the service throws, so a failed persona and a blank one both end
  // here, before identity, configuration or guide are asked for.
  if (!basePrompt.trim()) {
    const error = "TOVIX_BASE_PERSONA_UNAVAILABLE";
    return { ok: false, error, reason: "opencode base persona unavailable" };
  }
  // The conversation's own mode goes before the global one. The result is laid over `extra` for
  // the identity below, so that identity and options carry the same mode.
  const permissionMode = extra.permissionMode ?? getActivePermissionMode();
  // Grade, window size, tool names and the engine's environment all derive from this one value, so
  // they describe the same model. The active environment is resolved only when the execution
  // brings none.
  const tovixEnv = extra.modelExecution?.env ?? services.resolveTovixEnv();
  const runtimeIdentity = services.buildOpencodeRuntimeIdentityConfig(sessionId, cwd, {
    ...extra,
    permissionMode,
  });
  const grade = capabilityGrade(tovixEnv);
  const config = engineConfig({ basePrompt, tovixEnv, runtimeIdentity, grade, extra }, services);
  if (!config.ok) {
    // A reason of nothing but blanks becomes UNKNOWN, so the code reads
    // `OPENCODE_CONFIG_INVALID:UNKNOWN` and doesn't end in a bare colon.
    const reason = config.reason.trim() || "UNKNOWN";
    return {
      ok: false,
      error: `OPENCODE_CONFIG_INVALID:${reason}`,
      reason: `opencode config invalid (${reason})`,
    };
  }
  // A new runner has no present options, so its first configuration is logged. After that only a
  // changed model fingerprint is, which holds as long as the caller passes the runner's current
  // options as `present`.
  const fingerprints = configFingerprints(config.configContent);
  // Every send comes here, and waits for what is logged.
  if (present?.modelConfigFingerprint !== fingerprints.modelConfigFingerprint)
    logModelConfig(config, fingerprints.modelConfigFingerprint);
  const guide = buildGuidance(sessionId, extra, { env: tovixEnv, grade }, services);
  // Without a runtime identity nothing else here hands on the turn's scope token, so the guide has
  // to. With an identity, or without a token, this is falsy and the guide stays as it was built.
  const uncarriedToken = !runtimeIdentity && extra.turn?.scopeToken;
  return {
    ok: true,
    options: {
      ...(extra.turn && { turn: extra.turn }),
      agentCommand,
      permissionMode,
      model: { ...config.model },
      modelRouteAudit: { ...config.diagnostics.modelRoute },
      ...fingerprints,
      // Built anew at each call, from the values captured here. Warming up calls it as well, so it
      // must not count on being called just once.
      buildEnv: () => buildEngineEnvironment({ tovixEnv, grade, runtimeIdentity, basePrompt }, services),
      searchPaths: searchPaths(services),
      opencodeConfig: config.configContent,
      readableFolders: [
        installedSkillsDir(),
        documentTextsDir(),
        browserOutputDir(),
        userDataPath(OPEN_DATA.offlineBrowserOutput),
        learnedSkillsInboxDir(),
        engineOutputDir(),
      ],
      ...(extra.activeSkillIds && { activeSkillIds: extra.activeSkillIds }),
      skillInbox: learnedSkillsInboxDir(),
      guidance: uncarriedToken
        ? `${guide}\n\n${services.buildProcessJobTurnGuidance(uncarriedToken)}`
        : guide,
      runtimeIdentity,
      resumeSessionId: extra.resumeSessionId ?? null,
    },
  };
}

/**
 * A failure is logged and the runner is made ready all the same, unlike a failure of the persona
 * below, which refuses it.
 */
function searchPaths(services: ProvisionServices): string {
  try {
    return searchPathsNow(services);
  } catch (error) {
    log.warn("search paths unknown: %s", errorMessage(error));
    return "";
  }
}

function basePersona(services: ProvisionServices): string {
  try {
    return services.buildAgentBasePersona();
  } catch (error) {
    log.warn("opencode base persona unavailable: %s", errorMessage(error));
    return "";
  }
}

/** What a probe found out about the model. Only "lite" changes anything. */
function capabilityGrade(tovixEnv: ProductEnvironment): string {
  // Exactly "0" in the process's own environment turns grading off. A model graded "lite" then
  // keeps its sub-agents, unless its window is small.
  if (process.env.TOVIX_ENABLE_CAPABILITY_GRADING === "0") return "";
  return tovixEnv.TOVIX_MODEL_CAPABILITY_GRADE ?? "";
}

interface ConfigParts {
  readonly basePrompt: string;
  readonly tovixEnv: ProductEnvironment;
  readonly runtimeIdentity: RuntimeIdentityConfig | null;
  readonly grade: string;
  readonly extra: RunnerExtraOptions;
}

/**
 * Prompts and tool servers take their naming from the same environment, by `withToolNames` and
 * `hasShortToolNames`. Changed on one side only, the prompts would speak of tools by names that
 * the servers don't use.
 */
function engineConfig(
  { basePrompt, tovixEnv, runtimeIdentity, grade, extra }: ConfigParts,
  services: ProvisionServices,
): EngineConfigResult {
  // The set below keeps `task` from being listed twice: `["bash", "task"]` with a "lite" grade
  // stays these two names, and `["bash"]` becomes both. With neither a weak model nor a small
  // window the caller's list passes through as it is.
  const disallowed = extra.disallowedTools ?? [];
  const smallWindow = smallWindowOf(tovixEnv);
  return buildSharedBaseConfig(
    {
      tovixEnv,
      mcpServers: buildToolServers(
        {
          activeSkillIds: extra.activeSkillIds ?? [],
          runtimeIdentity,
          shortNames: hasShortToolNames(tovixEnv),
          smallWindow,
        },
        services,
      ),
      toolGatePath: enginePluginPath("tool-gate"),
      commandLauncher: ensureCommandLauncher(),
      pluginPaths: enginePluginPaths(),
      // A weak model loses itself in sub-agents, and a small window in what they report.
      disallowedTools: grade === "lite" || smallWindow ? [...new Set([...disallowed, "task"])] : disallowed,
      engineLimits: extra.engineLimits,
      basePrompt: withToolNames(basePrompt, tovixEnv),
      subagentPrompt: withToolNames(buildSubagentPrompt(services), tovixEnv),
      ...(extra.modelPool && { modelPool: extra.modelPool }),
      ...(extra.modelExecution && { modelProfile: extra.modelExecution.model }),
    },
    services,
  );
}

/**
 * Writes up to two lines, the chosen route and what the finished configuration says of the model.
 * Both carry the fingerprint as `fp`, by which they can be matched. Values that are missing show
 * as "-".
 */
function logModelConfig(
  { diagnostics, configContent }: Extract<EngineConfigResult, { ok: true }>,
  fingerprint: string,
): void {
  const { route, provider, baseUrl, keyKind } = diagnostics.modelRoute;
  log.info(
    "model route audit: route=%s provider=%s baseUrl=%s key=%s fp=%s",
    ...[route, provider, baseUrl, keyKind, fingerprint].map((value) => value || "-"),
  );
  const audit = modelConfigDiagnostics(configContent);
  if (!audit) return;
  log.info(
    "opencode model config audit: fp=%s model=%s provider=%s providerOptions=%s modelOptions=%s",
    ...[fingerprint, audit.model, audit.provider, audit.providerOptions, audit.modelOptions].map(
      (value) => value || "-",
    ),
  );
}
