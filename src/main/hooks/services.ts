import type { LooseRecord } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { HookEvent } from "./declaration.ts";
import type { HookDecision, PublicHookRuntime } from "./hook-runtime.ts";

/** How other areas tell the user's hooks of an event. */
export interface HookServices {
  /** For an event that the hooks may refuse or add context to. */
  run(event: HookEvent, payload: LooseRecord): Promise<Pick<HookDecision, "allow"> & Partial<HookDecision>>;
  /** For what has happened already: the hooks run in the background. Never fails. */
  observe(event: HookEvent, payload: LooseRecord): void;
}

const log = getLogger("public-hooks");

export const areHooksOff = (): boolean => process.env.TOVIX_PUBLIC_HOOKS_V1 === "0";

export function createHookServices(runtime: PublicHookRuntime): HookServices {
  return {
    run: async (event, payload) => (areHooksOff() ? { allow: true } : runtime.run(event, payload)),
    observe(event, payload) {
      if (areHooksOff() || runtime.list(event).length === 0) return;
      // Not at once: a run emits its audit, and the caller may be the event bus in the middle of a write.
      Promise.resolve()
        .then(() => runtime.run(event, payload))
        .catch((error) => log.warn("public %s hook failed open: %s", event, errorMessage(error)));
    },
  };
}
