import { fieldsOf, isPlainRecord, type LooseRecord, listOf } from "../../../../shared/values/index.ts";
import { type Risk, readJudge, type SeenReads } from "../../../../shared/web-systems/index.ts";
import type { PlanOperation } from "./operation.ts";
import { readActionScope } from "./playbook.ts";
import { resolveOperations } from "./resolve.ts";

export interface ValidatedPlan {
  readonly ok: true;
  /** The action is no read, and the user has not confirmed it: nothing of it may run. */
  readonly reviewRequired: boolean;
  readonly action: string;
  readonly risk: Risk;
  readonly confirmation: string;
  readonly message?: string;
  readonly operations: readonly PlanOperation[];
  readonly fallbackOperations: readonly PlanOperation[];
  readonly rollbackOperations: readonly PlanOperation[];
  readonly allowedDomains: readonly string[];
  readonly params?: LooseRecord;
  /** From the capability, when a map was given. */
  readonly staleSignals?: readonly string[];
}

interface PlanTerms {
  readonly action: string;
  readonly confirmed: boolean;
  readonly seen?: SeenReads;
}

export function validatePlan(
  playbook: unknown,
  plan: unknown,
  { action, confirmed, seen = { shownRoutes: [], shownCalls: [] } }: PlanTerms,
): ValidatedPlan {
  const scope = readActionScope(playbook, action);
  if (!isPlainRecord(plan)) throw new Error("plan must be an object");
  if (plan.action && plan.action !== scope.action && plan.action !== action)
    throw new Error(`plan.action does not match requested action: ${plan.action}`);
  if (listOf(plan.operations).length === 0) throw new Error("plan.operations must be a non-empty array");
  const resolve = (listName: string) =>
    resolveOperations(scope, listOf(plan[listName]), listName, readJudge(seen));
  const reviewRequired = scope.risk !== "read" && !confirmed;
  return {
    ok: true,
    reviewRequired,
    action: scope.action,
    risk: scope.risk,
    confirmation: scope.confirmation,
    ...(reviewRequired && {
      message: "This action requires user review/confirmation before browser execution.",
    }),
    operations: resolve("operations"),
    fallbackOperations: resolve("fallbackOperations"),
    rollbackOperations: resolve("rollbackOperations"),
    allowedDomains: scope.allowedDomains,
    ...(!reviewRequired && { params: fieldsOf(plan.params) }),
  };
}
