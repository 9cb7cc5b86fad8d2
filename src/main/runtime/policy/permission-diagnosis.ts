import { getLogger } from "../../base/index.ts";
import { classifyAssistantError } from "./error-classification.ts";
import { isLocalPermissionFailure } from "./failure-policy.ts";
import { transientClassificationText } from "./failure-text.ts";
import type { WorkspaceAccess, WorkspaceAccessCheck } from "./types.ts";

/**
 * Finds the folder that the system keeps from us. The engine can't: it is what the system blocks. Null for any other
 * failure, and without a check.
 */
export function diagnosePermissionFailure(failure: {
  readonly message: string;
  readonly cause: unknown;
  readonly workspacePath: string;
  readonly workspaceAccessCheck: WorkspaceAccessCheck | undefined;
}): WorkspaceAccess | null {
  const { message, cause, workspacePath, workspaceAccessCheck } = failure;
  const classified = classifyAssistantError(transientClassificationText(message, cause));
  if (!workspaceAccessCheck || !isLocalPermissionFailure(classified)) return null;
  try {
    const access = workspaceAccessCheck({ workspacePath });
    return access.status === "error" ? access : null;
  } catch (error) {
    getLogger("opencode-agent-session").warn("workspace access check failed: %s", error);
    return null;
  }
}
