import type { HookServices } from "../turn/index.ts";

/** The user has no programs that watch or refuse. */
export const hooks: HookServices = {
  run: async () => ({ allow: true }),
};
