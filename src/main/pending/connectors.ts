/** Tools have no way into the workbench yet. */
export const ensureConnectorBridgeStarted = async (): Promise<{ stop(): void }> => ({
  stop: () => undefined,
});
