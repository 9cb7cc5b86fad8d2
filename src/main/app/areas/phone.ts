import { registerMobilePairingIpc } from "../../channels/index.ts";
import { CommandLedger, createExternalCommandRuntime, PhoneControl } from "../../phone/index.ts";
import type { ExternalCommandServices, RuntimeEventBus, Turns } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

export interface PhoneCommandsArea {
  readonly externalCommands: ExternalCommandServices;
}

/** Comes before the turns, which put back the commands that waited at the last end. */
export function wirePhoneCommands({ lifeCycle }: Application): PhoneCommandsArea {
  const ledger = new CommandLedger();
  lifeCycle.onStop("phone commands", () => ledger.dispose());
  return {
    externalCommands: { createExternalCommandRuntime: (host) => createExternalCommandRuntime(host, ledger) },
  };
}

export function wirePhone(
  app: Application & ServiceArea & ProjectsArea & SessionsArea & { turns: Turns; eventBus: RuntimeEventBus },
): void {
  const { shell, lifeCycle, service, identity } = app;
  if (process.env.TOVIX_MOBILE_COMMAND === "0") {
    registerMobilePairingIpc(shell.channels, null);
    return;
  }
  const phone = new PhoneControl({ ...app, getDeviceId: identity.getDeviceId });
  registerMobilePairingIpc(shell.channels, phone);
  service.onPrincipalChange(() => phone.handlePrincipalChange());
  lifeCycle.when("windowOpen", "phone", () => phone.resume());
  lifeCycle.onStop("phone", () => phone.close());
}
