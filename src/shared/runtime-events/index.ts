export * from "./dispatch-outcome-texts.ts";
export * from "./payloads.ts";
export * from "./runtime-contract.ts";
export * from "./runtime-event.ts";
