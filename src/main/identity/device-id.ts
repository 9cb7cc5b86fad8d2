import { randomUUID } from "node:crypto";
import { textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, recordDocument, sha256Hex } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { stableMachineId } from "./machine-id.ts";

const deviceFilePath = () => userDataPath("device-state.json");
/** Backed up, since an id that was not derived from the machine's cannot be made again. */
export const deviceState = recordDocument(deviceFilePath, { mode: OWNER_ONLY, backup: "same" });

/** Ids that stand in their file, by file. Every event asks for its owner, and must not cost a read. */
const stored = new Map<string, string>();
/** Ids that could not be stored, by file: one process must not change its identity between two calls. */
const unstored = new Map<string, string>();

/** The same machine gets the same id again after its data folder was wiped, when the system can name it. */
export function deriveDeviceId(machineId: string): string {
  const id = machineId.trim();
  if (!id) return `dev_${randomUUID()}`;
  return `dev_${sha256Hex(`tovix-device|${id}`).slice(0, 32)}`;
}

/**
 * The id of this installation, made and stored on first use. While nobody is signed in it owns what is
 * stored, so it never changes once it is there, and it never fails for want of a readable file.
 */
export function getDeviceId(machineId: () => string = stableMachineId): string {
  const filePath = deviceFilePath();
  const storedId = stored.get(filePath) ?? textOf(deviceState.readOr({}).deviceId);
  if (storedId) {
    stored.set(filePath, storedId);
    return storedId;
  }

  const deviceId = unstored.get(filePath) ?? deriveDeviceId(machineId());
  unstored.set(filePath, deviceId);
  try {
    deviceState.update((record) => ({ ...record, deviceId, createdAt: new Date().toISOString() }));
    unstored.delete(filePath);
  } catch (error) {
    getLogger("identity").warn("the device id was not stored: %s", errorMessage(error));
  }
  return deviceId;
}
