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
  const localMedia = createLocalMedia({
    registerArtifactPath,
    resolveArtifactReference,
    recordArtifactAlias,
  });
  installBlobProtocol(shell.schemes);
  installLocalMediaProtocol(shell.schemes, localMedia);
  return { localMedia };
}
