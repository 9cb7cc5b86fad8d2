import type { InstanceLock } from "./types.ts";
export async function acquireInstanceLock(_userDataDir: string): Promise<InstanceLock | null> {
  return null;
}
