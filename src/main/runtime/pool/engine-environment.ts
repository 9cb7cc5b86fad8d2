import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";
import type { ProductEnvironment } from "../../config/index.ts";
import { compactionMemoryDir } from "../../context/index.ts";
import { windowOf } from "../../models/index.ts";
import type { RuntimeIdentityConfig } from "../../runtime-identity/index.ts";
import { buildAgentSpawnEnv, buildFallbackSpawnEnv } from "../config/index.ts";
import { smallWindowOf } from "./small-window.ts";
import type { ProvisionServices } from "./types.ts";

const log = getLogger("runner-pool");

/** The longest guide that a weak model still follows. */
const LITE_GUIDE_CHARS = 8000;
/** The engine counts roughly; what it may send must fit all the same. */
const CONTEXT_MARGIN = 0.85;

interface EnvironmentOptions {
  readonly tovixEnv: ProductEnvironment;
  readonly grade: string;
  readonly runtimeIdentity: RuntimeIdentityConfig | null;
  /** In the language of the guide. */
  readonly basePrompt: string;
}

/** The engine's own note on folder, system and date. It and the base prompt stand before the guide in one text. */
const ENGINE_NOTE_CHARS = 1200;
const LEAST_GUIDE_CHARS = 1000;

/** The complete environment of the engine and its children, with what the engine's plug-ins read. */
export function buildEngineEnvironment(
  { tovixEnv, grade, runtimeIdentity, basePrompt }: EnvironmentOptions,
  services: ProvisionServices,
): Record<string, string> {
  const { TOVIX_MODEL_CAPABILITY_GRADE: _ungraded, ...env } = spawnEnvironment(tovixEnv, services);
  const registry = env.npm_config_registry || packageRegistry(process.env);
  const smallWindow = smallWindowOf(tovixEnv);
  const probed = Number(tovixEnv.TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS);
  const guideLimits = [
    probed > 0 ? Math.max(LEAST_GUIDE_CHARS, probed - basePrompt.length - ENGINE_NOTE_CHARS) : 0,
    grade === "lite" ? LITE_GUIDE_CHARS : 0,
    smallWindow?.guideChars(basePrompt) ?? 0,
  ].filter((limit) => limit > 0);
  const contextBudget = contextTokenBudget(tovixEnv, env.TOVIX_CONTEXT_TOKEN_BUDGET, services);
  return {
    ...env,
    ...(runtimeIdentity && {
      TOVIX_RUNTIME_IDENTITY_V1: "1",
      TOVIX_RUNTIME_IDENTITY_REGISTRY: runtimeIdentity.registryPath,
    }),
    ...services.getPublicHookEnv(),
    ...(grade && { TOVIX_MODEL_CAPABILITY_GRADE: grade }),
    ...(guideLimits.length > 0 && {
      TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS: String(Math.min(...guideLimits)),
    }),
    ...(registry && { npm_config_registry: registry }),
    TOVIX_COMPACTION_MEMORY_DIR: compactionMemoryDir(),
    ...(contextBudget && { TOVIX_CONTEXT_TOKEN_BUDGET: contextBudget }),
  };
}

function spawnEnvironment(tovixEnv: ProductEnvironment, services: ProvisionServices): Record<string, string> {
  try {
    return buildAgentSpawnEnv(services, tovixEnv);
  } catch (error) {
    log.warn("engine environment reduced: %s", redactSecrets(errorMessage(error)));
    return buildFallbackSpawnEnv(tovixEnv);
  }
}

/**
 * Where the engine gets the language servers that it installs on demand. Only what the user has set: such code is
 * run, so no registry is built in.
 */
function packageRegistry(env: NodeJS.ProcessEnv): string | undefined {
  if (env.TOVIX_NPM_REGISTRY === "off") return undefined;
  return env.npm_config_registry || env.NPM_CONFIG_REGISTRY || env.TOVIX_NPM_REGISTRY;
}

/** How much of a conversation the engine may send at once. A smaller budget that is set already stays. */
function contextTokenBudget(
  tovixEnv: ProductEnvironment,
  given: string | undefined,
  services: ProvisionServices,
): string | undefined {
  try {
    const contextWindowTokens = windowOf(tovixEnv);
    const { usableInputTokens } = services.resolveContextBudget(
      contextWindowTokens ? { contextWindowTokens } : {},
    );
    const budget =
      smallWindowOf(tovixEnv)?.conversationTokens ?? Math.floor(usableInputTokens * CONTEXT_MARGIN);
    return budget > 0 ? String(Math.min(budget, Number(given) || budget)) : given;
  } catch (error) {
    log.warn("no context budget for the engine: %s", errorMessage(error));
    return given;
  }
}
