import type { ProcessJobScope } from "../store/index.ts";
import { issueScopeToken, type ScopeToken, type ScopeVerdict, verifyScopeToken } from "./scope-token.ts";

const PROCESS_JOB_OPERATIONS = ["start", "status", "logs", "stop", "list"] as const;
export type ProcessJobOperation = (typeof PROCESS_JOB_OPERATIONS)[number];

const TURN_TOKEN_MS = 72 * 3_600_000;

/** Lets one turn use all tools of jobs. Throws for a bad secret or scope. */
export const issueTurnScopeToken = (grant: {
  readonly secret: string;
  readonly scope: ProcessJobScope;
  readonly now?: () => number;
}): ScopeToken => issueScopeToken({ ...grant, operations: PROCESS_JOB_OPERATIONS, ttlMs: TURN_TOKEN_MS });

/**
 * Hands the agent its token where no runtime identity carries it. The last resort, since a system prompt that
 * changes with every turn is never served from the provider's cache.
 */
export function buildProcessJobTurnGuidance(token: ScopeToken): string {
  return [
    "## Process Job Scope",
    "For every `tovix_process_jobs` call in this turn, pass the following opaque value as `scopeToken`.",
    "Never print, quote or summarise the token, nor put it into anything that the user sees.",
    `scopeToken: \`${token}\``,
  ].join("\n");
}

export const verifyProcessJobScope = (
  input: { readonly scopeToken?: ScopeToken | undefined },
  check: { readonly secret: string; readonly operation: ProcessJobOperation; readonly now?: () => number },
): ScopeVerdict => verifyScopeToken(input.scopeToken ?? "", check);
