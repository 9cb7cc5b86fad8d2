export * from "./artifact-registry.ts";
export { type ArtifactRegistry, createLocalMedia } from "./local-media.ts";
export { createMediaResultTracker } from "./result-tracker.ts";
export { installBlobProtocol, installLocalMediaProtocol } from "./schemes.ts";
