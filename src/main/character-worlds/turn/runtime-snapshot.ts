/*
 * Builds the frozen record of the identity, binding, scene and policy that a turn was admitted
 * with, and decides who speaks in its scene. `admitTurn` comes first and leaves the decision null.
 * `planSceneSpeaker` reads that snapshot without changing it, and `withSpeakerDecision` puts the
 * result into a new snapshot. Both builders end in `sealed`, so the fingerprint covers the
 * decision as well.
 */
import type { GroupScene } from "../../../shared/channels/index.ts";
import { firstText } from "../../../shared/values/index.ts";
import { stableStringify } from "../../base/index.ts";
import { deepFreeze, isBoundedText, type SessionAuthority, type TurnBinding } from "../../store/index.ts";
import type { CharacterWorldsPolicyDecision } from "../limits/index.ts";
import { sha256Hex } from "../plain-data/index.ts";
import { pickSpeaker, type RosterEntry } from "../scene/index.ts";
import type { LoadedScene } from "./cards.ts";

const MAX_ID_BYTES = 512;
const MAX_ROSTER = 32;
const MAX_MENTION_TEXT_UNITS = 4096;

export interface TurnIdentity extends SessionAuthority {
  readonly turnId: string;
}

export interface SpeakerDecision {
  /** The picked speaker, or nobody. */
  readonly speakers: readonly string[];
  readonly strategy: string;
}

type AdmittedBinding = Pick<TurnBinding, "personaRevisionId" | "compatibilityProfile"> & {
  readonly characterRevisionId: string;
};

/** What a turn was let into its character with. It holds no card, so it is cheap to copy and to hash. */
export interface RuntimeAdmissionSnapshot extends TurnIdentity {
  readonly schemaVersion: 1;
  readonly binding: AdmittedBinding;
  readonly scene: (GroupScene & { readonly roster: readonly RosterEntry[] }) | null;
  readonly policy: CharacterWorldsPolicyDecision;
  readonly plannerDecision: SpeakerDecision | null;
  readonly fingerprint: string;
}

export function admitTurn(
  { ownerScope, sessionId, turnId }: TurnIdentity,
  admitted: { binding: AdmittedBinding; scene: LoadedScene | null; policy: CharacterWorldsPolicyDecision },
): RuntimeAdmissionSnapshot {
  // Runs before anything is copied or hashed, so one bad id of the three stops the admission.
  if (![ownerScope, sessionId, turnId].every((id) => isBoundedText(id, MAX_ID_BYTES)))
    throw new TypeError("identity_invalid");
  const { binding, policy } = admitted;
  const scene = admitted.scene && withBoundedRoster(admitted.scene);
  return sealed({
    schemaVersion: 1,
    ownerScope,
    sessionId,
    turnId,
    binding,
    scene,
    policy,
    plannerDecision: null,
  });
}

/** `message` is the user's own words: the layers of the engine text may name other participants. */
export function planSceneSpeaker(snapshot: RuntimeAdmissionSnapshot, message: string): SpeakerDecision {
  const { scene, ownerScope, sessionId, turnId } = snapshot;
  if (!scene) return { speakers: [], strategy: "native" };
  // The seed is made of the three ids alone, so planning the same turn again passes the same seed.
  const { characterRevisionId, strategy } = pickSpeaker({
    scene,
    roster: scene.roster,
    latestCanonicalText: message.slice(0, MAX_MENTION_TEXT_UNITS),
    seedIdentity: [ownerScope, sessionId, turnId].join("|"),
  });
  return { speakers: characterRevisionId ? [characterRevisionId] : [], strategy };
}

/**
 * Takes the old fingerprint off first: `sealed` must hash the fields alone, as it did at
 * admission.
 */
export function withSpeakerDecision(
  { fingerprint, ...snapshot }: RuntimeAdmissionSnapshot,
  plannerDecision: SpeakerDecision,
): RuntimeAdmissionSnapshot {
  return sealed({ ...snapshot, plannerDecision });
}

/**
 * Drops the cards and leaves id, name and talkativeness for the first 32 participants.
 * Talkativeness that is missing or no number becomes 0: "0.7" gives 0.7, while "often" gives NaN
 * and then 0.
 */
function withBoundedRoster({ participants, ...scene }: LoadedScene) {
  const roster = participants.slice(0, MAX_ROSTER).map(({ id, displayName, canonical }) => ({
    id,
    name: firstText(canonical.name, displayName, id),
    talkativeness: Number(canonical.talkativeness ?? canonical.talkativenessProbability) || 0,
  }));
  return { ...scene, roster };
}

function sealed(fields: Omit<RuntimeAdmissionSnapshot, "fingerprint">): RuntimeAdmissionSnapshot {
  // The clone comes before the freeze, which would otherwise reach into the binding and policy
  // objects that the caller still holds.
  return deepFreeze({ ...structuredClone(fields), fingerprint: sha256Hex(stableStringify(fields)) });
}
