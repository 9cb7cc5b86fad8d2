import type { GroupScene } from "../../../shared/channels/index.ts";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { sha256Hex } from "../plain-data/index.ts";

/* The choice of a speaker never grants or withdraws a tool. */

export interface RosterEntry {
  readonly id: string;
  readonly name: string;
  /** The chance to speak without being named. */
  readonly talkativeness: number;
}

export interface SpeakerQuestion {
  readonly scene: GroupScene;
  readonly requestedSpeakerRevisionIds?: readonly string[];
  readonly latestCanonicalText?: string;
  /** When it has entries, only they can be picked. */
  readonly roster?: readonly RosterEntry[];
  /** The same seed gives the same pick, so a retry has the same speaker. */
  readonly seedIdentity?: string;
}

export interface SpeakerPick {
  readonly characterRevisionId: string | null;
  /** How the pick came about. */
  readonly strategy: string;
}

const picked = (characterRevisionId: string | null, strategy: string) => ({ characterRevisionId, strategy });

export function pickSpeaker(question: SpeakerQuestion): SpeakerPick {
  const { scene, roster = [] } = question;
  const eligible = scene.participantCharacterRevisionIds.filter(
    (id) =>
      !scene.mutedCharacterRevisionIds.includes(id) &&
      (roster.length === 0 || roster.some((entry) => entry.id === id)),
  );
  const [first] = eligible;
  if (!first) return picked(null, "empty");
  switch (scene.replyStrategy) {
    case "manual": {
      const requested = question.requestedSpeakerRevisionIds?.find((id) => eligible.includes(id));
      return requested ? picked(requested, "manual") : picked(first, "manual_fallback");
    }
    case "natural":
      return pickNaturally(eligible, question) ?? picked(first, "natural_fallback");
    case "pooled": {
      const silent = eligible.find((id) => !scene.lastSpeakerRevisionIds.includes(id));
      return silent ? picked(silent, "pooled") : picked(first, "pooled_reset");
    }
    case "semantic":
      return picked(first, "semantic_host_default");
    default:
      return picked(first, "list_order");
  }
}

/** Lets a model rank the eligible. Null leaves the pick of `pickSpeaker` in force; a turn asks no model for it. */
export async function pickSemanticSpeaker(
  eligible: readonly string[],
  ranker?: (eligible: readonly string[]) => Promise<readonly string[]>,
): Promise<string | null> {
  const ranked = ranker && eligible.length > 0 ? await ranker(eligible) : [];
  return ranked.find((id) => eligible.includes(id)) ?? null;
}

function pickNaturally(eligible: readonly string[], question: SpeakerQuestion): SpeakerPick | null {
  const { scene, roster = [], latestCanonicalText = "", seedIdentity = "" } = question;
  const entryOf = (id: string) => roster.find((entry) => entry.id === id);
  const mentioned = eligible.find((id) => isMentioned(entryOf(id)?.name || id, latestCanonicalText));
  if (mentioned && (scene.allowSelfResponses || mentioned !== scene.activeSpeakerRevisionId))
    return picked(mentioned, "natural");
  const talkative = eligible.find(
    (id) => fractionOf(`${seedIdentity}|${id}|talkativeness`) < (entryOf(id)?.talkativeness ?? 0),
  );
  return talkative ? picked(talkative, "natural_probability") : null;
}

function isMentioned(name: string, text: string): boolean {
  const word = name.normalize("NFC").trim();
  // A name that is longer than the text cannot stand in it, and might be too long for a pattern.
  if (!word || word.length > text.length) return false;
  const literal = escapeRegExp(word);
  return new RegExp(`(?<![\\p{L}\\p{N}_])${literal}(?![\\p{L}\\p{N}_])`, "iu").test(text);
}

/** From 0 up to 1, the same on every machine. */
function fractionOf(seed: string): number {
  return Number.parseInt(sha256Hex(seed).slice(0, 8), 16) / 2 ** 32;
}
