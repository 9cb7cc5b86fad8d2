import { isKeptFromView } from "../../files/index.ts";
import {
  createLocalMedia,
  installBlobProtocol,
  installLocalMediaProtocol,
  recordArtifactAlias,
  registerArtifactPath,
  resolveArtifactReference,
} from "../../media/index.ts";
import type { Application } from "../application.ts";

export type MediaArea = { readonly localMedia: ReturnType<typeof createLocalMedia> };

export function wireMedia({ shell }: Application): MediaArea {
  const registry = { registerArtifactPath, resolveArtifactReference, recordArtifactAlias };
  const localMedia = createLocalMedia(registry, isKeptFromView);
  installBlobProtocol(shell.schemes);
  installLocalMediaProtocol(shell.schemes, localMedia);
  return { localMedia };
}
