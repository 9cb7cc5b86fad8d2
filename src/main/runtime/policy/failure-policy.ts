import { httpStatusOf, isUnreachableModel } from "./failure-text.ts";
import type { ErrorClassification, ErrorCode, ModelRouteOptions } from "./types.ts";

type Classified = ErrorClassification | null | undefined;

/*
 * What may be done about a failure, judged by its classification and by its raw text
 * (`transientClassificationText`). The runner's options tell whether the managed model gateway was used.
 */

const MANAGED_AUTH: ReadonlySet<ErrorCode> = new Set([
  "MANAGED_MODEL_AUTH_INVALID",
  "MANAGED_MODEL_AUTH_MISSING",
]);
const CONNECTION: ReadonlySet<ErrorCode> = new Set([
  "MODEL_CONNECTION_FAILED",
  "ENGINE_UNAVAILABLE",
  "RESPONSE_ERROR",
  "RATE_LIMITED",
  "MODEL_OVERLOADED",
  ...MANAGED_AUTH,
]);
/** Whatever is asked, the answer stays the same until the user has seen to the account, the key, the model or the disk. */
const USERS_TO_SETTLE: ReadonlySet<string> = new Set<ErrorCode>([
  "QUOTA_EXCEEDED",
  "AUTH_FAILED",
  "BUDGET_EXCEEDED",
  "PROXY_REFUSED",
  "MODEL_TOOL_CALLS_UNAVAILABLE",
  "ENGINE_STORAGE_FAILED",
]);
export const needsUserFirst = (code: string): boolean => USERS_TO_SETTLE.has(code);

const TRANSIENT_WORD =
  /unreachable|interrupted|socket|fetch|connection|network|ECONN|ETIMEDOUT|ENOTFOUND|timeout|temporarily unavailable|unexpected response/i;

const isOneOf = (codes: ReadonlySet<ErrorCode>, classified: Classified) =>
  Boolean(classified && codes.has(classified.code));

export function isRecoverableModelConnectionFailure(classified: Classified, raw: string): boolean {
  if (!classified) return TRANSIENT_WORD.test(raw);
  return classified.retryable && CONNECTION.has(classified.code);
}

export function isManagedGatewayAuthFailure(
  classified: Classified,
  raw: string,
  options?: ModelRouteOptions,
): boolean {
  const { route, keyKind } = options?.modelRouteAudit ?? {};
  return (
    isOneOf(MANAGED_AUTH, classified) ||
    /MODEL_GATEWAY_TOKEN_(?:INVALID|EXPIRED)/i.test(raw) ||
    (route === "gateway" &&
      keyKind === "gateway-token" &&
      /unauthorized|401|403|auth|token|api.?key/i.test(raw))
  );
}

export function isManagedGatewayModelUnavailable(
  classified: Classified,
  raw: string,
  options?: ModelRouteOptions,
): boolean {
  const { route, keyKind } = options?.modelRouteAudit ?? {};
  return (
    /provider not configured|model provider not found|model gateway disabled/i.test(raw) ||
    (classified?.code === "MODEL_UNAVAILABLE" && (route === "gateway" || keyKind === "gateway-token"))
  );
}

/** The managed models' access data are out of date: fresh ones may help. */
export function isManagedModelConfigStale(
  classified: Classified,
  raw: string,
  options?: ModelRouteOptions,
): boolean {
  return (
    isManagedGatewayAuthFailure(classified, raw, options) ||
    isManagedGatewayModelUnavailable(classified, raw, options)
  );
}

export function isOversizedContextFailure(classified: Classified): boolean {
  return classified?.code === "CONTEXT_LIMIT";
}

/** The engine reports these only after it has asked again and again for more than a minute. */
export function wasRetriedByEngine(raw: string): boolean {
  const status = httpStatusOf(raw) ?? 0;
  return status === 429 || status >= 500 || isUnreachableModel(raw);
}

/** The system refused a read or write. A new engine session opens its files anew, which may help once. */
export function isLocalPermissionFailure(classified: Classified): boolean {
  return classified?.code === "PERMISSION_DENIED";
}

/** Whether the prompt may be sent again without showing the failure, as far as the failure decides that. */
export function isSafeReplayableModelFailure(
  classified: Classified,
  raw: string,
  options?: ModelRouteOptions,
): boolean {
  return isVisibleFailureRecoverable(classified, raw, options) || isOversizedContextFailure(classified);
}

/** After such a failure, once shown, the view on the engine session must not be used as it is. */
export function isVisibleFailureRecoverable(
  classified: Classified,
  raw: string,
  options?: ModelRouteOptions,
): boolean {
  return (
    isRecoverableModelConnectionFailure(classified, raw) ||
    isManagedModelConfigStale(classified, raw, options) ||
    isLocalPermissionFailure(classified)
  );
}

/**
 * Whether the engine session itself is given up, and with it what the engine knows of the conversation. Never for
 * trouble on the way to the model: that says nothing against the session.
 */
export function shouldDropResumeAfterVisibleFailure(classified: Classified): boolean {
  return classified?.code === "SESSION_INVALID" || isOversizedContextFailure(classified);
}

/** For these, another try in the same engine session would fail the same way. */
export function shouldRebuildEngineForRetry(classified: Classified): boolean {
  return isOversizedContextFailure(classified) || isLocalPermissionFailure(classified);
}
