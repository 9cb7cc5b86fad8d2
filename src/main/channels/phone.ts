/*
 * Lets the page pair phones with the app and manage the devices that were paired. Each channel
 * passes its call to `ask`, which fetches the pairing manager for that one call and returns what
 * the manager answers. Phone control that is switched off, and a call that fails, both come back
 * as a code.
 */
import { assistantMembers } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { PairingManager, PhoneControl } from "../phone/index.ts";
import { fields, optionalText, serve, text } from "./serve.ts";

/** `phone` is null when phone control is switched off. */
export function registerMobilePairingIpc(channels: ShellChannels, phone: PhoneControl | null): void {
  async function ask<Answer>(call: (manager: PairingManager) => Promise<Answer>) {
    // Tested at each call and not at registration, so the channels exist either way and the page
    // gets an answer.
    if (!phone) return { ok: false, code: "MOBILE_COMMAND_DISABLED" } as const;
    try {
      // The inner `await` fetches the manager, the outer one keeps a rejected call inside this
      // `try`; without it the rejection would pass the `catch` by.
      return await call(await phone.pairing());
    } catch (error) {
      getLogger("mobile-pairing").warn("mobile pairing ipc failed: %s", errorMessage(error));
      // The page gets one fixed code for all failures; the message goes to the log alone.
      return { ok: false, code: "MOBILE_PAIRING_IPC_ERROR" } as const;
    }
  }

  serve(channels, assistantMembers.mobilePairingCreateChallenge, []).with(() =>
    ask((manager) => manager.createChallenge()),
  );
  serve(channels, assistantMembers.mobilePairingCreateDirectCode, []).with(() =>
    ask((manager) => manager.createDirectCode()),
  );
  serve(channels, assistantMembers.mobilePairingPollPending, []).with(() =>
    ask((manager) => manager.pollPending()),
  );
  serve(channels, assistantMembers.mobilePairingListDevices, []).with(() =>
    ask((manager) => manager.listDevices()),
  );
  serve(channels, assistantMembers.mobilePairingApprove, [text]).with((grantId) =>
    ask((manager) => manager.approve(grantId)),
  );
  serve(channels, assistantMembers.mobilePairingDeny, [text]).with((grantId) =>
    ask((manager) => manager.deny(grantId)),
  );
  serve(channels, assistantMembers.mobilePairingRevoke, [
    fields({ grantId: text, reason: optionalText }),
  ]).with(({ grantId, reason }) => ask((manager) => manager.revoke(grantId, reason)));
  serve(channels, assistantMembers.mobilePairingStatus, []).with(() => ask((manager) => manager.status()));
}
