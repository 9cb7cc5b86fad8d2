export { type ArtifactRegistry, createLocalMedia, type LocalMedia } from "./local-media.ts";
export { installBlobProtocol, installLocalMediaProtocol } from "./schemes.ts";
