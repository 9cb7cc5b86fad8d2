/*
 * Supplies fixed or echoed answers for the whole EngineNeighbours record, so that code which needs
 * it can run without the rest of the application. The config services are spread in first, so a
 * member written out here replaces one of the same name from there. Nothing is stored between
 * calls, so what is marked, recorded or revoked leaves no trace to read back.
 */
import { engineConfigServices } from "../config/services-fixture.ts";
import type { EngineNeighbours } from "./types.ts";

/** Neighbours that have nothing to add and refuse nothing. */
export const engineNeighbours: EngineNeighbours = {
  ...engineConfigServices,
  buildOpencodeRuntimeIdentityConfig: () => null,
  grantOpencodeRuntimeIdentity: () => "",
  revokeOpencodeRuntimeIdentity: () => false,
  assembleCharacterWorldsBrokerBlock: () => ({ enabled: false }),
  getEffectiveRuntimePackDir: () => "",
  appendProcessJobProtocolGuidance: (guide) => guide,
  // The token is the turn's own id, so guidance built from the token of turn "t1" reads "The pass
  // of t1." and shows which turn it belongs to.
  issueTurnScopeToken: ({ scope }) => scope.turnId,
  buildProcessJobTurnGuidance: (token) => `The pass of ${token}.`,
  resolveContextBudget: () => ({ usableInputTokens: 0 }),
  compactionMemory: {
    markSessionCompacted: () => undefined,
    markSessionCompactionFailed: () => undefined,
    writeCompactionMemoryFile: () => "",
  },
  usage: { recordModelUsage: () => undefined, flush: async () => undefined },
  prompt: {
    resolveLiveFilePath: (attachment) => attachment.path ?? "",
    isArchiveFilePath: () => false,
  },
  activePresetFilePartMimes: () => [],
  stageLargeInputText: ({ text }) => ({ staged: false, text }),
  hooks: { observe: () => undefined },
  getPublicHookEnv: () => ({}),
  askAboutWorkspace: async () => null,
  // With ok false, diagnoseSendBlocker would stop here and return the error instead of going on to
  // the session and its folder.
  getActiveModelConnectionStatus: () => ({ ok: true, source: "api-key", managed: false }),
  refreshModelExecution: (execution) => execution,
  listRuntimeModelIds: () => [],
  likelyModelExecution: () => null,
  resolveSessionSkillIds: () => [],
  getDisallowedTools: () => [],
  writeSessionAgentGuide: () => "",
  hasRemoteModelCatalogSync: () => false,
  refreshClientBootstrap: async () => ({ region: "", features: {} }),
  registerDevice: async () => ({ ok: true, json: {} }),
  refreshRemoteConfig: async () => ({ ok: true, configVersion: 1 }),
};
