import { getLogger } from "../../base/index.ts";
import { classifyAssistantError } from "./error-classification.ts";
import { isLocalPermissionFailure } from "./failure-policy.ts";
import { transientClassificationText } from "./failure-text.ts";
import type { WorkspaceAccessCheck } from "./types.ts";

/**
 * Tells the user which folder the system keeps from us. The engine can't find out: it is what the system blocks.
 * Without a check the message stays as it is.
 */
export function enrichPermissionFailureMessage(failure: {
  readonly message: string;
  readonly cause: unknown;
  readonly workspacePath: string;
  readonly workspaceAccessCheck?: WorkspaceAccessCheck;
}): string {
  const { message, cause, workspacePath, workspaceAccessCheck } = failure;
  const classified = classifyAssistantError(transientClassificationText(message, cause));
  if (!workspaceAccessCheck || !isLocalPermissionFailure(classified)) return message;
  try {
    const { status, detail } = workspaceAccessCheck({ workspacePath });
    return status === "error" && detail ? `${message}\n\n诊断：${detail}` : message;
  } catch (error) {
    getLogger("opencode-agent-session").warn("workspace access check failed: %s", error);
    return message;
  }
}
