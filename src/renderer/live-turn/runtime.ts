import { client, store } from "../base/index.ts";
import { atNextFrame, createRuntimeStore, type RuntimeStore } from "./store/index.ts";

/** The page's one mirror of what its conversations are at. */
export const runtimeStore: RuntimeStore = createRuntimeStore({
  activeSessionId: () => store.get("activeSessionId"),
  readSnapshot: (sessionId) => client.getRuntimeSnapshot(sessionId),
  schedule: atNextFrame,
});
