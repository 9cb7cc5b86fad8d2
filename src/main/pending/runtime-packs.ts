import type { RuntimePackServices } from "../turn/index.ts";

/** The tools that ship beside the workbench: there are none to look for, to install or to repair. */
export const getRuntimeSummary = (): { available: boolean; dir?: string } => ({ available: false });

export const scheduleRuntimePackAutoRepair = (): { cancel(): void } => ({ cancel: () => undefined });

export const runtimePacks: RuntimePackServices = {
  installedRuntimePackIds: () => new Set(),
  installingRuntimePackIds: () => new Set(),
  preflightRuntimePacks: () => null,
  buildRuntimePackAdvisory: () => "",
  prepare: async () => ({ ok: true }),
  publishRuntimePackProgress: () => undefined,
};
