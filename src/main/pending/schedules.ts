/** Nothing is scheduled. */
export const startSchedules = (): { close(): void } => ({ close: () => undefined });
