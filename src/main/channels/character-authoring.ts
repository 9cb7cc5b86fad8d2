/*
 * Answers the page's requests to write characters of the library and to read stored revisions.
 * Each handler runs inside serveGuarded, which bounds the payload and turns a throw into a refusal
 * code, and looks up the library and its owner anew. Writes also need the feature to be on, while
 * histories and single revisions stay readable without it. The last two channels compare a
 * revision with what still rests on an older one: conversations and tasks.
 */
import { assistantMembers, type CharacterCard, type OutdatedTask } from "../../shared/channels/index.ts";
import { isPlainRecord, type LooseRecord, textOf } from "../../shared/values/index.ts";
import type { ReplacedText } from "../schedules/index.ts";
import {
  assertSelectionAllowed,
  type CharacterChannelContext,
  idOf,
  ownedAreaOf,
  refuse,
  serveGuarded,
  wholeNumberOf,
} from "./character-guards.ts";

const members = assistantMembers.characterWorlds;

const MIB = 1024 * 1024;
/**
 * Creating has this smaller limit as well: a card of 2 MiB is refused by createCharacter with
 * INVALID_INPUT, yet fits updateCharacterRevision.
 */
const MAX_AUTHORING_PAYLOAD_BYTES = MIB;
/** An imported card may have 8 MiB, and its edit carries all of it, with two ids beside. */
const MAX_EDIT_PAYLOAD_BYTES = 8 * MIB + 1024;

/**
 * Only serveWhatStays needs the extra function; the other groups take the plain channel context.
 */
export type CharacterAuthoringContext = CharacterChannelContext & {
  /** Null when the model did not say. */
  findOutdatedTasks(sessionId: string, replaced: ReplacedText): Promise<OutdatedTask[] | null>;
};

/** The library's editor. Only the fields that are named here reach the library: no payload sets an owner or a source. */
export function registerCharacterAuthoringChannels(context: CharacterAuthoringContext): void {
  serveChanges(context);
  serveHistories(context);
  serveRevisions(context);
  serveWhatStays(context);
  // These channels are registered all the same, so that a call gets a code. The payload is
  // measured first: one over 1 MiB is answered with INVALID_INPUT, not FEATURE_DISABLED.
  for (const member of [
    members.createPersona,
    members.updatePersonaRevision,
    members.archivePersona,
    members.createWorldBook,
    members.updateWorldBookRevision,
    members.archiveWorldBook,
  ])
    serveGuarded(context, member, MAX_AUTHORING_PAYLOAD_BYTES).with(() => refuse("FEATURE_DISABLED"));
}

function serveChanges(context: CharacterChannelContext): void {
  // Each write awaits this before it reads its payload's fields, so with the feature off even a
  // malformed id is answered with CHARACTER_WORLDS_UNAVAILABLE.
  const writable = async () => {
    const area = await ownedAreaOf(context);
    assertSelectionAllowed(area);
    return { characters: area.authoring.character, ownerScope: area.ownerScope };
  };
  serveGuarded(context, members.createCharacter, MAX_AUTHORING_PAYLOAD_BYTES).with(async (payload) => {
    const { characters, ownerScope } = await writable();
    return characters.create({ ownerScope, canonical: canonicalOf(payload) });
  });
  serveGuarded(context, members.updateCharacterRevision, MAX_EDIT_PAYLOAD_BYTES).with(async (payload) => {
    const { characters, ownerScope } = await writable();
    return characters.edit({ ownerScope, ...baseOf(payload), canonical: canonicalOf(payload) });
  });
  // From here on no payload carries a card, so the default limit of 16 KiB applies.
  serveGuarded(context, members.restoreCharacterRevision).with(async (payload) => {
    const { characters, ownerScope } = await writable();
    return characters.restore({ ownerScope, ...baseOf(payload), revisionId: idOf(payload.revisionId) });
  });
  serveGuarded(context, members.duplicateCharacter).with(async ({ characterId }) => {
    const { characters, ownerScope } = await writable();
    return characters.duplicate({ ownerScope, entityId: idOf(characterId) });
  });
  serveGuarded(context, members.unarchiveCharacter).with(async ({ characterId }) => {
    const { characters, ownerScope } = await writable();
    return characters.unarchive({ ownerScope, entityId: idOf(characterId) });
  });
  serveGuarded(context, members.archiveCharacter).with(async ({ characterId }) => {
    const { characters, ownerScope } = await writable();
    return characters.archive({ ownerScope, entityId: idOf(characterId) });
  });
}

