import { loadSettingsEnv, normalizeToTovixEnv, type ProductEnvironment } from "../config/index.ts";

/** Where model settings come from beside the user's settings file, weakest first. */
export interface ProductEnvironmentServices {
  getRemoteRuntimeEnvSync(): ProductEnvironment;
  getActivePresetEnv(): ProductEnvironment;
  getUserApiEnv(): ProductEnvironment;
}

/** The model configuration that holds now. */
export function resolveTovixEnv(services: ProductEnvironmentServices): ProductEnvironment {
  return normalizeToTovixEnv({
    ...loadSettingsEnv(),
    ...services.getRemoteRuntimeEnvSync(),
    ...services.getActivePresetEnv(),
    ...services.getUserApiEnv(),
  });
}
