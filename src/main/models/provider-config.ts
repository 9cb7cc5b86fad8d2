import type { ProductEnvironment } from "../config/index.ts";
import { answerTokens, tokenLimit, windowOf } from "./context-window.ts";
import { seesPicturesBy } from "./product-environment.ts";
import {
  anthropicUrl,
  detectProtocol,
  normalizeModelIdForProtocol,
  openaiUrl,
  parseBodyOverlay,
  resolveOpencodeProviderSpec,
} from "./protocols.ts";
import { classifyModelRoute } from "./route-audit.ts";
import type {
  ModelConfigFailure,
  ModelConfigOptions,
  ModelConfigResult,
  ModelConfigServices,
  ModelConfigSuccess,
  ModelProfile,
  ModelProtocol,
  ModelReference,
  ModelTiers,
  PoolModel,
} from "./types.ts";

const ENGINE_CONFIG_SCHEMA = "https://opencode.ai/config.json";

type ProviderBlock = Readonly<Record<string, unknown>>;

interface ProviderConfig extends Omit<ModelConfigSuccess, "configContent"> {
  readonly provider: ProviderBlock;
}

/** Turns the model settings into the engine's provider configuration. Never throws: a failure says its reason. */
export function resolveOpencodeModelConfig(
  env: ProductEnvironment,
  options: ModelConfigOptions,
  services: ModelConfigServices,
): ModelConfigResult {
  const resolved = resolveProvider(env, options, services);
  if (!resolved.ok) return resolved;
  const { provider, ...result } = resolved;
  const { providerID, modelID } = result.model;
  const providers = {
    [providerID]: provider,
    ...poolProviders(options.modelPool ?? [], providerID, services),
  };
  const document = {
    $schema: ENGINE_CONFIG_SCHEMA,
    model: `${providerID}/${modelID}`,
    provider: providers,
  };
  return { ...result, configContent: JSON.stringify(document) };
}

/** How the engine would name the model of these settings. Null when it could not be set up for them. */
export function resolveModelReference(env: ProductEnvironment): ModelReference | null {
  return resolveProvider(env, {}, { getCurrentOrganizationId: () => "" }).model;
}

function resolveProvider(
  env: ProductEnvironment,
  { modelPool = [], modelProfile }: ModelConfigOptions,
  services: ModelConfigServices,
): ProviderConfig | ModelConfigFailure {
  const gatewayUrl = env.TOVIX_OPENCODE_BASE_URL || env.TOVIX_API_BASE_URL || "";
  const token = env.TOVIX_OPENCODE_API_KEY || env.TOVIX_API_KEY || "";
  const requestedModel = env.TOVIX_OPENCODE_MODEL || env.TOVIX_MODEL || "";
  const protocol = detectProtocol(gatewayUrl, env);
  const modelID = normalizeModelIdForProtocol(requestedModel, protocol);
  const modelRoute = classifyModelRoute(env);
  const overlay = parseBodyOverlay(env.TOVIX_OPENCODE_BODY_OVERLAY_JSON);

  const refuse = (reason: string, baseUrl = gatewayUrl): ModelConfigFailure => ({
    ok: false,
    reason,
    model: null,
    tiers: null,
    configContent: null,
    baseUrl,
    diagnostics: { modelRoute },
  });
  if (!modelID) return refuse("no model selected (TOVIX_MODEL missing)", "");
  if (!overlay.ok) return refuse(overlay.error);
  if (gatewayUrl.trim().startsWith("/")) {
    return refuse(
      `gateway base URL is a relative managed path (${gatewayUrl}); Tovix runtime needs an absolute URL`,
    );
  }

  const { providerID, npm } = resolveOpencodeProviderSpec(env, protocol);
  const baseUrl = protocol === "anthropic" ? anthropicUrl(gatewayUrl) : openaiUrl(gatewayUrl);
  const contextWindowTokens = windowOf(env);
  const maxOutputTokens = tokenLimit(env.TOVIX_MAX_OUTPUT_TOKENS);
  const sameGateway = modelPool
    .filter((entry) => typeof entry === "string")
    .map((id) => normalizeModelIdForProtocol(id, protocol))
    .filter((id) => id !== "");
  const registeredModelIds = [...new Set([modelID, ...sameGateway])];
  const everyModel = protocol === "openai" && overlay.body ? { options: overlay.body } : {};
  const selectedModel = {
    ...everyModel,
    // The engine wants both limits or none, and reads 0 as unknown.
    ...((contextWindowTokens || maxOutputTokens) && {
      limit: {
        context: contextWindowTokens ?? 0,
        output: answerTokens(contextWindowTokens, maxOutputTokens) ?? 0,
      },
    }),
    ...describeCapabilities(modelProfile?.capabilities ?? (seesPicturesBy(env) ? { vision: true } : null)),
  };

  return {
    ok: true,
    model: { providerID, modelID, contextWindowTokens, maxOutputTokens },
    tiers: { main: modelID, opus: modelID, sonnet: modelID, haiku: modelID, subagent: modelID },
    baseUrl,
    protocol,
    diagnostics: {
      modelRoute,
      subagentModel: modelID,
      subagentModelSource: "TOVIX_MODEL_FORCED_MAIN",
      subagentUsesMainModel: true,
      requestedModel,
      forcedModel: modelID === requestedModel ? "" : modelID,
      opencodeProviderID: providerID,
      opencodeProviderNpm: npm,
      forcedMainModelForAllTiers: true,
      registeredModelIds,
      ignoredTierModels: ignoredTiers(env),
    },
    provider: {
      npm,
      name: "Tovix",
      options: providerOptions(baseUrl, protocol, token, services),
      models: Object.fromEntries(
        registeredModelIds.map((id) => [id, id === modelID ? selectedModel : everyModel]),
      ),
    },
  };
}

