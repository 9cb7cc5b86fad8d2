import { mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import {
  CONTROL_FILE_NAME,
  CONTROL_FILE_VARIABLE,
  CONTROL_FOLDER_NAME,
  PROTOCOL_VERSION,
  type RuntimeControlDiscovery,
} from "../../shared/control/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import { OWNER_ONLY, readJsonFile, writeFileAtomic } from "../base/index.ts";
import { userHome } from "../config/index.ts";

export function discoveryPath(): string {
  return process.env[CONTROL_FILE_VARIABLE] || path.join(userHome(), CONTROL_FOLDER_NAME, CONTROL_FILE_NAME);
}

/** Says in `file` where the server listens. Answers how to take that back. */
export function announce(file: string, { url, token }: { url: string; token: string }): () => void {
  const discovery: RuntimeControlDiscovery = {
    protocolVersion: PROTOCOL_VERSION,
    url,
    token,
    pid: process.pid,
    updatedAt: Date.now(),
  };
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  writeFileAtomic(file, `${JSON.stringify(discovery)}\n`, { mode: OWNER_ONLY, isExpendable: true });
  return () => {
    // An application with another data folder may have started since, and the file is then its own.
    const read = readJsonFile(file);
    if (read.state === "ok" && fieldsOf(read.value).pid === process.pid) rmSync(file, { force: true });
  };
}
