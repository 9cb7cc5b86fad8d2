export { CommandLedger } from "./commands/ledger.ts";
export { createExternalCommandRuntime } from "./commands/runtime.ts";
export type { PairingManager } from "./pairing/manager.ts";
export { PhoneControl } from "./phone-control.ts";
