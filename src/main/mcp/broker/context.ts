import { z } from "zod";
import {
  NO_WORKSPACE,
  type RedactedRuntimeIdentity,
  type RuntimeIdentityClaims,
  redactRuntimeIdentity,
} from "../../runtime-identity/index.ts";

const block = z.record(z.string(), z.unknown()).optional();

const startUpContext = z.looseObject({
  ok: z.boolean().optional(),
  error: z.string().optional(),
  /** Without a conversation, platform tools answer only where this is true. */
  platformOnly: z.boolean().optional(),
  sessionId: z.string().optional(),
  permissionMode: z.string().optional(),
  activeSkillIds: z.array(z.string().trim()).readonly().optional(),
  connectorStatus: block,
  runtime: block,
  characterWorlds: block,
});

type CallerClaims =
  | "principalId"
  | "workspaceId"
  | "projectId"
  | "turnId"
  | "taskRunId"
  | "agentId"
  | "attemptId"
  | "workspacePath";

/** For whom one call is made. With `ok` false it sees no tool at all. */
export type ToolBrokerContext = Readonly<z.infer<typeof startUpContext>> &
  Partial<Pick<RuntimeIdentityClaims, CallerClaims>> & { readonly runtimeIdentity?: RedactedRuntimeIdentity };

/** The context of calls without a token, from the JSON that the host has put into the environment. */
export function readStartUpContext(json: string | undefined): ToolBrokerContext {
  if (!json) return { platformOnly: true, activeSkillIds: [] };
  try {
    return startUpContext.parse(JSON.parse(json));
  } catch {
    return { ok: false, error: "SESSION_CONTEXT_INVALID" };
  }
}

export function contextOfClaims(base: ToolBrokerContext, claims: RuntimeIdentityClaims): ToolBrokerContext {
  const { principalId, workspaceId, projectId, sessionId, turnId, taskRunId, agentId, attemptId } = claims;
  return {
    ...base,
    ...{ principalId, workspaceId, projectId, sessionId, turnId, taskRunId, agentId, attemptId },
    ok: true,
    platformOnly: false,
    permissionMode: claims.permissionMode,
    activeSkillIds: claims.activeSkillIds,
    workspacePath: claims.workspacePath === NO_WORKSPACE ? "" : claims.workspacePath,
    runtimeIdentity: redactRuntimeIdentity(claims),
  };
}
