/*
 * Measures the processor time that a bound character adds to a conversation turn, for an ordinary
 * card, an oversized one and a scene of eight, beside a conversation without any. The label of
 * each case doubles as its session id: bind stores characters under it, and turn finds them again
 * through the snapshot. A turn then compiles the context and hands the answer back to the
 * character, so state from earlier rounds stays in the database for later ones.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { openCharacterWorlds } from "../src/main/character-worlds/index.ts";
import { BlobStore, currentConversationSnapshot, openMessageDatabase } from "../src/main/store/index.ts";
import { cpuMsOf } from "../src/shared/testing/cpu-time.ts";
import { type Figure, median } from "./figures.ts";

const ownerScope = "bench";
const ROUNDS = 80;
const ANSWER = "The keeper looks at the sea and says little. ".repeat(20);
/**
 * A paragraph has 480 characters, so 8 paragraphs make 3,854 characters with their blank lines and
 * 120 make 57,838. A card holds this text twice, as description and as example dialogue.
 */
const prose = (paragraphs: number) =>
  Array(paragraphs)
    .fill("{{char}} keeps the lighthouse and tells {{user}} of storms. ".repeat(8))
    .join("\n\n");

/** All that a character adds to a turn: the snapshot at its admission, the context, and the memory at its end. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-roles-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const { repository, runtime, service } = openCharacterWorlds({
    stores: { db, blobs: new BlobStore(path.join(folder, "blobs")) },
    homeFolder: folder,
    scriptsDir: folder,
    resolveOwnerScope: () => ownerScope,
    readRollout: () => ({ enabled: true }),
    getLocale: () => "en",
  });

  function bind(sessionId: string, paragraphs: number, participants = 1): void {
    const canonical = { name: "Ada", description: prose(paragraphs), exampleDialogue: prose(paragraphs) };
    const create = () => repository.characters.create({ ownerScope, canonical }).revision.id;
    const [characterRevisionId, at] = [create(), { ownerScope, sessionId }];
    const others = Array.from({ length: participants - 1 }, create);
    repository.bindings.setBinding(at, 0, { mode: "character", characterRevisionId });
    // A scene comes on top of the binding and lists the bound character first. With one
    // participant none is made.
    if (others.length > 0)
      repository.scenes.createScene(at, {
        participantCharacterRevisionIds: [characterRevisionId, ...others],
      });
  }

  function turn(sessionId: string, turnId: string): void {
    const snapshot = currentConversationSnapshot(db, sessionId, ownerScope);
    // The session without a character ends here, so its figure is the cost of looking for a
    // snapshot.
    if (!snapshot) return;
    const request = { ownerScope, sessionId, turnId, snapshot, rawText: "Hi", engineText: ANSWER.repeat(10) };
    const character = runtime.compileTurnContext(request);
    // A refused context would be quick and look like a good figure, so it stops the benchmark.
    if (!character.context) throw new Error(`No context: ${character.policyReason}`);
    character.advanceOnCompleted?.(ANSWER);
  }

  try {
    bind("an ordinary card", 8);
    bind("a card larger than its budget", 120);
    bind("a scene of eight", 8, 8);
    return ["no character", "an ordinary card", "a card larger than its budget", "a scene of eight"].map(
      (what) => ({
        name: `a turn with ${what}, added ms (goal: ${what === "no character" ? "none" : "under 20"})`,
        value: median(Array.from({ length: ROUNDS }, (_, round) => cpuMsOf(() => turn(what, `t${round}`)))),
      }),
    );
  } finally {
    await service.close();
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
