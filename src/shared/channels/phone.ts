import type { LooseRecord } from "../values/index.ts";
import { call, plain } from "./member.ts";

/** The pairing channels have their code in `code`; only a failure of the connection has one in `error`. */
type PairingResult<Fields extends object> =
  ({ ok: true } & Fields) | { ok: false; code: string; error?: undefined };

/** A phone that is paired with this desktop, or that asks to be. */
export interface PhoneGrant {
  grantId: string;
  mobileDeviceId: string;
  status: string;
  [field: string]: unknown;
}

export interface PairingChallenge {
  challengeId: string;
  expiresAt: string;
  qr: {
    v: 1;
    url: string;
    token: string;
    desktopDeviceId: string;
    scanUrl: string;
    /** A data URL of the code to scan; empty when it could not be drawn. */
    image: string;
  };
}

type GrantAnswer<Status extends string, Fields extends object = object> = PairingResult<
  { grantId: string; status: Status } & Fields
>;

export const phoneMembers = {
  mobilePairingCreateChallenge: call<PairingResult<PairingChallenge>>("mobile-pairing:create-challenge"),
  /** Shown once: whoever enters both connects without being approved. */
  mobilePairingCreateDirectCode: call<
    PairingResult<{ codeId: string; code: string; password: string; expiresAt: string }>
  >("mobile-pairing:create-direct-code"),
  mobilePairingPollPending: call<PairingResult<{ grants: PhoneGrant[] }>>("mobile-pairing:poll-pending"),
  mobilePairingListDevices: call<PairingResult<{ grants: PhoneGrant[] }>>("mobile-pairing:list-devices"),
  mobilePairingApprove: call<[grantId: string], GrantAnswer<"active", { bridged: boolean }>>(
    "mobile-pairing:approve",
    plain,
  ),
  mobilePairingDeny: call<[grantId: string], GrantAnswer<"denied">>("mobile-pairing:deny", plain),
  mobilePairingRevoke: call<[request: { grantId: string; reason?: string }], GrantAnswer<"revoked">>(
    "mobile-pairing:revoke",
    plain,
  ),
  mobilePairingStatus:
    call<
      PairingResult<{
        bridged: boolean;
        capabilities: LooseRecord | null;
        capabilityPhase: string;
        capabilityFallback: string;
        capabilityError: string | null;
      }>
    >("mobile-pairing:status"),
};
