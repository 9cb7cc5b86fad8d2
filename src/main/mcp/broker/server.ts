import { z } from "zod";
import { IDENTITY_ARGUMENT, MAX_IDENTITY_TOKEN_LENGTH } from "../../../shared/engine-plugins/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import {
  type RuntimeIdentityClaims,
  TOOL_BROKER_AUDIENCE,
  verifyRuntimeIdentity,
} from "../../runtime-identity/index.ts";
import { createToolServer } from "../serve-tools.ts";
import { contextOfClaims, type ToolBrokerContext } from "./context.ts";
import { type BrokerToolDefinition, toolAllowed } from "./definition.ts";
import { allToolDefinitions, type BrokerDependencies } from "./registry.ts";

export interface ToolBrokerOptions {
  /** Holds for calls without a token. */
  readonly context: ToolBrokerContext;
  readonly registryDeps: BrokerDependencies;
  /** Without it no call can prove its conversation. */
  readonly runtimeIdentity: {
    readonly secret: string;
    isRevoked(claims: RuntimeIdentityClaims): boolean;
  } | null;
}

const identityField = z
  .string()
  .max(MAX_IDENTITY_TOKEN_LENGTH)
  .optional()
  .describe("Tovix host runtime identity; injected automatically and never supplied by the model");

/** The list of tools is fixed for the server's life. Who may use which is decided at each call, by its token. */
export function createToolBrokerMcpServer({ context, registryDeps, runtimeIdentity }: ToolBrokerOptions) {
  /** A token that does not hold fails the call: it never falls back to the context without one. */
  function contextOfCall(token: string): ToolBrokerContext {
    if (!runtimeIdentity || !token) return context;
    return contextOfClaims(
      context,
      verifyRuntimeIdentity(token, { ...runtimeIdentity, audience: TOOL_BROKER_AUDIENCE }),
    );
  }

  const offered = allToolDefinitions(registryDeps).filter((tool) =>
    runtimeIdentity
      ? !tool.unavailableCode && tool.isAvailable?.(context) !== false
      : toolAllowed(context, tool),
  );
  return createToolServer(
    "tovix-tool-broker",
    offered.map((tool) => ({
      ...tool,
      inputSchema: { ...tool.inputSchema, ...(runtimeIdentity && { [IDENTITY_ARGUMENT]: identityField }) },
      handler: ({ [IDENTITY_ARGUMENT]: token, ...args }) =>
        callToolWithVisibilityCheck(tool, args, contextOfCall(textOf(token).trim())),
    })),
  );
}

function callToolWithVisibilityCheck(
  tool: BrokerToolDefinition,
  args: Record<string, unknown>,
  context: ToolBrokerContext,
): unknown {
  const refusal = (error: string) => ({
    ok: false,
    error,
    tool: tool.name,
    sessionId: context.sessionId || null,
  });
  if (!toolAllowed(context, tool)) return refusal("TOOL_NOT_AVAILABLE_FOR_SESSION");
  if (context.permissionMode === "plan" && !tool.annotations.readOnlyHint)
    return refusal("TOOL_NOT_ALLOWED_IN_PLAN_MODE");
  return tool.handler(args, context);
}
