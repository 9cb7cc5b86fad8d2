import { randomUUID } from "node:crypto";
import { MAX_IDENTITY_TOKEN_LENGTH } from "../../shared/engine-plugins/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { TOOL_OPENING_SKILLS } from "../tools/index.ts";
import { isIdentifier, MAX_LIST_ENTRIES, MAX_LIST_ENTRY_LENGTH, type UncheckedClaims } from "./claims.ts";
import { runtimeIdentityProcessSecret } from "./install-secret.ts";
import { createRuntimeIdentityRegistry, runtimeIdentityRegistryPath } from "./registry.ts";
import { issueRuntimeIdentity, TOOL_BROKER_AUDIENCE, verifyRuntimeIdentity } from "./token.ts";

const log = getLogger("runtime-identity");

/** For whom a conversation works. */
export interface ConversationClaims {
  readonly principalId?: string;
  readonly workspaceId?: string;
  readonly projectId?: string;
  readonly capabilities?: readonly string[];
}

export interface TurnClaims {
  readonly turnId?: string;
  readonly taskRunId?: string;
  readonly agentId?: string;
  readonly attemptId?: string;
}

/** What signs a runner's tokens, where they are kept, and what all of them say. */
export interface RuntimeIdentityConfig extends Required<ConversationClaims> {
  readonly secret: string;
  readonly registryPath: string;
  readonly audience: string;
  readonly sessionId: string;
  readonly workspacePath: string;
  readonly permissionMode: string;
  readonly activeSkillIds: readonly string[];
}

/** Whose tokens are meant: the conversation and the options that its engine runs with. */
export interface RuntimeIdentityOwner {
  readonly sessionId: string;
  readonly spawnOptions: {
    readonly runtimeIdentity?: RuntimeIdentityConfig | null;
    /** The user may have changed it since the runner was made ready. */
    readonly permissionMode?: string;
    readonly turn?: { readonly scopeToken?: string };
  } | null;
}

export interface GrantedSession {
  readonly sessionID: string | null;
  /** For a sub-agent: the conversation's own engine session. */
  readonly parentID?: string;
}

export const isRuntimeIdentityOff = (): boolean => process.env.TOVIX_RUNTIME_IDENTITY_V1 === "0";

/** Null when identity is switched off, or its secret cannot be had. */
export function buildOpencodeRuntimeIdentityConfig(
  sessionId: string,
  cwd: string,
  options: {
    readonly runtimeIdentityClaims?: ConversationClaims;
    readonly permissionMode?: string;
    readonly activeSkillIds?: readonly string[];
  },
): RuntimeIdentityConfig | null {
  if (isRuntimeIdentityOff()) return null;
  const claims = options.runtimeIdentityClaims ?? {};
  try {
    return {
      secret: runtimeIdentityProcessSecret(),
      registryPath: runtimeIdentityRegistryPath(),
      audience: TOOL_BROKER_AUDIENCE,
      principalId: claims.principalId || `session:${sessionId}`,
      workspaceId: claims.workspaceId || claims.projectId || "workspace:local",
      projectId: claims.projectId || "project:local",
      sessionId,
      workspacePath: cwd,
      permissionMode: options.permissionMode || "ask",
      activeSkillIds: options.activeSkillIds ?? [],
      capabilities: claims.capabilities ?? [],
    };
  } catch (error) {
    log.warn("runtime identity configuration unavailable: %s", errorMessage(error));
    return null;
  }
}

/** Gives the engine session a token for this turn, in place of its last. Empty without identity; a failure is thrown. */
export function grantOpencodeRuntimeIdentity(
  owner: RuntimeIdentityOwner,
  session: GrantedSession,
  turn: TurnClaims,
): string {
  const config = owner.spawnOptions?.runtimeIdentity;
  if (!config || isRuntimeIdentityOff()) return "";
  const engineSessionId = session.sessionID?.trim();
  if (!engineSessionId) throw new Error("RUNTIME_IDENTITY_ENGINE_SESSION_REQUIRED");
  const signing = { secret: config.secret, audience: config.audience, now: Date.now() };
  const claims: UncheckedClaims = {
    ...config,
    sessionId: owner.sessionId,
    permissionMode: owner.spawnOptions?.permissionMode || config.permissionMode,
    turnId: turn.turnId || `turn:${randomUUID()}`,
    taskRunId: turn.taskRunId,
    agentId: turn.agentId,
    attemptId: turn.attemptId || `attempt:${randomUUID()}`,
  };
  const token = withSkillsThatFit(config.activeSkillIds, (activeSkillIds) =>
    issueRuntimeIdentity({ ...claims, activeSkillIds }, signing),
  );
  const { sessionId, nonce, expiresAt } = verifyRuntimeIdentity(token, signing);
  const scopeToken = owner.spawnOptions?.turn?.scopeToken;
  return createRuntimeIdentityRegistry({ filePath: config.registryPath }).grant({
    ...(scopeToken && { scopeToken }),
    ...{ engineSessionId, token, sessionId, nonce, expiresAt },
    ...(session.parentID && { parentId: session.parentID }),
  });
}

const opensTools = (skillId: string) =>
  skillId.startsWith("learned-") || Object.values<string>(TOOL_OPENING_SKILLS).includes(skillId);

/** A token has room for so many skills only. Those that open tools come first; the others are merely reported. */
function withSkillsThatFit(
  skillIds: readonly string[],
  issue: (skillIds: readonly string[]) => string,
): string {
  const usable = [...new Set(skillIds.map((id) => id.trim()))].filter((id) =>
    isIdentifier(id, MAX_LIST_ENTRY_LENGTH),
  );
  const ranked = [...usable.filter(opensTools), ...usable.filter((id) => !opensTools(id))];
  for (let count = Math.min(ranked.length, MAX_LIST_ENTRIES); ; count -= 1) {
    const token = issue(ranked.slice(0, count));
    if (token.length <= MAX_IDENTITY_TOKEN_LENGTH || count === 0) return token;
  }
}

/** The conversation for whose turn a token was made out. Empty where it does not hold. */
export function conversationOf(token: string): string {
  try {
    const registry = createRuntimeIdentityRegistry({ filePath: runtimeIdentityRegistryPath() });
    const isRevoked = ({ nonce }: { readonly nonce: string }) => registry.isRevoked(nonce);
    const secret = runtimeIdentityProcessSecret();
    return verifyRuntimeIdentity(token, { secret, audience: TOOL_BROKER_AUDIENCE, isRevoked }).sessionId;
  } catch {
    return "";
  }
}

/** Ends the grants of the engine session and of its sub-agents. Never fails. */
export function revokeOpencodeRuntimeIdentity(
  owner: RuntimeIdentityOwner,
  engineSessionId: string,
  reason = "runner_recycled",
): boolean {
  const filePath = owner.spawnOptions?.runtimeIdentity?.registryPath;
  if (!filePath || !engineSessionId.trim()) return false;
  try {
    return createRuntimeIdentityRegistry({ filePath }).revoke(engineSessionId, reason);
  } catch (error) {
    log.warn("runtime identity revocation failed: %s", errorMessage(error));
    return false;
  }
}
