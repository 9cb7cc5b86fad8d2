/*
 * Puts a client with fixed answers in the page. push works only after onUpdateState has been given
 * a listener.
 */
import type { AssistantClient, UpdateState } from "../../../../shared/channels/index.ts";

/**
 * Each new state is stamped one millisecond later, so the order of building decides which is late.
 */
let stamp = 0;
let listener: (state: UpdateState) => void;

export const stateOf = (members: Partial<UpdateState>) =>
  ({
    ok: true,
    phase: "idle",
    currentVersion: "1.0.0",
    latestVersion: "2.0.0",
    updatedAt: new Date(++stamp).toISOString(),
    ...members,
  }) as UpdateState;

export const push = (state: UpdateState): void => listener(state);

globalThis.assistantClient = {
  getLocale: async () => ({ ok: true, locale: "en" }),
  getUpdateState: async () => stateOf({}),
  kickUpdateCheck: async () => stateOf({}),
  onUpdateState(given: typeof listener) {
    listener = given;
  },
} as unknown as AssistantClient;
