import type { AuthoringKind } from "../../../shared/channels/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { BlobStore, Db } from "../../store/index.ts";
import { isLongCard } from "../compile/index.ts";
import { AGENT_DRAFT_SOURCE_KIND, CharacterWorldsReceiptStore } from "../drafts/index.ts";
import { CharacterWorldsRepository, namesakesOf } from "../library/index.ts";
import { codedError } from "../limits/index.ts";
import { CharacterAuthoringService } from "./authoring-service.ts";
import { isCharacterKey } from "./normalize-character.ts";

const AGENT_DRAFT_SOURCE = { kind: AGENT_DRAFT_SOURCE_KIND, format: "tovix", container: "json" };

const STORES = { character: "characters", persona: "personas", worldBook: "worldBooks" } as const;

/** What the agent asks for. A revision names a receipt, or the revision that it builds on. */
export interface DraftRequest {
  readonly action: "create" | "revise";
  readonly kind: AuthoringKind;
  readonly canonical: object;
  /** For create: the user wants a second character of a name that is there. */
  readonly allowSameName?: boolean | undefined;
  readonly entityId?: string | undefined;
  readonly expectedBaseRevisionId?: string | undefined;
  readonly targetReceiptId?: string | undefined;
  /** For revise: the earlier version that comes back. `canonical` then names only what is to differ from it. */
  readonly restoredRevisionId?: string | undefined;
}

export interface SavedDraft {
  readonly ok: true;
  readonly entityId: string;
  readonly revisionId: string;
  readonly revisionNumber: number;
  readonly droppedExecutableKeys?: string[];
  /** What a character has no such field for: it is stored, and neither shown nor used. */
  readonly unusedFields?: string[];
  /** The character has only the beginning of it in mind. */
  readonly isLong?: true;
}

export interface DraftLibrary {
  readonly repository: CharacterWorldsRepository;
  readonly receipts: CharacterWorldsReceiptStore;
}

export function openDraftLibrary(stores: { readonly db: Db; readonly blobs: BlobStore }): DraftLibrary {
  return {
    repository: new CharacterWorldsRepository(stores),
    receipts: new CharacterWorldsReceiptStore(stores.db),
  };
}

/** Stores what the agent wrote as a revision that is marked as its draft, and answers ids only. Throws coded errors. */
export function saveDraft(library: DraftLibrary, ownerScope: string, request: DraftRequest): SavedDraft {
  const { repository } = library;
  const service = new CharacterAuthoringService({ repository, resolveOwnerScope: () => ownerScope });
  const authoring = service[request.kind];
  const entry = { ownerScope, canonical: request.canonical, source: AGENT_DRAFT_SOURCE };
  if (request.action === "create") {
    if (!request.allowSameName) refuseNamesake(repository, ownerScope, request);
    const created = authoring.create(entry);
    return savedDraft(created.entity.id, created, request);
  }
  const target = targetOf(library, ownerScope, request);
  return repository.db.transaction(() => {
    const { restoredRevisionId: revisionId, canonical: changes } = request;
    // The agent names only what it changes, so what it leaves out must stay.
    const amended = revisionId
      ? authoring.restore({ ownerScope, ...target, revisionId, changes, source: AGENT_DRAFT_SOURCE })
      : authoring.amend({ ...entry, ...target });
    // Else the change would succeed in a character that no list shows.
    repository[STORES[request.kind]].rows.unarchive(ownerScope, target.entityId);
    return savedDraft(target.entityId, amended, request);
  })();
}

/** "Make him colder" would else leave the character as it was, and a second one beside it. */
function refuseNamesake(
  repository: CharacterWorldsRepository,
  ownerScope: string,
  { kind, canonical }: DraftRequest,
): void {
  if (kind !== "character") return;
  const namesakes = namesakesOf(repository.characters, ownerScope, textOf(fieldsOf(canonical).name)).map(
    ({ id, currentRevisionId }) => ({ entityId: id, revisionId: currentRevisionId }),
  );
  if (namesakes.length === 0) return;
  throw codedError("CHARACTER_NAME_TAKEN", "Nothing was saved: the user has a character of this name", {
    namesakes,
  });
}

function targetOf({ repository, receipts }: DraftLibrary, ownerScope: string, request: DraftRequest) {
  const { kind, expectedBaseRevisionId, targetReceiptId } = request;
  if (!targetReceiptId) {
    if (!expectedBaseRevisionId)
      throw codedError("INVALID_INPUT", "revise needs expectedBaseRevisionId, or targetReceiptId");
    // Of the character that it plays, the agent knows only the revision.
    const base = repository.characters.getRevision(ownerScope, expectedBaseRevisionId);
    return { entityId: request.entityId ?? base?.characterId ?? "", expectedBaseRevisionId };
  }
  const receipt = receipts.getOfOwner(ownerScope, targetReceiptId);
  if (receipt?.kind !== kind)
    throw codedError("INVALID_INPUT", "targetReceiptId names no draft of this kind");
  // Once the user has edited the draft, its receipt is stale for good. The conflict tells the agent the newer base.
  const isRebased = expectedBaseRevisionId === receipts.currentRevisionIdOf(receipt);
  return {
    entityId: receipt.entityId,
    expectedBaseRevisionId: isRebased && expectedBaseRevisionId ? expectedBaseRevisionId : receipt.revisionId,
  };
}

function savedDraft(
  entityId: string,
  written: {
    revision: { id: string; revisionNumber: number; canonical: object };
    droppedExecutableKeys?: string[];
  },
  { kind, canonical }: DraftRequest,
): SavedDraft {
  const { revision, droppedExecutableKeys = [] } = written;
  const unusedFields = Object.keys(canonical).filter(
    (key) => kind === "character" && !isCharacterKey(key) && !droppedExecutableKeys.includes(key),
  );
  return {
    ok: true,
    entityId,
    revisionId: revision.id,
    revisionNumber: revision.revisionNumber,
    ...(droppedExecutableKeys.length > 0 && { droppedExecutableKeys }),
    ...(unusedFields.length > 0 && { unusedFields }),
    ...(kind === "character" && isLongCard({ ...revision.canonical }) && { isLong: true }),
  };
}
