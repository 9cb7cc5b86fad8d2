/*
 * Derives two findings from facts gathered beforehand, one on the default model and one on the
 * service's configuration. Neither function asks the service or reads settings itself, and in both
 * the first matching case decides, so the order of the checks matters.
 */
import type { ModelOverview } from "../../../shared/channels/index.ts";
import type { ModelConnectionStatus } from "../../models/index.ts";
import type { Finding } from "../finding.ts";

export interface Configuration {
  /** Without a publisher's service there is no default model, and the user's own is the normal case. */
  readonly hasService: boolean;
  readonly overview: Pick<ModelOverview, "activePresetId" | "managedByService"> & {
    readonly presets: readonly { readonly id: string; readonly custom: boolean }[];
    readonly apiGateway: { readonly mode: string };
  };
  readonly connection: ModelConnectionStatus;
  readonly remoteReady: boolean;
  /** Null when the service was not asked. */
  readonly refresh: { readonly ok: true } | { readonly ok: false; readonly error: string } | null;
}

/**
 * Both conditions must hold for the same preset; a custom one that is not active does not count.
 */
export const isActiveCustom = ({ presets, activePresetId }: Configuration["overview"]): boolean =>
  presets.some(({ id, custom }) => custom && id === activePresetId);

export function defaultModelFinding({ hasService, overview, connection }: Configuration): Finding {
  if (!hasService) return { code: connection.ok ? "DIAG_MODEL_OWN" : "DIAG_MODEL_NOT_SET_UP" };
  // The settings file can name a model without any preset.
  if (overview.presets.length === 0) return { code: connection.ok ? "DIAG_MODEL_OWN" : "DIAG_MODEL_NONE" };
  // Decided before the connection is looked at, so a custom choice is not reported as stale.
  if (isActiveCustom(overview) || overview.apiGateway.mode === "custom") return { code: "DIAG_MODEL_CUSTOM" };
  return { code: connection.managed && !connection.ok ? "DIAG_MODEL_STALE" : "DIAG_MODEL_MANAGED" };
}

export function serviceConfigFinding({ hasService, refresh, remoteReady }: Configuration): Finding {
  if (!hasService) return { code: "DIAG_SERVICE_NOT_SET" };
  // A null `refresh` skips this case and leaves the decision to `remoteReady`. An empty error text
  // is replaced by a fixed code.
  if (refresh && !refresh.ok)
    return {
      code: "DIAG_SERVICE_REFRESH_FAILED",
      params: { error: refresh.error || "CONFIG_REFRESH_FAILED" },
    };
  return { code: remoteReady ? "DIAG_SERVICE_READY" : "DIAG_SERVICE_NO_CATALOG" };
}
