import { isSecureAddress } from "../../shared/addresses/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import { exchange, transportFault } from "./exchange.ts";
import type { Device, Fetch, ServiceClient, ServiceFailure, ServiceResult } from "./types.ts";

const ATTACHMENT_UPLOAD_TIMEOUT_MS = 60_000;

interface SkillEvent {
  readonly eventType: "install" | "update" | "uninstall" | "enable" | "disable";
  readonly skillId: string;
  readonly skillVersion?: string | null;
  readonly metadata?: LooseRecord;
}

export interface RuntimeDiagnostic {
  readonly claudeVersion?: string | null;
  readonly eventType?: string | null;
  readonly eventSubtype?: string | null;
  readonly normalizedKind?: string | null;
  readonly severity?: string;
  readonly turnPhase?: string | null;
  readonly sessionState?: unknown;
  readonly summary?: string | null;
  readonly trace?: LooseRecord;
}

interface UploadGrant {
  readonly token: string;
  readonly key: string;
  readonly uploadUrl: string;
  readonly publicUrl: string;
}

interface FeedbackAttachment {
  readonly name: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly width?: number;
  readonly height?: number;
  readonly sha256?: string;
  readonly data: Uint8Array<ArrayBuffer> | ArrayBuffer;
}

/** The requests that any area may make. None tries again by itself. */
export type ServiceOperations = ReturnType<typeof createOperations>["open"];
/** The requests that carry the account's secrets, or whose answer counts only once it is verified. */
export type GuardedOperations = ReturnType<typeof createOperations>["guarded"];

/** The service does not know the key that signed: the pair is new, or the service forgot it. */
export const shouldRetryAfterDeviceRegister = (error: string): boolean =>
  error === "DEVICE_KEY_NOT_REGISTERED" || error === "DEVICE_SIGNATURE_INVALID";

export function createOperations({ serviceFetch, proxyAwareFetch }: ServiceClient, device: Device) {
  const get = (pathname: string, query?: Record<string, string>) =>
    serviceFetch(query ? `${pathname}?${new URLSearchParams(query)}` : pathname);
  const post = (pathname: string, body: object) =>
    serviceFetch(pathname, { method: "POST", body: JSON.stringify(body) });
  /** No caller's record can speak for another device. */
  const postAsDevice = async (pathname: string, members: object = {}) =>
    post(pathname, { ...(await device.devicePayload()), ...members, deviceId: device.getDeviceId() });
  const registerDevice = () => postAsDevice("/api/devices/register");

  /** Makes the device known and asks once more, when its key was the reason of a refusal. */
  async function asKnownDevice(ask: () => Promise<ServiceResult>): Promise<ServiceResult> {
    const answer = await ask();
    if (answer.ok || !shouldRetryAfterDeviceRegister(answer.error)) return answer;
    return (await registerDevice()).ok ? ask() : answer;
  }

  // The registration at the start may have failed, and that must not keep the user from signing in.
  const guarded = {
    fetchClientConfig: (payload: object) => asKnownDevice(() => postAsDevice("/api/client/config", payload)),
    sendSmsCode: (phone: string) =>
      asKnownDevice(() =>
        post("/api/auth/sms/send", { phone: phone.trim(), purpose: "login", deviceId: device.getDeviceId() }),
      ),
    loginWithSms: ({ phone, code }: { readonly phone: string; readonly code: string }) =>
      asKnownDevice(() => postAsDevice("/api/auth/sms/login", { phone: phone.trim(), code: code.trim() })),
    refreshAccountAccessToken: (refreshToken: string) =>
      asKnownDevice(() => postAsDevice("/api/auth/session/refresh", { refreshToken })),
    logoutAccount: (refreshToken: string) =>
      asKnownDevice(() => post("/api/auth/session/logout", { refreshToken })),
    listOrganizations: (accessToken: string) =>
      asKnownDevice(() =>
        serviceFetch("/api/enterprise/organizations", {
          headers: { Authorization: `Bearer ${accessToken}` },
        }),
      ),
  };

  const open = {
    registerDevice,
    rotateDeviceKeypair: () =>
      device.rotateKeypair(({ publicKey, keyAlg }) =>
        postAsDevice("/api/devices/rotate-key", { newPublicKey: publicKey, newKeyAlg: keyAlg }),
      ),
    testConnection: () => get("/health"),

    reportUsage: (record: object) => postAsDevice("/api/usage/report", record),
    fetchUsageSummary: ({ historyDays = 30 } = {}) => postAsDevice("/api/usage/summary", { historyDays }),

    skillRegistry: () => get("/api/skills/registry"),
    reportSkillEvent: ({ eventType, skillId, skillVersion = null, metadata = {} }: SkillEvent) =>
      postAsDevice("/api/skills/events", { eventType, skillId, skillVersion, metadata }),
    workspaceAppCatalog: () => get("/api/apps/catalog"),
    workspaceAppDownload: (appId: string, channel = "stable") =>
      post(`/api/apps/${encodeURIComponent(appId)}/download`, { deviceId: device.getDeviceId(), channel }),

    latestRelease: (platform: string, version: string) => get("/api/releases/latest", { platform, version }),
    runtimePackArtifact: (pack: string, platform: string) =>
      get("/api/runtime-packs/artifact", { pack, platform }),
    legalKnowledgePackArtifact: (characterId: string) =>
      post("/api/legal-kb/artifact", { deviceId: device.getDeviceId(), characterId }),

    reportRuntimeDiagnostic: (diagnostic: RuntimeDiagnostic) =>
      postAsDevice("/api/diagnostics/runtime-traces", completeDiagnostic(diagnostic)),
    submitContactRequest: (request: object) => post("/api/contact-requests", request),
    requestFeedbackAttachmentUpload: (file: {
      readonly draftId: string;
      readonly fileName: string;
      readonly mimeType: string;
      readonly sizeBytes: number;
    }) => post("/api/contact-attachments/upload-token", file),
    uploadFeedbackAttachment: (upload: UploadGrant, attachment: FeedbackAttachment) =>
      uploadAttachment(proxyAwareFetch, upload, attachment),
  };

  return { open, guarded };
}

