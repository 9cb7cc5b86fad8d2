/** The tools that ship beside the workbench: there are none to look for or to repair. */
export const getRuntimeSummary = (): { available: boolean; dir?: string } => ({ available: false });

export const scheduleRuntimePackAutoRepair = (): { cancel(): void } => ({ cancel: () => undefined });
