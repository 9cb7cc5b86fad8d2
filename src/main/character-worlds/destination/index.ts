export { DialogDestinationBroker } from "./dialog-broker.ts";
export { exportError } from "./errors.ts";
export { validFileName } from "./protocol.ts";
export { ReferenceDestinationBroker } from "./reference-broker.ts";
export { CharacterDestinationWriter } from "./writer.ts";
export type { DestinationCapability } from "./writer-results.ts";
