import type { OpencodeRuntimeState } from "./types.ts";

export function createOpencodeRuntimeState(): OpencodeRuntimeState {
  return {
    tools: new Map(),
    parts: new Map(),
    partMessages: new Map(),
    roles: new Map(),
    summaryMessages: new Set(),
    speaking: new Set(),
    textParts: new Map(),
    pendingDeltas: new Map(),
    pendingTextSnapshots: new Map(),
    toolOutputs: new Map(),
    toolProgressNotices: new Map(),
  };
}

/** For a prompt that is sent again within its turn: what the first run reported no longer counts. */
export function resetOpencodeRuntimeState(state: Partial<OpencodeRuntimeState> | null | undefined): void {
  for (const collection of Object.values(state ?? {})) collection?.clear();
}