function serveHistories(context: CharacterChannelContext): void {
  // The kind does two jobs: it picks the payload field and the authoring part. For "worldBook" the
  // id is read from worldBookId and authoring.worldBook is asked. The const assertion keeps these
  // names literal, which the typed lookup needs.
  for (const [member, kind] of [
    [members.getCharacterHistory, "character"],
    [members.getPersonaHistory, "persona"],
    [members.getWorldBookHistory, "worldBook"],
  ] as const)
    serveGuarded(context, member).with(async ({ [`${kind}Id` as const]: id, limit = null }) => {
      const { authoring, ownerScope } = await ownedAreaOf(context);
      const entityId = idOf(id);
      // A missing limit and a null one both become undefined. A limit of 0 is refused, since the
      // least is 1.
      return authoring[kind].history({
        ownerScope,
        entityId,
        limit: limit === null ? undefined : wholeNumberOf(limit, 1),
      });
    });
}

function serveRevisions(context: CharacterChannelContext): void {
  serveGuarded(context, members.getCharacterRevision).with(async ({ revisionId }) => {
    const { repository, ownerScope, isLongCard } = await ownedAreaOf(context);
    // A malformed id stops in idOf with INVALID_INPUT; only a well-formed id without a revision
    // gets the second code.
    const revision =
      repository.characters.getRevision(ownerScope, idOf(revisionId)) ??
      refuse("CHARACTER_REVISION_NOT_FOUND");
    // Handing over a shallow copy means that setting a top-level field on it would not alter the
    // revision returned below.
    const isLong = isLongCard({ ...revision.canonical });
    return { ok: true, revision, portrait: repository.portraitOf(revision), isLong };
  });
  for (const [member, store, notFound] of [
    [members.getPersonaRevision, "personas", "PERSONA_REVISION_NOT_FOUND"],
    [members.getWorldBookAuthoringRevision, "worldBooks", "WORLD_BOOK_REVISION_NOT_FOUND"],
  ] as const)
    serveGuarded(context, member).with(async ({ revisionId }) => {
      const { repository, ownerScope } = await ownedAreaOf(context);
      return {
        ok: true,
        revision: repository[store].getRevision(ownerScope, idOf(revisionId)) ?? refuse(notFound),
      };
    });
}

/** What a new revision does not reach. */
function serveWhatStays(context: CharacterAuthoringContext): void {
  // The parent is empty for a first revision and also when the earlier one is not found, so
  // callers must allow for its absence.
  const find = async (revisionId: unknown) => {
    const { repository, ownerScope } = await ownedAreaOf(context);
    const revisionOf = (id: string) => repository.characters.getRevision(ownerScope, id);
    const revision = revisionOf(idOf(revisionId)) ?? refuse("CHARACTER_REVISION_NOT_FOUND");
    const parent = revision.parentRevisionId ? revisionOf(revision.parentRevisionId) : null;
    return { repository, ownerScope, revision, parent };
  };
  serveGuarded(context, members.listConversationsBehind).with(async ({ revisionId }) => {
    const { repository, ownerScope, revision } = await find(revisionId);
    // The character's id comes from the stored revision and not from the payload, so the two
    // cannot disagree.
    const { characterId, id } = revision;
    return { ok: true, sessionIds: repository.bindings.conversationsBehind(ownerScope, characterId, id) };
  });
  serveGuarded(context, members.findOutdatedTasks).with(async ({ revisionId, sessionId }) => {
    const { revision, parent } = await find(revisionId);
    // Without a parent nothing was replaced, and the search still runs with both sides empty.
    const replaced = parent ? replacedLines(parent.canonical, revision.canonical) : { before: "", after: "" };
    const tasks = await context.findOutdatedTasks(textOf(sessionId), replaced);
    // An empty list is an answer and passes; only null is refused, so the page can tell "none"
    // from "not known".
    return { ok: true, tasks: tasks ?? refuse("NOT_CHECKED") };
  });
}

/**
 * Fields that hold lists are flattened and blank lines dropped. Field names are lost, so a line
 * that moves from one field to another counts as unchanged.
 */
const linesOf = (card: CharacterCard): string[] =>
  Object.values(card)
    .flat()
    .flatMap((value) => textOf(value).split(/\r?\n/))
    .filter((line) => line.trim());

/** A card may be long, and most of it stays. */
function replacedLines(earlier: CharacterCard, later: CharacterCard): ReplacedText {
  // Whole lines are compared: A, B, C against A, D, C gives before "B" and after "D". One changed
  // word puts the full line on both sides, and a line that is removed once but still stands
  // elsewhere is not reported.
  const [before, after] = [linesOf(earlier), linesOf(later)];
  const without = (lines: string[], others: string[]) =>
    lines.filter((line) => !others.includes(line)).join("\n");
  return { before: without(before, after), after: without(after, before) };
}

/**
 * Checks only that the card is a plain record; its fields are passed on unread.
 */
const canonicalOf = ({ canonical }: LooseRecord) =>
  isPlainRecord(canonical) ? canonical : refuse("INVALID_INPUT");

/**
 * Both ids are required. A write that does not name the revision it started from is refused before
 * the library is called.
 */
const baseOf = (payload: LooseRecord) => ({
  entityId: idOf(payload.characterId),
  expectedBaseRevisionId: idOf(payload.expectedBaseRevisionId),
});
