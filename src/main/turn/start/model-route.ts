import type { Attachment } from "../../../shared/records/index.ts";
import type { Stored } from "../../../shared/values/index.ts";
import { recordOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { ModelRoute, ModelServices } from "../../models/index.ts";
import { inUserLanguage } from "../../preferences/index.ts";
import type { ModelRouteTrace, TurnServices, TurnStartOptions, TurnStartRefusal } from "../model/index.ts";

const log = getLogger("turn-orchestrator");

/** Tokens of a turn besides the user's text and what the engine keeps of the conversation. */
const PROMPT_OVERHEAD_TOKENS = 4096;

const SNAPSHOT_UNAVAILABLE = "MODEL_SNAPSHOT_UNAVAILABLE";

const FAILURE_DETAILS: Readonly<Record<string, string>> = {
  INVALID_MODEL_SELECTION: "所选模型当前不可用，请在输入框旁重新选择模型。",
  NO_ELIGIBLE_MODEL: "自动候选中没有可用模型，请重新勾选或恢复推荐。",
  MODEL_SELECTION_READ_FAILED: "模型选择设置读取失败，未更换模型，请重启后重试。",
  [SNAPSHOT_UNAVAILABLE]: "无法读取原任务的模型记录，未更换模型，请稍后重试。",
  MODEL_CATALOG_STALE: "模型配置暂未续期成功，未更换模型，请稍后重试。",
};
const OTHER_FAILURE_DETAIL = "当前没有可用模型，请刷新模型目录后重试。";

export interface ModelQuestion {
  readonly options: TurnStartOptions;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly sessionId: string;
}

type RouteServices = Pick<TurnServices, "sessionManager" | "models" | "context">;

/**
 * Chooses the model of a turn. A turn that mends or continues another one gets that one's model, or none. What the
 * user asks for again goes to the model that is chosen now: the first one may be why they ask. A job's wake-up goes on
 * with it too when its own is gone: it may come days later, and it would wait unseen at the head of the queue, with
 * every message of the user behind it.
 */
export async function resolveTurnModel(
  services: RouteServices,
  question: ModelQuestion,
): Promise<ModelRoute> {
  const { options } = question;
  const chosenNow = { ...question, options: { ...options, sourceTurnId: null } };
  const isAskedAgain = options.repeatedTurnId && !options.recovery && !options.rescueAttempt;
  if (isAskedAgain) return routeBySource(services, chosenNow);
  const route = await routeBySource(services, question);
  return route.ok || options.queueOrigin !== "long_task" ? route : routeBySource(services, chosenNow);
}

async function routeBySource(
  services: RouteServices,
  { options, text, files, sessionId }: ModelQuestion,
): Promise<ModelRoute> {
  let receipt: Stored<ModelRouteTrace> | null;
  try {
    receipt = readModelReceipt(services, sessionId, options.sourceTurnId);
  } catch (error) {
    log.warn("model of the source turn not readable: %s", errorMessage(error));
    return { ok: false, error: SNAPSHOT_UNAVAILABLE };
  }
  const promptTokens = services.context.estimateTokensForText(text, {}).tokens + PROMPT_OVERHEAD_TOKENS;
  const route = await services.models.resolveTurnModel({
    selection: recordOf(receipt?.selection) ?? options.modelSelection ?? null,
    pinnedModelId: textOf(receipt?.selectionId),
    text,
    files,
    sessionId,
    requirements: {
      tools: true,
      contextTokens: retainedTokens(services, sessionId) + promptTokens,
      allowContextMaintenance: true,
    },
  });
  return route.ok && receipt && !isReceiptOf(services.models, receipt, route)
    ? { ok: false, error: SNAPSHOT_UNAVAILABLE }
    : route;
}

function readModelReceipt(
  { sessionManager }: Pick<TurnServices, "sessionManager">,
  sessionId: string,
  sourceTurnId: string | null | undefined,
): Stored<ModelRouteTrace> | null {
  if (!sourceTurnId) return null;
  return recordOf(sessionManager.turns.getTurnInputByTurnId(sessionId, sourceTurnId)?.metadata.modelRoute);
}

function retainedTokens({ context }: Pick<TurnServices, "context">, sessionId: string): number {
  try {
    return context.readSessionSummary(sessionId)?.retainedContextTokens ?? 0;
  } catch {
    // Only a hint for the choice: a model with a smaller context still works, with more maintenance.
    return 0;
  }
}

function isReceiptOf(
  models: ModelServices,
  receipt: Stored<ModelRouteTrace>,
  { model }: ModelRoute,
): boolean {
  const modelId = textOf(receipt.modelId);
  if (!modelId) return true;
  if (model?.modelID !== modelId) return false;
  const providerId = textOf(receipt.providerId);
  return !providerId || providerId === model.providerID || models.matchesLegacyModelReceipt(receipt, model);
}

export function modelRouteFailure({ error = "NO_MODEL_AVAILABLE" }: ModelRoute): TurnStartRefusal {
  const detail = inUserLanguage(FAILURE_DETAILS[error] ?? OTHER_FAILURE_DETAIL, { code: error });
  return { ok: false, error, detail };
}

/** Whether images may reach the engine as images. Without a routed model the active preset's answer counts. */
export function allowImageFileParts(models: ModelServices, { model }: ModelRoute): boolean {
  if (model) return model.capabilities?.vision === true;
  try {
    return models.activePresetSupportsVision();
  } catch {
    return false;
  }
}

export function routeTrace({ mode, reason, model, selection }: ModelRoute): ModelRouteTrace {
  return {
    identityVersion: 2,
    mode: mode || "auto",
    reason: reason || "legacy_active_model",
    modelId: model?.modelID ?? "",
    providerId: model?.providerID ?? "",
    selectionId: model?.id ?? "",
    selection: selection ?? null,
    label: model?.label ?? "",
  };
}

/** What the ledger keeps of the route, so that a repetition finds the model again. */
export function routeMetadata(route: ModelRoute): { modelRoute?: ModelRouteTrace } {
  return route.model ? { modelRoute: routeTrace(route) } : {};
}
