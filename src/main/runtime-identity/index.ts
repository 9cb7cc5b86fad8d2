/*
 * Signed tokens that tie a tool call to its conversation and turn. They prevent mix-ups between conversations that
 * share an engine. They do not hold off a hostile agent, whose shell can read the secret.
 */

export {
  NO_WORKSPACE,
  type RedactedRuntimeIdentity,
  type RuntimeIdentityClaims,
  redactRuntimeIdentity,
} from "./claims.ts";
export * from "./grants.ts";
export { runtimeIdentityProcessSecret } from "./install-secret.ts";
export { createRuntimeIdentityRegistry, runtimeIdentityRegistryPath } from "./registry.ts";
export { TOOL_BROKER_AUDIENCE, verifyRuntimeIdentity } from "./token.ts";
