/*
 * Checks the drafts area from two sides. Most cases use the library of `draftLibrary`, where
 * `save` writes a draft as the agent would and `completeTurn` turns the evidence of a turn into
 * receipts, which are then compared with what the library holds. The last case takes the token
 * broker alone, under fake time. Several cases build on state left by their earlier steps, so the
 * order of the calls inside them counts.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { draftLibrary, evidenceOf, OWNER } from "../testing/drafts.ts";
import { ReceiptActionBroker } from "./action-broker.ts";

it("gives a receipt only for a draft that the library proves, and the same one again for the same call", () => {
  const { library, save, completeTurn } = draftLibrary();
  const eve = save();
  const bob = save({ canonical: { name: "Bob" } });
  // Made directly in the repository and not through `save`, so it exists but is no draft of the
  // agent.
  const { entity, revision } = library.repository.characters.create({
    ownerScope: OWNER,
    canonical: { name: "Own" },
  });
  // Only the first and the last item hold. The four between them each break one thing: the
  // revision number, the entity, the origin of the character, and the name of the tool.
  const record = completeTurn("s", [
    evidenceOf(eve),
    evidenceOf({ ...eve, revisionNumber: 2 }, "other number"),
    evidenceOf({ ...eve, entityId: bob.entityId }, "other entity"),
    evidenceOf({ ...eve, entityId: entity.id, revisionId: revision.id }),
    { ...evidenceOf(eve, "other tool"), name: "write" },
    evidenceOf(bob),
  ]);
  expect(record.resultBlocks).toMatchObject([
    { type: "character_worlds_receipt", displayName: "Eve", revisionNumber: 1, provenance: "agent_draft" },
    { displayName: "Bob", summary: "Character draft created" },
  ]);
  expect(record.meta.characterWorldsReceiptRejected).toBe(4);
  // The internal ids must not appear anywhere in the stored record.
  expect(JSON.stringify(record)).not.toMatch(new RegExp(`${eve.entityId}|${eve.revisionId}`));
  // Repeating the same evidence yields the receipt that exists already, not a second one.
  expect(completeTurn("s", [evidenceOf(eve)]).resultBlocks).toEqual([record.resultBlocks[0]]);
});

it("brings an archived draft back to the list with the agent's change of it", () => {
  const { library, save, draftInTurn } = draftLibrary();
  const { entityId, receiptId } = draftInTurn("s");
  const { characters } = library.repository;
  characters.archive(OWNER, entityId);
  // The draft is named by its receipt alone; revising it is what must clear the archive mark.
  save({ action: "revise", canonical: { personality: "Warm" }, targetReceiptId: receiptId });
  expect(characters.get(OWNER, entityId)?.archivedAt).toBeNull();
});

it("knows the user's own characters, and tells when another one answers than before", () => {
  const { stores, library, characterDrafts, save } = draftLibrary();
  const { characters } = library.repository;
  const official = { kind: "official", format: "tovix", container: "json" };
  const accountant = characters.create({
    ownerScope: OWNER,
    canonical: { name: "Accountant" },
    source: official,
  });
  const eve = save();
  // The accountant has the same owner but an official source, and "gone" matches no revision;
  // neither counts as the user's own.
  expect(
    [eve.revisionId, accountant.revision.id, "gone"].map((id) => characterDrafts.isOwnCharacter(id)),
  ).toEqual([true, false, false]);

  const changeTo = (id: string | null) => characterDrafts.speakerChange("s", id);
  // Nobody has answered in this conversation yet, so there is no change to report.
  expect(changeTo(eve.revisionId)).toBeNull();
  // Stores a past turn as two rows, since the character stands in the input's metadata while the
  // answer is a message of its own.
  const answered = (turnId: string, seq: number, characterRevisionId: string) => {
    const characterWorlds = {
      ...{ schemaVersion: 1, mode: "character", bindingVersion: 1, snapshotStatus: "ready" },
      ...{ characterRevisionId, personaRevisionId: null, compatibilityProfile: "any" },
    };
    stores.db.run(
      `INSERT INTO turn_inputs (session_id, admitted_seq, turn_id, created_at, metadata_json)
       VALUES ('s', ?, ?, 0, ?)`,
      seq,
      turnId,
      JSON.stringify({ characterWorlds }),
    );
    stores.db.run(
      "INSERT INTO messages (session_id, seq, id, role, turn_id, created_at) VALUES ('s', ?, ?, 'assistant', ?, 0)",
      seq,
      turnId,
      turnId,
    );
  };
  answered("t1", 1, eve.revisionId);
  const revised = save({
    action: "revise",
    canonical: { personality: "Warm" },
    entityId: eve.entityId,
    expectedBaseRevisionId: eve.revisionId,
  });
  // The last answer came from Eve's first revision. The same revision is no change, and a newer
  // one of the same character is told as revised rather than as another speaker.
  expect([changeTo(eve.revisionId), changeTo(revised.revisionId)]).toEqual([null, { revised: "Eve" }]);
  const ids = [eve.revisionId, revised.revisionId, accountant.revision.id];
  // Only the superseded revision names a card; the current one and the accountant, which was not
  // revised, give undefined.
  expect(ids.map((id) => characterDrafts.changedCardOf(id))).toEqual(["Eve", undefined, undefined]);
  // Null asks for the assistant itself, so the change has no new name.
  expect(changeTo(null)).toEqual({ from: "Eve", to: null });
  expect(changeTo(accountant.revision.id)).toEqual({ from: "Eve", to: "Accountant" });
});

it("keeps the answer when the receipts cannot be written", () => {
  const { stores, save, completeTurn } = draftLibrary();
  // Without the table, creating a receipt throws. The turn must still complete, with the item
  // counted as rejected.
  stores.db.exec("DROP TABLE character_worlds_receipts");
  expect(completeTurn("s", [evidenceOf(save())])).toMatchObject({
    resultBlocks: [],
    meta: { characterWorldsReceiptRejected: 1 },
  });
});

it("tells the tool broker the owner only while the feature is on", () => {
  const block = (readRollout: () => unknown) =>
    draftLibrary(readRollout).characterDrafts.assembleCharacterWorldsBrokerBlock();
  expect(block(() => ({ enabled: true }))).toEqual({ enabled: true, ownerScope: OWNER });
  expect(block(() => null)).toEqual({ enabled: false });
  // Here reading the configuration throws, which must come out as switched off and not as an
  // error.
  expect(block(() => JSON.parse("unreadable"))).toEqual({ enabled: false });
});

it("takes a token once, for its own action only, for 15 minutes, and until 512 newer ones came", () => {
  // Set before the first token is issued, since the broker reads `Date.now` for its expiry. The
  // hook restores real time even if an expectation fails.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const broker = new ReceiptActionBroker();
  const at = { ownerScope: OWNER, sessionId: "s" };
  const token = broker.issue(at, "r", "activate");
  // The order is the point: four attempts that do not fit must leave the token good, the fifth
  // spends it, and the sixth finds it gone.
  expect([
    broker.consume(token, at, "r", "preview"),
    broker.consume(token, at, "other", "activate"),
    broker.consume(token, { ...at, sessionId: "other" }, "r", "activate"),
    broker.consume(token, { ...at, ownerScope: "bob" }, "r", "activate"),
    broker.consume(token, at, "r", "activate"),
    broker.consume(token, at, "r", "activate"),
  ]).toEqual([false, false, false, false, true, false]);

  // The earlier token is spent, so the map starts empty. The 513th issue finds 512 entries and
  // drops the oldest.
  const [oldest = "", next = ""] = Array.from({ length: 513 }, () => broker.issue(at, "r", "view"));
  const views = (view: string) => broker.consume(view, at, "r", "view");
  // The second look at `next` succeeds because viewing does not spend a token.
  expect([views(oldest), views(next), views(next)]).toEqual([false, true, true]);
  // Exactly 15 minutes later the token is already expired, as the limit itself no longer counts as
  // valid.
  vi.advanceTimersByTime(15 * 60_000);
  expect(views(next)).toBe(false);
});
