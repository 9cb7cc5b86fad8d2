import type { CapabilityServices } from "../turn/index.ts";

/** Every request has what it needs, and nothing is recommended for it. */
export const capabilities: CapabilityServices = {
  planCapabilityReadiness: () => ({}),
  resolveCapabilityReadiness: () => ({
    status: "ready",
    readyPackIds: [],
    missingRequiredPackIds: [],
    missingEnhancementPackIds: [],
    installingPackIds: [],
    unavailablePackIds: [],
    refreshRequired: false,
  }),
  shouldInjectCapabilityContext: () => false,
  compactCapabilityContext: () => "",
  recommendSkillCapabilityGraph: () => [],
  retrieveWorkspaceContext: () => null,
  autoIndexChangedFiles: () => undefined,
  reconcileWorkspaceIndex: async () => undefined,
};
