import { firstText, numberOf } from "../../../shared/values/index.ts";
import {
  CHARACTER_CONTEXT_MAX_TOKENS,
  type ExpressionProfile,
  estimateTokensForText,
  expressionProfileOf,
  resolveContextBudget,
} from "../../engine-text/index.ts";
import type { CompilerInput } from "./records.ts";

const CHARACTER_CONTEXT_BUDGET_SHARE = 0.25;

const IMMERSIVE_TASKS = ["roleplay", "creative_writing", "narrative_dialogue", "scene_continuation"];
const BALANCED_TASKS = ["general", "chat", "advice", "explanation"];

/** How much of the answer the role may shape. The host's task contract decides it, never the card. */
export function deriveExpressionProfile(contract: CompilerInput["taskContract"]): ExpressionProfile {
  if (!contract) return "balanced";
  if (firstText(contract.expressionProfile))
    return expressionProfileOf(contract.expressionProfile) ?? "task_preserving";
  const task = firstText(contract.taskType, contract.kind).trim().toLowerCase();
  if (IMMERSIVE_TASKS.includes(task)) return "immersive";
  return BALANCED_TASKS.includes(task) ? "balanced" : "task_preserving";
}

/** The most tokens that the context may take. There is no minimum: the user's text comes first. */
export function resolveBudget({ model, modelBudget, userText = "" }: CompilerInput): number {
  const givenUsable = Math.floor(numberOf(modelBudget?.usableInputTokens) ?? 0);
  const usable = givenUsable > 0 ? givenUsable : resolveContextBudget(model ?? {}).usableInputTokens;
  const names = { provider: model?.providerID ?? "", model: model?.modelID ?? "" };
  const remaining =
    numberOf(modelBudget?.remainingInputTokens) ?? usable - estimateTokensForText(userText, names).tokens;
  return Math.floor(
    Math.min(remaining, usable * CHARACTER_CONTEXT_BUDGET_SHARE, CHARACTER_CONTEXT_MAX_TOKENS),
  );
}