/** Models with a connection of their own. One whose settings resolve to something else is left out. */
function poolProviders(
  pool: readonly PoolModel[],
  gatewayProviderID: string,
  services: ModelConfigServices,
): Record<string, ProviderBlock> {
  const providers = new Map<string, ProviderBlock>();
  for (const entry of pool) {
    if (typeof entry === "string" || !entry.env || entry.providerID === gatewayProviderID) continue;
    const resolved = resolveProvider(entry.env, { modelProfile: entry }, services);
    if (!resolved.ok) continue;
    const { providerID, modelID } = resolved.model;
    if (providerID === entry.providerID && modelID === entry.modelID)
      providers.set(providerID, resolved.provider);
  }
  return Object.fromEntries(providers);
}

function providerOptions(
  baseURL: string,
  protocol: ModelProtocol,
  token: string,
  services: ModelConfigServices,
): ProviderBlock {
  return {
    ...(baseURL && { baseURL }),
    // Some gateways end a stream with a chunk of usage alone, which the engine's adapter takes for an error.
    ...(protocol === "openai" && { includeUsage: false }),
    ...(token && {
      apiKey: token,
      // The adapters send the key in their own ways; this header serves gateways that want the other one.
      headers: { Authorization: `Bearer ${token}`, ...organizationHeader(services) },
    }),
  };
}

function organizationHeader(services: ModelConfigServices): Record<string, string> {
  try {
    const organization = services.getCurrentOrganizationId();
    return organization ? { "x-tovix-organization-id": organization } : {};
  } catch {
    // An account that cannot be read means the personal pool.
    return {};
  }
}

function describeCapabilities(capabilities: ModelProfile["capabilities"] | null): object {
  if (!capabilities) return {};
  const input = ["text"];
  if (capabilities.vision === true) input.push("image");
  if (capabilities.filePartMimes?.includes("application/pdf")) input.push("pdf");
  return { tool_call: capabilities.toolCall !== false, modalities: { input, output: ["text"] } };
}

/** A conversation runs on the model that its user chose, sub-agents, titles and summaries included. */
function ignoredTiers(env: ProductEnvironment): Omit<ModelTiers, "main"> {
  return {
    opus: env.TOVIX_MODEL_OPUS ?? "",
    sonnet: env.TOVIX_MODEL_SONNET ?? "",
    haiku: env.TOVIX_MODEL_HAIKU ?? "",
    subagent: env.TOVIX_SUBAGENT_MODEL ?? "",
  };
}
