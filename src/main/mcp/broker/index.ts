/* The tool broker: the workbench's own tools, for all conversations of one folder. */

import { createCapabilities } from "../../capabilities/index.ts";
import { legalKnowledgePackRoot, readLearnedSystems } from "../../config/index.ts";
import { searchLegalKnowledge } from "../../legal-kb/index.ts";
import { createRuntimeIdentityRegistry, isRuntimeIdentityOff } from "../../runtime-identity/index.ts";
import {
  installedRuntimePackIds,
  PACK_SPECS,
  runtimePackIdsForSkills,
  runtimePackJob,
  startRuntimePackInstall,
} from "../../runtime-packs/index.ts";
import { findInstalledGuide, loadBundledRegistry } from "../../skills/index.ts";
import { serveOverStdio } from "../serve-tools.ts";
import { createLazyCharacterLibrary } from "./character-library.ts";
import { readStartUpContext } from "./context.ts";
import { createToolBrokerMcpServer, type ToolBrokerOptions } from "./server.ts";
import { createTaskReaders } from "./stored-tasks.ts";
import { learningGuideFrom } from "./web-learning-tool.ts";

/**
 * Gives what is needed to check tokens, or null when identity is turned off or either variable is
 * missing. Both values are trimmed first, so one made of blanks alone counts as missing.
 */
function identityOfEnvironment(): ToolBrokerOptions["runtimeIdentity"] {
  const secret = process.env.TOVIX_RUNTIME_IDENTITY_SECRET?.trim();
  const filePath = process.env.TOVIX_RUNTIME_IDENTITY_REGISTRY?.trim();
  if (isRuntimeIdentityOff() || !secret || !filePath) return null;
  const registry = createRuntimeIdentityRegistry({ filePath });
  // The registry is made once, and each check asks it by the token's nonce alone.
  return { secret, isRevoked: ({ nonce }) => registry.isRevoked(nonce) };
}

// Start-up waits here. The environment is read inside the callback, and it also decides which
// tools exist: with TOVIX_LEGAL_TEXTS unset or empty, the spread adds nothing,
// legalKnowledgeManager stays undefined, and allToolDefinitions leaves tovix_legal_search out.
await serveOverStdio("tool-broker-mcp", () =>
  createToolBrokerMcpServer({
    context: readStartUpContext(process.env.TOVIX_TOOL_BROKER_CONTEXT),
    registryDeps: {
      capabilities: createCapabilities({
        loadBundledRegistry,
        findInstalledGuide,
        packCatalogue: { PACK_SPECS, runtimePackIdsForSkills },
      }),
      readLearnedSystems,
      characters: createLazyCharacterLibrary(),
      ...createTaskReaders(),
      provideLearningGuide: learningGuideFrom(process.env),
      ...(process.env.TOVIX_LEGAL_TEXTS && {
        legalKnowledgeManager: {
          // The pack's root is looked up at each search and not when the server is built, so
          // building it does not depend on that folder.
          search: (request) => searchLegalKnowledge(legalKnowledgePackRoot(), request),
        },
      }),
      runtimePackInstaller: { PACK_SPECS, installedRuntimePackIds, runtimePackJob, startRuntimePackInstall },
    },
    runtimeIdentity: identityOfEnvironment(),
  }),
);
