import { createLocalMedia, installBlobProtocol, installLocalMediaProtocol } from "../../media/index.ts";
import { artifactRegistry } from "../../pending/workspace.ts";
import type { Application } from "../application.ts";

export type MediaArea = { readonly localMedia: ReturnType<typeof createLocalMedia> };

export function wireMedia({ shell }: Application): MediaArea {
  const localMedia = createLocalMedia(artifactRegistry);
  installBlobProtocol(shell.schemes);
  installLocalMediaProtocol(shell.schemes, localMedia);
  return { localMedia };
}
