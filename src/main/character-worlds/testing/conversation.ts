/*
 * Sets up a repository over fresh stores and returns short helpers that share one session and
 * owner. A test creates or revises characters, binds one by its revision id, and then reads what a
 * turn would be given.
 */
import { currentConversationSnapshot, fallbackSnapshot } from "../../store/index.ts";
import { CharacterWorldsRepository } from "../library/index.ts";
import { testStores } from "./library.ts";

/** One conversation of one owner, over an empty library. */
export function testConversation() {
  const stores = testStores();
  const repository = new CharacterWorldsRepository(stores);
  const at = { sessionId: "s", ownerScope: "ann" };
  const { characters, bindings } = repository;

  /** Answers the revision's id. */
  const create = (name: string, fields: object = {}, ownerScope = at.ownerScope) =>
    characters.create({ ownerScope, canonical: { name, ...fields } }).revision.id;
  const revise = (baseRevisionId: string, canonical: object) => {
    // The entity is looked up from the base revision, so a test passes only revision ids around;
    // an unknown one gives an empty entity id.
    const entityId = characters.rows.head(at.ownerScope, baseRevisionId)?.entity_id ?? "";
    return characters.createRevision({ ownerScope: at.ownerScope, entityId, baseRevisionId, canonical }).id;
  };
  const bind = (characterRevisionId: string | null) =>
    bindings.setBinding(
      at,
      bindings.getBinding(at).bindingVersion,
      characterRevisionId ? { mode: "character", characterRevisionId } : { mode: "native" },
    );
  const snapshot = (ownerScope = at.ownerScope) =>
    currentConversationSnapshot(stores.db, at.sessionId, ownerScope);
  // Falls back when the conversation has no snapshot, so the answer is never null.
  const admitted = () => snapshot() ?? fallbackSnapshot();
  return { ...stores, repository, at, create, revise, bind, snapshot, admitted };
}
