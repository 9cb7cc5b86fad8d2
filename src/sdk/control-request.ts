import { readFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { homedir } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import {
  CONTROL_FILE_NAME,
  CONTROL_FILE_VARIABLE,
  CONTROL_FOLDER_NAME,
  PROTOCOL_VERSION,
} from "../shared/control/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../shared/values/index.ts";
import { SdkError } from "./errors.ts";
import type { SdkOptions } from "./types.ts";

const HEALTH_MS = 1_500;
export const REQUEST_MS = 35_000;

export interface ControlAddress {
  readonly url: string;
  readonly token: string;
}

export function runtimeControlDiscoveryPath({ controlFile }: SdkOptions = {}): string {
  return (
    controlFile ||
    process.env[CONTROL_FILE_VARIABLE] ||
    path.join(homedir(), CONTROL_FOLDER_NAME, CONTROL_FILE_NAME)
  );
}

/** The server that the file names, once it has shown that it is one: after a crash a stranger may have its port. */
export async function reachServer(discoveryFile: string): Promise<ControlAddress> {
  const address = readDiscovery(discoveryFile);
  const health = address && (await askServer(address, "/v1/health", undefined, HEALTH_MS));
  if (!address || health?.protocolVersion !== PROTOCOL_VERSION)
    throw new SdkError("TOVIX_DESKTOP_RUNTIME_UNAVAILABLE");
  return address;
}

function readDiscovery(file: string): ControlAddress | null {
  const found = parseRecord(() => readFileSync(file, "utf8"));
  const url = textOf(found.url).replace(/\/$/, "");
  const token = textOf(found.token);
  const isValid = found.protocolVersion === PROTOCOL_VERSION && /^http:\/\/127\.0\.0\.1:\d+$/.test(url);
  return isValid && token && isOurProcess(found.pid) ? { url, token } : null;
}

function isOurProcess(pid: unknown): boolean {
  try {
    return Number.isSafeInteger(pid) && Number(pid) > 0 && process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}

/** What is missing or no JSON reads as a record without fields, which no caller takes for a success. */
function parseRecord(read: () => string): LooseRecord {
  try {
    return fieldsOf(JSON.parse(read()));
  } catch {
    return {};
  }
}

/** A GET without a body, else a POST. Not `fetch`: that gives up after five minutes, and may use a proxy. */
export function sendRequest(
  { url, token }: ControlAddress,
  route: string,
  body: object | undefined,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  return new Promise((resolve, reject) => {
    request(url + route, { method: body ? "POST" : "GET", headers, signal, agent: false }, resolve)
      .on("error", reject)
      .end(body && JSON.stringify(body));
  });
}

/** The server's answer when it says `ok`; else an `SdkError` with the server's code. */
export async function askServer(
  address: ControlAddress,
  route: string,
  body: object | undefined,
  limitMs = REQUEST_MS,
): Promise<LooseRecord> {
  const answered = sendRequest(address, route, body, AbortSignal.timeout(limitMs)).then(readAnswer);
  return answered.catch((cause: unknown) => {
    // The system's own codes, such as ECONNREFUSED, must not pass for codes of the server.
    throw cause instanceof SdkError ? cause : new Error(`The workbench did not answer ${route}.`, { cause });
  });
}

export async function readAnswer(response: IncomingMessage): Promise<LooseRecord> {
  const written = await text(response);
  const answer = parseRecord(() => written);
  const status = response.statusCode ?? 0;
  if (status >= 200 && status < 300 && answer.ok === true) return answer;
  const code = textOf(answer.error) || "TOVIX_RUNTIME_CONTROL_FAILED";
  throw new SdkError(code, textOf(answer.detail) || code, { status });
}
