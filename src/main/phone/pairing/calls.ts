/*
 * Sends the pairing requests to the service and brings every result to one shape: ok with the
 * json, or a failure with a code. authedPost fetches a token, posts, and tries once more with a
 * renewed token; answerOf then sorts the result, and grants reads the phones out of it. A refusal
 * comes back as a value, so callers test ok before they use the rest.
 */
import type { PhoneGrant } from "../../../shared/channels/index.ts";
import { type LooseRecord, plainText, recordsOf, textOf } from "../../../shared/values/index.ts";
import type { Service, ServiceResult } from "../../service/index.ts";

export type PairingService = Pick<Service, "serviceFetch" | "accessTokenForService" | "getServiceSettings">;

export type Failure = { readonly ok: false; readonly code: string };
type Answer = { readonly ok: true; readonly json: LooseRecord } | Failure;

export const LOGIN_REQUIRED = "ACCOUNT_LOGIN_REQUIRED";

/** Each call's path, and its code for an answer that says neither yes nor no. */
const CALLS = {
  challenge: ["pairing/challenge", "PAIRING_CHALLENGE_FAILED"],
  direct: ["direct/create", "DIRECT_CREATE_FAILED"],
  list: ["pairing/list", "PAIRING_LIST_FAILED"],
  pending: ["pairing/pending", "PAIRING_PENDING_FAILED"],
  approve: ["pairing/approve", "PAIRING_APPROVE_FAILED"],
  deny: ["pairing/deny", "PAIRING_DENY_FAILED"],
  revoke: ["pairing/revoke", "PAIRING_REVOKE_FAILED"],
} as const;

export function createPairingCalls(service: PairingService, deviceId: string) {
  async function authedPost(
    call: keyof typeof CALLS,
    members: LooseRecord = {},
    renewed = false,
  ): Promise<Answer> {
    const access = await service.accessTokenForService({ renewed });
    // Whoever is signed in and offline must not be told to sign in.
    if (!access.ok) return { ok: false, code: "transient" in access ? access.error : LOGIN_REQUIRED };
    const [path, unclearCode] = CALLS[call];
    const result = await service.serviceFetch(`/api/mobile/${path}`, {
      method: "POST",
      body: JSON.stringify({ deviceId, ...members }),
      headers: { Authorization: `Bearer ${access.accessToken}` },
    });
    // The second try has renewed set, so another 401 goes on to answerOf and the recursion ends
    // there.
    if (!result.ok && result.status === 401 && !renewed) return authedPost(call, members, true);
    return answerOf(result, unclearCode);
  }

  return {
    authedPost,
    async grants(call: "list" | "pending"): Promise<{ ok: true; grants: PhoneGrant[] } | Failure> {
      const answer = await authedPost(call);
      return answer.ok ? { ok: true, grants: grantsOf(answer.json) } : answer;
    },
    // This call passes no token and no device id, so it does not depend on a sign-in.
    capabilities: async () =>
      answerOf(await service.serviceFetch("/api/mobile/capabilities"), "MOBILE_CAPABILITIES_UNAVAILABLE"),
  };
}

/**
 * There are two ways to fail: the request itself, which brings its own error, and a json whose ok
 * is not exactly true. For deny, a json of { ok: false } without a code gives PAIRING_DENY_FAILED.
 */
function answerOf(result: ServiceResult, unclearCode: string): Answer {
  if (!result.ok) return { ok: false, code: result.error };
  return result.json.ok === true ? result : { ok: false, code: textOf(result.json.code) || unclearCode };
}

/**
 * A grant without an id is dropped, because connecting, remembering and revoking all go by the id.
 */
function grantsOf({ grants }: LooseRecord): PhoneGrant[] {
  return recordsOf(grants)
    .map((grant) => ({
      ...grant,
      grantId: plainText(grant.grantId),
      mobileDeviceId: plainText(grant.mobileDeviceId),
      status: textOf(grant.status),
    }))
    .filter(({ grantId }) => grantId);
}

/** The service writes a time as text or as milliseconds. Empty for anything else. */
export function expiryText({ expiresAt }: LooseRecord): string {
  // toISOString throws on an invalid date, so the test for NaN has to come before it.
  const time = new Date(typeof expiresAt === "number" ? expiresAt : textOf(expiresAt));
  return Number.isNaN(time.getTime()) ? "" : time.toISOString();
}
