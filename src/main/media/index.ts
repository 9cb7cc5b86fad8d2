export { type ArtifactRegistry, createLocalMedia } from "./local-media.ts";
export { installBlobProtocol, installLocalMediaProtocol } from "./schemes.ts";
