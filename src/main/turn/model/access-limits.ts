import type { TurnStartOptions } from "./turn-options.ts";

/** What a turn may do, where its sender set that apart from the conversation's own settings. */
export type AccessLimits = Pick<TurnStartOptions, "permissionMode" | "disallowedTools" | "engineLimits">;

export function accessLimits({
  permissionMode,
  disallowedTools,
  engineLimits,
}: AccessLimits = {}): AccessLimits {
  return {
    ...(permissionMode && { permissionMode }),
    ...(disallowedTools && { disallowedTools }),
    ...(engineLimits && { engineLimits }),
  };
}
