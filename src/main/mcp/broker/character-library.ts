import type { DraftLibrary } from "../../character-worlds/authoring/index.ts";
import { blobStoreDir, messageDbPath } from "../../config/index.ts";
import type { CharacterLibrary } from "./character-tools.ts";
import { readOpenConversations } from "./stored-tasks.ts";

/**
 * Opens the message database at the first call, beside the main process. It is opened without the main process's
 * recovery of turns, since another conversation's turn may be running. A failure is not kept: the next call tries again.
 */
export function createLazyCharacterLibrary(): CharacterLibrary {
  let library: DraftLibrary | undefined;
  const open = async () => {
    const authoring = await import("../../character-worlds/authoring/index.ts");
    const { BindingRows, BlobStore, openMessageDatabase } = await import("../../store/index.ts");
    library ??= authoring.openDraftLibrary({
      blobs: new BlobStore(blobStoreDir()),
      db: openMessageDatabase(messageDbPath()),
    });
    return { ...authoring, library, bindings: new BindingRows(library.repository.db) };
  };
  return {
    async save(...asked) {
      const { saveDraft, library } = await open();
      return saveDraft(library, ...asked);
    },
    async conversationsBehind(ownerScope, { entityId, revisionId }) {
      const { bindings } = await open();
      const titles = await readOpenConversations();
      return bindings
        .conversationsBehind(ownerScope, entityId, revisionId)
        .filter((sessionId) => !titles || titles.has(sessionId))
        .map((sessionId) => ({ sessionId, title: titles?.get(sessionId) ?? "" }));
    },
    async conversationsWith(ownerScope, entityId) {
      const { bindings } = await open();
      const titles = await readOpenConversations();
      return bindings
        .conversationsBehind(ownerScope, entityId, "")
        .flatMap((sessionId) => titles?.get(sessionId) ?? []);
    },
    async read(...asked) {
      const { readOwnCharacters, library } = await open();
      return readOwnCharacters(library, ...asked);
    },
  };
}