function completeDiagnostic(given: RuntimeDiagnostic): Required<RuntimeDiagnostic> {
  return {
    claudeVersion: given.claudeVersion ?? null,
    eventType: given.eventType ?? null,
    eventSubtype: given.eventSubtype ?? null,
    normalizedKind: given.normalizedKind ?? null,
    severity: given.severity ?? "warning",
    turnPhase: given.turnPhase ?? null,
    sessionState: given.sessionState ?? null,
    summary: given.summary ?? null,
    trace: given.trace ?? {},
  };
}

/** Goes to the storage that the grant names, not to the service: the grant's token stands for the signature. */
async function uploadAttachment(fetch: Fetch, upload: UploadGrant, attachment: FeedbackAttachment) {
  const { name, mimeType, sizeBytes, width = null, height = null, sha256 = null, data } = attachment;
  const body = new FormData();
  body.append("token", upload.token);
  body.append("key", upload.key);
  body.append("file", new Blob([data], { type: mimeType }), name);
  const failed = (facts: Partial<ServiceFailure>): ServiceFailure => ({
    ...facts,
    ok: false,
    error: facts.error || "ATTACHMENT_UPLOAD_FAILED",
  });
  // Screenshots and the token do not travel in the clear.
  if (!isSecureAddress(upload.uploadUrl)) return failed({ detail: "INSECURE_UPLOAD_URL" });
  try {
    const request = { method: "POST", body };
    const { isSuccess, status, json } = await exchange(
      fetch,
      upload.uploadUrl,
      request,
      ATTACHMENT_UPLOAD_TIMEOUT_MS,
    );
    if (!isSuccess) return failed({ error: textOf(json.error), status });
  } catch (error) {
    return failed({ detail: transportFault(error) });
  }
  const uploaded = {
    key: upload.key,
    url: upload.publicUrl,
    name,
    mimeType,
    sizeBytes,
    width,
    height,
    sha256,
  };
  return { ok: true as const, attachment: uploaded };
}
