import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, reportStartupProblem } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import {
  areHooksOff,
  createHookServices,
  createPublicHookBridge,
  createPublicHookExecutors,
  createPublicHookRuntime,
  createTurnObserver,
  type HookAuditRecord,
  type HookServices,
  PublicHookConfigStore,
  type PublicHookRuntime,
} from "../../hooks/index.ts";
import { runtimeIdentityRegistryPath } from "../../runtime-identity/index.ts";
import { PublicHookAuditStore } from "../../store/index.ts";
import type { RuntimeEventBus } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { SessionsArea } from "./sessions.ts";

export interface HooksArea {
  readonly hooks: HookServices;
  readonly publicHooks: { readonly runtime: PublicHookRuntime; readonly config: PublicHookConfigStore };
  readonly publicHookAuditStore: PublicHookAuditStore;
  /** How the engine's plug-in reaches the hooks. Empty while they are switched off. */
  getPublicHookEnv(): Record<string, string>;
  /** The turns stand above the hooks: they hand over here the bus that hooks watch and report on. */
  connectHooks(eventBus: RuntimeEventBus): void;
}

export function wireHooks({ lifeCycle, sessions }: Application & SessionsArea): HooksArea {
  const publicHookAuditStore = new PublicHookAuditStore(sessions.stores().db);
  let bus: RuntimeEventBus | undefined;

  function emitAudit(record: HookAuditRecord): void {
    try {
      publicHookAuditStore.record(record);
    } finally {
      const turnId = record.turnId || null;
      bus?.emit(record.sessionId, {
        type: "public_hook.audit",
        turnId,
        source: "public-hooks",
        payload: record,
      });
    }
  }

  const runtime = createPublicHookRuntime({ executors: createPublicHookExecutors(), emitAudit });
  const config = new PublicHookConfigStore(userDataPath("public-hooks.json"));
  for (const declaration of config.load()) {
    try {
      runtime.register(fieldsOf(declaration));
    } catch (error) {
      const { id } = fieldsOf(declaration);
      reportStartupProblem({
        code: "HOOK_NOT_VALID",
        params: { hook: textOf(id) || "?", reason: errorMessage(error) },
        file: `${config.filePath}#${textOf(id)}`,
        reason: errorMessage(error),
      });
    }
  }
  const hooks = createHookServices(runtime);
  const bridge = createPublicHookBridge({ runtime, registryPath: runtimeIdentityRegistryPath() });
  // Before any engine starts: one that was given no address never asks.
  lifeCycle.when("wired", "hook bridge", () => areHooksOff() || bridge.start());
  lifeCycle.onStop("hooks", () => {
    runtime.stop();
    return bridge.stop();
  });

  const deliveryOf = (sessionId: string, turnId: string) =>
    runtime.list("turn.admitted").length
      ? (sessions.turns.getTurnInputByTurnId(sessionId, turnId)?.delivery ?? "")
      : "";

  return {
    hooks,
    publicHooks: { runtime, config },
    publicHookAuditStore,
    getPublicHookEnv: (): Record<string, string> =>
      bridge.url
        ? { TOVIX_PUBLIC_HOOK_BRIDGE_URL: bridge.url, TOVIX_PUBLIC_HOOKS_FILE: config.filePath }
        : {},
    connectHooks(eventBus) {
      bus = eventBus;
      eventBus.addObserver(createTurnObserver(hooks, deliveryOf));
    },
  };
}
