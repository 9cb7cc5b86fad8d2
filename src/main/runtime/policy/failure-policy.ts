import { hasDocumentAttachment } from "./attachment-fallback.ts";
import type { AttachmentPayload, ErrorClassification, ErrorCode, ModelRouteOptions } from "./types.ts";

type Classified = ErrorClassification | null | undefined;

/*
 * What may be done about a failure, judged by its classification and by its raw text
 * (`transientClassificationText`). The runner's options tell whether the managed model gateway was used.
 */

const MANAGED_AUTH: ReadonlySet<ErrorCode> = new Set([
  "MANAGED_MODEL_AUTH_INVALID",
  "MANAGED_MODEL_AUTH_MISSING",
]);
/** The gateway has too much to do. The engine session is as good as before. */
const BUSY_GATEWAY: ReadonlySet<ErrorCode> = new Set(["RATE_LIMITED", "MODEL_OVERLOADED"]);
const CONNECTION: ReadonlySet<ErrorCode> = new Set([
  "MODEL_CONNECTION_FAILED",
  "ENGINE_UNAVAILABLE",
  "RESPONSE_ERROR",
  ...BUSY_GATEWAY,
  ...MANAGED_AUTH,
]);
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

export function isOversizedContextFailure(classified: Classified, raw: string): boolean {
  return (
    classified?.code === "CONTEXT_LIMIT" ||
    /(?:request entity|request|payload|body) too large|413(?!\w)/i.test(raw)
  );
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
  return isVisibleFailureRecoverable(classified, raw, options) || isOversizedContextFailure(classified, raw);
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

/** Whether the engine session itself is given up, and with it what the engine knows of the conversation. */
export function shouldDropResumeAfterVisibleFailure(failure: {
  readonly classified: Classified;
  readonly raw: string;
  readonly payload: AttachmentPayload;
  readonly wasResumed: boolean;
}): boolean {
  const { classified, raw, payload, wasResumed } = failure;
  if (classified?.code === "SESSION_INVALID" || isOversizedContextFailure(classified, raw)) return true;
  if (isOneOf(BUSY_GATEWAY, classified)) return false;
  const mayLieInSession =
    isRecoverableModelConnectionFailure(classified, raw) || isManagedGatewayAuthFailure(classified, raw);
  return (
    mayLieInSession &&
    (wasResumed || payload.attachmentFallback === true || hasDocumentAttachment(payload.files))
  );
}

/** For these, another try in the same engine session would fail the same way. */
export function shouldRebuildEngineForRetry(retry: {
  readonly refreshManagedConfig?: boolean;
  readonly classified?: Classified;
  readonly raw?: string;
  readonly isolateAttachmentFallback?: boolean;
  readonly isolateLegacyResume?: boolean;
}): boolean {
  const { refreshManagedConfig, classified, raw, isolateAttachmentFallback, isolateLegacyResume } = retry;
  return (
    Boolean(refreshManagedConfig || isolateAttachmentFallback || isolateLegacyResume) ||
    isOversizedContextFailure(classified, raw ?? "") ||
    isLocalPermissionFailure(classified)
  );
}
