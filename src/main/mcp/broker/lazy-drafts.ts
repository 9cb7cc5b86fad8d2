import type { DraftLibrary } from "../../character-worlds/authoring/index.ts";
import { blobStoreDir, messageDbPath } from "../../config/index.ts";
import type { SaveDraft } from "./character-draft-tool.ts";

/**
 * Opens the message database at the first draft, beside the main process. It is opened without the main process's
 * recovery of turns, since another conversation's turn may be running. A failure is not kept: the next call tries again.
 */
export function createLazyDraftAuthoring(): SaveDraft {
  let library: DraftLibrary | undefined;
  return async (ownerScope, request) => {
    const { openDraftLibrary, saveDraft } = await import("../../character-worlds/authoring/index.ts");
    const { BlobStore, openMessageDatabase } = await import("../../store/index.ts");
    library ??= openDraftLibrary({
      blobs: new BlobStore(blobStoreDir()),
      db: openMessageDatabase(messageDbPath()),
    });
    return saveDraft(library, ownerScope, request);
  };
}
