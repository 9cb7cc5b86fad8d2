/* Programs of the user that watch what happens, add context to it, or refuse it. */

export { createPublicHookBridge } from "./bridge.ts";
export { PublicHookConfigStore } from "./config-store.ts";
export { createPublicHookExecutors } from "./executors.ts";
export { createPublicHookRuntime, type HookAuditRecord, type PublicHookRuntime } from "./hook-runtime.ts";
export { areHooksOff, createHookServices, type HookServices } from "./services.ts";
export { createTurnObserver } from "./turn-observer.ts";
