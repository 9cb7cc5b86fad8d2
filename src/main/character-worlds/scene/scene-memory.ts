import { randomUUID } from "node:crypto";
import { firstUnits, listOf, type Stored, textOf } from "../../../shared/values/index.ts";
import {
  CONFIDENCES,
  type Db,
  MEMORY_KINDS,
  type MemoryScope,
  type SceneMemoryItem,
  SceneMemoryRows,
  type SessionAuthority,
} from "../../store/index.ts";
import { sha256Hex } from "../plain-data/index.ts";

const MAX_ITEMS_PER_SCOPE = 64;
const MAX_MEMORY_TEXT_BYTES = 4096;
const MAX_MEMORY_BYTES = 4096;
const MAX_SOURCE_TURNS = 32;
const MAX_ANSWER_UNITS = 512;

/** May come from a stranger's pack: an item that breaks a rule is skipped. */
export type MemoryCandidate = Stored<
  Pick<SceneMemoryItem, "kind" | "text" | "sourceTurnIds" | "confidence" | "supersedesId">
>;

export interface TurnMemory {
  readonly turnId: string;
  /** Only a turn that has ended as completed is remembered. */
  readonly finalized: boolean;
  readonly items: readonly MemoryCandidate[];
}

type MemoryLine = Pick<SceneMemoryItem, "kind" | "text">;

/** What a character remembers of a conversation. An item is never rewritten: a correction supersedes it. */
export class CharacterSceneMemoryService {
  readonly #db: Db;
  readonly #rows: SceneMemoryRows;

  constructor(db: Db) {
    this.#db = db;
    this.#rows = new SceneMemoryRows(db);
  }

  appendTurnMemory(scope: MemoryScope, turn: TurnMemory): { items: SceneMemoryItem[]; deduped: number } {
    const { turnId } = turn;
    if (!turn.finalized) return { items: [], deduped: 0 };
    if (![scope.ownerScope, scope.sessionId, scope.characterRevisionId, turnId].every(Boolean))
      throw new TypeError("scene_memory_identity_required");
    const { ownerScope, sessionId, characterRevisionId } = scope;
    const createdAt = Date.now();
    const sound = turn.items.slice(0, MAX_ITEMS_PER_SCOPE).flatMap((candidate) => {
      const content = contentOf(candidate, turnId);
      const place = { id: randomUUID(), ownerScope, sessionId, characterRevisionId, turnId, createdAt };
      return content ? [{ ...place, ...content }] : [];
    });
    return this.#db.transaction(() => {
      const items = sound.filter((item) => this.#rows.insert(item, hashesOf(item)));
      this.#writeCheckpoint(scope, turnId, createdAt);
      return { items, deduped: sound.length - items.length };
    })();
  }

  /** Keeps the start of the answer, so that remembering asks no model. */
  rememberAnswer(scope: MemoryScope, turnId: string, answer: string): void {
    const items = [{ kind: "scene_fact", text: firstUnits(answer.trim(), MAX_ANSWER_UNITS) }];
    this.appendTurnMemory(scope, { turnId, finalized: true, items });
  }

  /** The oldest first. The budget goes to the newest, or the first few answers would fill it for 64 turns. */
  listMemory(scope: MemoryScope, { limit = 0, budget = 0 } = {}): SceneMemoryItem[] {
    const count = Math.max(1, Math.min(limit || MAX_ITEMS_PER_SCOPE, MAX_ITEMS_PER_SCOPE));
    const newestFirst = this.#rows.active(scope, count).reverse();
    return withinBudget(newestFirst, budget > 0 ? budget : MAX_MEMORY_BYTES).reverse();
  }

  /** What a pack carries: the newest items of every character that no rewind has invalidated. */
  listValid(at: SessionAuthority, limit: number): SceneMemoryItem[] {
    return this.#rows.valid(at, limit);
  }

  /** A turn without a checkpoint gets one of what is active now. */
  checkpointFor(scope: MemoryScope, turnId: string): { memoryIds: string[] } {
    return {
      memoryIds: this.#rows.checkpoint(scope, turnId) ?? this.#writeCheckpoint(scope, turnId, Date.now()),
    };
  }

  /** Invalidates what became active after the retained turn. */
  rewindTo(scope: MemoryScope, retainedTurnId: string) {
    const checkpoint = this.checkpointFor(scope, retainedTurnId);
    const later = this.#activeIds(scope).filter((id) => !checkpoint.memoryIds.includes(id));
    return { invalidated: this.#rows.invalidate(scope, later), checkpoint };
  }

  #activeIds(scope: MemoryScope): string[] {
    return this.#rows.active(scope, MAX_ITEMS_PER_SCOPE).map(({ id }) => id);
  }

  #writeCheckpoint(scope: MemoryScope, turnId: string, now: number): string[] {
    const memoryIds = this.#activeIds(scope);
    this.#rows.replaceCheckpoint(scope, turnId, memoryIds, now);
    return memoryIds;
  }
}

const CARD_CHANGED =
  "(The card has changed since the lines above. Where they differ, it holds as it stands now.)";

/** Tells from where on the character has spoken as the given revision: what it said before may be out of date. */
export function sceneMemorySection(
  items: readonly (MemoryLine & Pick<SceneMemoryItem, "characterRevisionId">)[],
  characterRevisionId: string,
): { authority: "narrative"; text: string } {
  const kept = withinBudget(items, MAX_MEMORY_BYTES);
  const sinceChange = kept.findLastIndex((item) => item.characterRevisionId !== characterRevisionId) + 1;
  const lines = kept.map(lineOf).toSpliced(sinceChange, 0, ...(sinceChange > 0 ? [CARD_CHANGED] : []));
  return { authority: "narrative", text: lines.join("\n") };
}

const lineOf = ({ kind, text }: MemoryLine) => `- [${kind}] ${text.trim()}`;

function withinBudget<Item extends MemoryLine>(items: readonly Item[], budget: number): Item[] {
  let left = budget;
  return items.filter((item) => {
    const cost = Buffer.byteLength(lineOf(item)) + 1;
    if (cost > left) return false;
    left -= cost;
    return true;
  });
}

function contentOf(candidate: MemoryCandidate, turnId: string) {
  const text = textOf(candidate.text).normalize("NFC").trim();
  const kind = MEMORY_KINDS.find((known) => known === candidate.kind);
  const confidence = CONFIDENCES.find((known) => known === (candidate.confidence || "derived"));
  const named = listOf(candidate.sourceTurnIds).map(textOf).filter(Boolean).slice(0, MAX_SOURCE_TURNS);
  const sourceTurnIds = named.length > 0 ? named : [turnId];
  if (!kind || !confidence || !sourceTurnIds.includes(turnId)) return null;
  if (!text || Buffer.byteLength(text) > MAX_MEMORY_TEXT_BYTES) return null;
  return { kind, text, sourceTurnIds, confidence, supersedesId: textOf(candidate.supersedesId) || null };
}

function hashesOf({ text, sourceTurnIds }: SceneMemoryItem) {
  return {
    text: sha256Hex(text.replace(/\s+/g, " ").toLowerCase()),
    sources: sha256Hex(JSON.stringify(sourceTurnIds.toSorted())),
  };
}
