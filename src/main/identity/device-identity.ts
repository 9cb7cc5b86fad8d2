import { randomUUID } from "node:crypto";
import { hostname, userInfo } from "node:os";
import { textOf } from "../../shared/values/index.ts";
import {
  createSigningKeys,
  errorMessage,
  getLogger,
  sha256Hex,
  signDetached,
  stableStringify,
} from "../base/index.ts";
import { appVersion } from "../config/index.ts";
import type { Secrets } from "../secrets/index.ts";
import { deviceState, getDeviceId } from "./device-id.ts";
import { stableMachineId } from "./machine-id.ts";

interface DeviceKeypair {
  readonly publicKey: string;
  readonly privateKey: string;
  readonly keyAlg: string;
}

const KEY_ALG = "ed25519";
const log = getLogger("identity");

const createDeviceKeypair = (): DeviceKeypair => ({ ...createSigningKeys(), keyAlg: KEY_ALG });

/** The key pair of this installation, and the requests that it signs. A pair that cannot be stored serves until the end. */
export class DeviceIdentity {
  readonly #secrets: Secrets | null;
  /** One promise for all callers, so that requests which begin together do not each make a pair. */
  #keypair: Promise<DeviceKeypair> | null = null;

  /** Without `secrets` the pair is this run's alone, and a stored one is left as it is. */
  constructor(secrets: Secrets | null) {
    this.#secrets = secrets;
  }

  getDeviceId(): string {
    return getDeviceId();
  }

  async devicePayload() {
    const { publicKey, keyAlg } = await this.#getDeviceKeypair();
    return {
      deviceId: getDeviceId(),
      fingerprintHash: fingerprintHash(),
      platform: process.platform,
      arch: process.arch,
      appVersion: appVersion(),
      publicKey,
      keyAlg,
    };
  }

  /** For one attempt. The query is not signed. */
  async requestSignatureHeaders(method: string, pathname: string, body: string) {
    const { privateKey, keyAlg } = await this.#getDeviceKeypair();
    const request = {
      method: method.toUpperCase(),
      pathname: pathname.split("?", 1)[0],
      timestamp: new Date().toISOString(),
      nonce: randomUUID(),
      bodyHash: sha256Hex(canonicalBody(body)),
    };
    return {
      "X-Tovix-Device-Id": getDeviceId(),
      "X-Tovix-Key-Alg": keyAlg,
      "X-Tovix-Timestamp": request.timestamp,
      "X-Tovix-Nonce": request.nonce,
      "X-Tovix-Body-Sha256": request.bodyHash,
      "X-Tovix-Signature": signDetached(request, privateKey),
    };
  }

  async rotateKeypair<Answer extends { readonly ok: boolean }>(
    announce: (next: Omit<DeviceKeypair, "privateKey">) => Promise<Answer>,
  ): Promise<Answer> {
    const next = createDeviceKeypair();
    const answer = await announce({ publicKey: next.publicKey, keyAlg: next.keyAlg });
    if (!answer.ok) return answer;
    this.#keypair = Promise.resolve(next);
    await this.#storeDeviceKeypair(next);
    return answer;
  }

  #getDeviceKeypair(): Promise<DeviceKeypair> {
    this.#keypair ??= this.#loadOrCreate();
    return this.#keypair;
  }

  async #loadOrCreate(): Promise<DeviceKeypair> {
    const record = deviceState.readOr({});
    const publicKey = textOf(record.publicKey);
    const privateKey = await this.#secrets?.unprotectSecret(record.privateKey);
    if (publicKey && privateKey) return { publicKey, privateKey, keyAlg: textOf(record.keyAlg) || KEY_ALG };
    const keypair = createDeviceKeypair();
    await this.#storeDeviceKeypair(keypair);
    return keypair;
  }

  async #storeDeviceKeypair({ publicKey, privateKey, keyAlg }: DeviceKeypair): Promise<void> {
    if (!this.#secrets) return;
    try {
      const sealed = await this.#secrets.protectSecret(privateKey);
      const deviceId = getDeviceId();
      const now = new Date().toISOString();
      const key = { publicKey, privateKey: sealed, keyAlg, keyCreatedAt: now };
      deviceState.update((record) => ({ deviceId, createdAt: now, ...record, ...key }));
    } catch (error) {
      log.warn("the device key serves this run only: %s", errorMessage(error));
    }
  }
}

/** The hash must not depend on the order of members or on blanks. */
function canonicalBody(body: string): string {
  try {
    const value: unknown = JSON.parse(body);
    return value ? stableStringify(value) : "";
  } catch {
    return "";
  }
}

function fingerprintHash(): string {
  return sha256Hex([stableMachineId(), hostname(), process.platform, process.arch, loginName()].join("|"));
}

/** A user id without an entry in the system's list of users has no name. */
function loginName(): string {
  try {
    return userInfo().username;
  } catch {
    return "";
  }
}
