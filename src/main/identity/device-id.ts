import { createHash, randomUUID } from "node:crypto";
import {
  errorMessage,
  getLogger,
  isPlainRecord,
  OWNER_ONLY,
  readJsonFile,
  reportStartupProblem,
  setAsideDamagedFile,
  writeJsonFileAtomic,
} from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { stableMachineId } from "./machine-id.ts";

const deviceFilePath = () => userDataPath("device-state.json");

/** Ids that could not be stored, by file: one process must not change its identity between two calls. */
const unstored = new Map<string, string>();

/** The same machine gets the same id again after its data folder was wiped, when the system can name it. */
export function deriveDeviceId(machineId: string): string {
  const id = machineId.trim();
  if (!id) return `dev_${randomUUID()}`;
  return `dev_${createHash("sha256").update(`tovix-device|${id}`).digest("hex").slice(0, 32)}`;
}

/**
 * The id of this installation, made and stored on first use. While nobody is signed in it owns what is
 * stored, so it never changes once it is there, and it never fails for want of a readable file.
 */
export function getDeviceId(machineId: () => string = stableMachineId): string {
  const filePath = deviceFilePath();
  const record = readDeviceRecord(filePath);
  if (record && typeof record.deviceId === "string" && record.deviceId) return record.deviceId;

  const deviceId = unstored.get(filePath) ?? deriveDeviceId(machineId());
  unstored.set(filePath, deviceId);
  if (record) storeDeviceId(filePath, record, deviceId);
  return deviceId;
}

/** Undefined when a damaged file could not be moved away: then nothing may be written over it. */
function readDeviceRecord(filePath: string): Record<string, unknown> | undefined {
  const file = readJsonFile(filePath);
  if (file.state === "missing") return {};
  if (file.state === "ok" && isPlainRecord(file.value)) return file.value;
  const reason = file.state === "damaged" ? file.reason : "The file holds no record.";
  reportStartupProblem({ file: filePath, reason });
  try {
    setAsideDamagedFile(filePath);
    return {};
  } catch {
    return undefined;
  }
}

function storeDeviceId(filePath: string, record: Record<string, unknown>, deviceId: string): void {
  try {
    const createdAt = new Date().toISOString();
    writeJsonFileAtomic(filePath, { ...record, deviceId, createdAt }, { mode: OWNER_ONLY });
    unstored.delete(filePath);
  } catch (error) {
    getLogger("identity").warn("the device id was not stored: %s", errorMessage(error));
  }
}
