/*
 * Keeps at most one bridge to a paired phone and decides which phone that is. A grant comes from
 * the service's list, from an approval or from the poll after a direct code, and each of these
 * ends in connect, which alone starts a bridge. The methods share link, the revoked grants, the
 * timers and the end of the direct code, and any of these can change during an await. connect
 * therefore tests for itself whether the manager is closed or the grant is cut off.
 */
import type { PhoneGrant } from "../../../shared/channels/index.ts";
import { fieldsOf, plainText, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { Bridge, BridgeOptions } from "../relay/bridge.ts";
import { buildQrPayload } from "./addresses.ts";
import { createPairingCalls, expiryText, LOGIN_REQUIRED, type PairingService } from "./calls.ts";
import { noteRevocation, type RememberedGrant, unconfirmedRevocations } from "./remembered.ts";

const DIRECT_POLL_MS = 3_000;
/** For a direct code whose end the service does not name. */
const DIRECT_LIFE_MS = 10 * 60_000;
const RESUME_RETRY_MS = 30_000;

interface ManagerOptions {
  readonly service: PairingService;
  readonly desktopDeviceId: string;
  readonly remembered: RememberedGrant;
  getRelayUrl(): string;
  startBridge(options: BridgeOptions): Bridge;
}

export type PairingManager = ReturnType<typeof createMobilePairingManager>;

const log = getLogger("mobile-pairing");

/** Pairs phones through the service, and holds the bridge to one of them. It serves one sign-in, up to `close`. */
export function createMobilePairingManager(options: ManagerOptions) {
  const { service, desktopDeviceId, remembered } = options;
  const calls = createPairingCalls(service, desktopDeviceId);
  /** The user has cut these off in this run. A list that was under way may still name them. */
  const revoked = new Set<string>();
  /** The phones that wait for approval, by grant. */
  const askingPhones = new Map<string, string>();
  // Timeouts that have not fired yet, kept so that close can clear them. Each one takes itself out
  // when it fires.
  const timers = new Set<NodeJS.Timeout>();
  // Replaced as a whole and not changed in place: listDevices compares it by identity to notice
  // that a bridge was started or stopped while it waited.
  let link: { readonly grantId: string; readonly bridge: Bridge } | null = null;
  // In milliseconds, and 0 until a direct code is made. It also tells codes apart: a poll that
  // carries another end belongs to an older code and stops.
  let directCodeEnd = 0;
  let isClosed = false;

  /** Every phone is, while nobody can tell which were revoked. */
  const isCutOff = (grantId: string) =>
    revoked.has(grantId) || (unconfirmedRevocations()?.includes(grantId) ?? true);

  // While the revocations cannot be read this is empty, and a list that arrives then stops the
  // running bridge.
  const activeOf = (grants: readonly PhoneGrant[]) =>
    grants.filter(({ grantId, status }) => status === "active" && !isCutOff(grantId));

  function later(delayMs: number, work: () => Promise<void>): void {
    if (isClosed) return;
    // unref lets the process end while a poll or a retry is still waiting.
    const timer = setTimeout(() => {
      timers.delete(timer);
      work().catch((error: unknown) => log.warn("looking for a phone failed: %s", errorMessage(error)));
    }, delayMs).unref();
    timers.add(timer);
  }

  function stopBridge(): void {
    link?.bridge.stop();
    link = null;
  }

  function connect({ grantId, mobileDeviceId }: Pick<PhoneGrant, "grantId" | "mobileDeviceId">): void {
    // The phone that is already linked is left alone, so repeated lists do not restart its bridge.
    if (isClosed || link?.grantId === grantId || isCutOff(grantId)) return;
    const relayUrl = options.getRelayUrl();
    if (!relayUrl) {
      log.warn("pairing approved but relay bridge not started: no safe relay address");
      return;
    }
    // The token is fetched at each call and not kept here, so a renewed one is used as soon as the
    // bridge asks. A failed fetch gives null.
    const getToken: BridgeOptions["getToken"] = async ({ renewed }) => {
      const access = await service.accessTokenForService({ renewed });
      return access.ok ? access.accessToken : null;
    };
    // The old bridge is stopped only after an address was found, so a missing address leaves a
    // running bridge as it is.
    stopBridge();
    const bridge = options.startBridge({ relayUrl, grantId, desktopDeviceId, mobileDeviceId, getToken });
    link = { grantId, bridge };
    remembered.write(grantId);
  }

  /** Also brings the bridge in line with the list: to the phone of last time, else the first, else none. */
  async function listDevices() {
    const before = link;
    const answer = await calls.grants("list");
    // An approval that came meanwhile is newer than this list.
    if (!answer.ok || isClosed || link !== before) return answer;
    const active = activeOf(answer.grants);
    // The linked phone goes before the remembered one. Without a link, and with grants A and B
    // active and B remembered, B is connected; once B is gone from the list, A is.
    const lastId = link?.grantId ?? remembered.read();
    const grant = active.find(({ grantId }) => grantId === lastId) ?? active[0];
    if (grant) connect(grant);
    else {
      stopBridge();
      // While a direct code lasts, the remembered value must not become null. PhoneControl.resume
      // would take null for "no phone" and not look at the list at the next start, though a phone
      // may have come by the code.
      if (Date.now() > directCodeEnd) remembered.write(null);
    }
    return answer;
  }

  /** At a start the network may not be there yet. */
  async function resume(): Promise<void> {
    const answer = await listDevices();
    // Without a sign-in a retry would bring nothing, and PhoneControl makes a new manager when the
    // user changes.
    if (!answer.ok && answer.code !== LOGIN_REQUIRED) later(RESUME_RETRY_MS, resume);
  }

  /** Nobody approves a phone that comes by a direct code, so only the list tells of it. */
  function awaitDirectPhone(known: ReadonlySet<string>, end: number): void {
    // The next look is set 3 seconds after the answer to the last one, so a slow service does not
    // make the looks of one poll overlap.
    later(DIRECT_POLL_MS, async () => {
      if (end !== directCodeEnd) return;
      const answer = await calls.grants("list");
      // A failed list counts as nobody having come, and the poll goes on until the code ends.
      const arrived = answer.ok && activeOf(answer.grants).find(({ grantId }) => !known.has(grantId));
      if (arrived) connect(arrived);
      else if (Date.now() < end) awaitDirectPhone(known, end);
    });
  }

  async function pollPending() {
    const answer = await calls.grants("pending");
    // The entries stay after an approval or a denial. They spare approve another question for a
    // grant that was seen before.
    if (answer.ok) for (const grant of answer.grants) askingPhones.set(grant.grantId, grant.mobileDeviceId);
    return answer;
  }

  return {
    listDevices,
    pollPending,
    resume,

    async createChallenge() {
      const answer = await calls.authedPost("challenge");
      if (!answer.ok) return answer;
      const { json } = answer;
      const { apiBaseUrl } = service.getServiceSettings();
      const qr = await buildQrPayload(apiBaseUrl, plainText(json.token), desktopDeviceId);
      return { ok: true, challengeId: plainText(json.challengeId), expiresAt: expiryText(json), qr } as const;
    },

    async createDirectCode() {
      // Read before the code exists, so that a phone which uses the code at once still counts as
      // new.
      const before = await calls.grants("list");
      const answer = await calls.authedPost("direct");
      if (!answer.ok) return answer;
      const { codeId, code, password } = answer.json;
      const expiresAt = expiryText(answer.json);
      // Date.parse gives NaN when the service named no readable time, and the code then counts as
      // valid for ten minutes from now.
      directCodeEnd = Date.parse(expiresAt) || Date.now() + DIRECT_LIFE_MS;
      remembered.write(link?.grantId ?? "");
      // If the list could not be read, the linked phone alone counts as known.
      const known = before.ok ? activeOf(before.grants) : link ? [link] : [];
      awaitDirectPhone(new Set(known.map(({ grantId }) => grantId)), directCodeEnd);
      return {
        ok: true,
        codeId: plainText(codeId),
        code: plainText(code),
        password: plainText(password),
        expiresAt,
      } as const;
    },

    async approve(grantId: string) {
      if (!grantId) return { ok: false, code: "PAIRING_APPROVE_INVALID" } as const;
      // The bridge must know whose commands to take.
      const pending = askingPhones.has(grantId) ? null : await pollPending();
      if (pending && !pending.ok) return pending;
      const answer = await calls.authedPost("approve", { grantId });
      if (!answer.ok) return answer;
      connect({ grantId, mobileDeviceId: askingPhones.get(grantId) ?? "" });
      // The approval holds even when connect found no relay address, so bridged tells separately
      // whether a bridge is held.
      return { ok: true, grantId, status: "active", bridged: link !== null } as const;
    },

    async deny(grantId: string) {
      if (!grantId) return { ok: false, code: "PAIRING_DENY_INVALID" } as const;
      const answer = await calls.authedPost("deny", { grantId });
      return answer.ok ? ({ ok: true, grantId, status: "denied" } as const) : answer;
    },

    async revoke(grantId: string, reason?: string) {
      if (!grantId) return { ok: false, code: "PAIRING_REVOKE_INVALID" } as const;
      // The phone is cut off here before the service is asked, so a failed request still leaves it
      // disconnected and kept out. The entry in the file, if it could be written, holds after a
      // restart too.
      revoked.add(grantId);
      noteRevocation(grantId, "unconfirmed");
      if (link?.grantId === grantId) {
        stopBridge();
        remembered.write(null);
      }
      const answer = await calls.authedPost("revoke", { grantId, reason });
      if (!answer.ok) return answer;
      // The file lets go of the grant now, while the revoked set keeps it for the rest of the run.
      noteRevocation(grantId, "confirmed");
      return { ok: true, grantId, status: "revoked" } as const;
    },

    async status() {
      // A service that does not answer leaves the status ok: whether the bridge is connected is
      // known here, and the failure goes into capabilityError.
      const answer = await calls.capabilities();
      const json = answer.ok ? answer.json : {};
      return {
        ok: true,
        bridged: link?.bridge.isConnected() ?? false,
        capabilities: answer.ok ? fieldsOf(json.capabilities) : null,
        capabilityPhase: textOf(json.phase),
        capabilityFallback: textOf(json.fallback) || "chat_only",
        capabilityError: answer.ok ? null : answer.code,
      } as const;
    },

    /** Calls that are still under way connect nothing afterwards. */
    close(): void {
      // later and connect test this flag, so no timer or bridge is added after the clean-up below.
      isClosed = true;
      for (const timer of timers) clearTimeout(timer);
      stopBridge();
    },
  };
}
