/** Updates are not looked for. */
export const startBackgroundUpdateChecks = (): void => undefined;
