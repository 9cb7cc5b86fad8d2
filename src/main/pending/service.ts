import type { ClientPolicyServices } from "../channels/index.ts";

type ServiceAnswer = { ok: true } | { ok: false; error: string; detail?: string };

/** Without an address of the maker's service there is nobody to register with. */
export const registerDevice = async (): Promise<ServiceAnswer> => ({ ok: false, error: "NO_SERVICE_URL" });
export const refreshRemoteConfig = async (): Promise<ServiceAnswer> => ({
  ok: false,
  error: "NO_SERVICE_URL",
});

/** Nobody grants or forbids anything, and there are no accounts. */
export const policy: ClientPolicyServices = {
  getClientPolicy: () => ({ region: "", features: { account: false, accountLogin: false } }),
  refreshClientBootstrap: async () => null,
};
