/*
 * Wires the pairing manager to the service, the relay bridge and the turn events of the
 * application. Frames of a seat go out through its bridge, and turn events reach the seat while
 * that bridge is connected.
 */
import { resolveSettingsEnvValue } from "../../config/index.ts";
import type { Service } from "../../service/index.ts";
import type { RuntimeEventBus } from "../../turn/index.ts";
import { type Desk, PhoneSeat } from "../phone-seat.ts";
import { createMobileAgentBridge } from "../relay/bridge.ts";
import { relayUrlOf } from "./addresses.ts";
import { createMobilePairingManager, type PairingManager } from "./manager.ts";
import type { RememberedGrant } from "./remembered.ts";

export interface PhoneSurroundings extends Desk {
  readonly service: Service;
  readonly eventBus: Pick<RuntimeEventBus, "addObserver">;
  getDeviceId(): string;
}

/** Puts the manager together with the real relay. Each bridge has a seat of its own, which watches turns while it lives. */
export function openPairing(surroundings: PhoneSurroundings, remembered: RememberedGrant): PairingManager {
  const { service, eventBus } = surroundings;
  return createMobilePairingManager({
    service,
    remembered,
    desktopDeviceId: surroundings.getDeviceId(),
    // Read anew for each connection. The value from the environment counts only when the settings
    // name no address.
    getRelayUrl: () =>
      relayUrlOf(
        service.getServiceSettings().apiBaseUrl ||
          resolveSettingsEnvValue("TOVIX_MOBILE_RELAY_URL", service.getRemoteRuntimeEnvSync),
      ),
    startBridge(options) {
      // Seat and bridge need each other. The arrow reads bridge only when a frame is sent, which
      // must not happen before the next statement has run.
      const seat: PhoneSeat = new PhoneSeat(surroundings, (frame) => bridge.project(frame));
      const bridge = createMobileAgentBridge(options, seat);
      // Events that come while the bridge is not connected are dropped and not kept for later.
      const stopWatching = eventBus.addObserver((sessionId, events) => {
        if (bridge.isConnected()) seat.observe(sessionId, events);
      });
      return {
        ...bridge,
        // Takes the place of the stop that was spread in above; without it the observer would
        // outlive its bridge.
        stop() {
          stopWatching();
          bridge.stop();
        },
      };
    },
  });
}
