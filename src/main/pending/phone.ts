import type { ExternalCommandServices } from "../turn/index.ts";

/** No phone is paired, so none sends commands. */
export const externalCommands: ExternalCommandServices = {
  createExternalCommandRuntime: () => ({
    admit: () => ({ ok: false, error: "MOBILE_PAIRING_UNAVAILABLE" }),
    restoreRecovered: () => false,
    reconcileTurnInput: () => false,
  }),
};

export const registerMobilePairing = (): void => undefined;
