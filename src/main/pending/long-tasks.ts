/** No task outlives its turn. */
export const startLongTasks = (): { close(): void } => ({ close: () => undefined });
