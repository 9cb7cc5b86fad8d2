import { getLogger } from "../../base/index.ts";
import { latestTimeBefore, type TurnBinding } from "../../store/index.ts";
import type { CompiledCharacterContext, CompilerInput } from "../compile/index.ts";
import type { CharacterWorldsRepository, CheckpointWrite } from "../library/index.ts";
import type { CharacterWorldsPolicyDecision } from "../limits/index.ts";
import type { MacroContext } from "../macros/index.ts";
import { sceneMemorySection } from "../scene/index.ts";
import { createCardReaders, loadScene, type ReadCard, type TurnCard } from "./cards.ts";
import { failOpen } from "./fail-open.ts";
import {
  admitTurn,
  planSceneSpeaker,
  type RuntimeAdmissionSnapshot,
  type TurnIdentity,
  withSpeakerDecision,
} from "./runtime-snapshot.ts";
import { compileTurnWorldCharacterContext, persistTurnWorldBookCheckpoint } from "./turn-world-books.ts";

const log = getLogger("character-worlds");

/** Times are told to the hour: a text that changed with each message would never come from the provider's cache. */
const HOUR_MS = 60 * 60_000;
const toTheHour = (time: number) => time - (time % HOUR_MS);

export interface CharacterTurnRequest extends Pick<CompilerInput, "taskContract" | "model"> {
  readonly ownerScope: string | null;
  readonly sessionId: string;
  readonly turnId: string;
  /** What the conversation was bound to when the message was admitted. */
  readonly snapshot: TurnBinding;
  /** The user's own words. */
  readonly rawText: string;
  /** The same with all layers that the engine gets. */
  readonly engineText: string;
  /** Whether a turn has answered the same request: what it told did not happen, since this one takes its place. */
  readonly isReplaced?: (turnId: string) => boolean;
}

/** What became of a turn's character, and what is kept of it until the turn ends. */
export interface CharacterTurn {
  /** Null lets the turn run as the plain assistant. */
  readonly context: CompiledCharacterContext | null;
  /** Why there is no context. */
  readonly policyReason?: string;
  readonly runtimeSnapshot?: RuntimeAdmissionSnapshot;
  /** Only for a turn that the ledger took as completed: scene memory and the world book's timers move on. */
  advanceOnCompleted?(answer: string): void;
}

/** Takes a starting turn into its character. It keeps nothing but cards: a turn's own record holds what its end needs. */
export class CharacterWorldsRuntime {
  readonly #repository: CharacterWorldsRepository;
  readonly #policy: () => CharacterWorldsPolicyDecision;
  readonly #getLocale: () => string;
  readonly #cardReaderFor: (ownerScope: string) => ReadCard;

  constructor(
    repository: CharacterWorldsRepository,
    policy: () => CharacterWorldsPolicyDecision,
    getLocale: () => string,
  ) {
    this.#repository = repository;
    this.#policy = policy;
    this.#getLocale = getLocale;
    this.#cardReaderFor = createCardReaders(repository);
  }

  /** Never throws: whatever fails, the turn runs without the character and says why. */
  compileTurnContext(request: CharacterTurnRequest): CharacterTurn {
    const entered = failOpen("character context compilation", () => this.#enter(request));
    return entered ?? without("activation_invalid");
  }

  #enter(request: CharacterTurnRequest): CharacterTurn {
    const { snapshot, ownerScope, sessionId, turnId } = request;
    if (snapshot.snapshotStatus !== "ready") return without("snapshot_not_ready");
    if (!ownerScope) return without("identity_missing");
    const policy = this.#policy();
    if (!policy.enabled) {
      log.warn("character context compile skipped by policy: %s", policy.reason);
      return without(policy.reason);
    }
    const turn = { ownerScope, sessionId, turnId };
    const { characterRevisionId, personaRevisionId, compatibilityProfile } = snapshot;
    if (!characterRevisionId) return this.#compileTurn(turn, request, { revision: null });

    const repository = this.#repository;
    const readCard = this.#cardReaderFor(ownerScope);
    const revision = readCard(characterRevisionId);
    if (!revision) return without("revision_missing");
    const scene = failOpen("scene input", () => loadScene(repository, turn, revision, readCard));
    const binding = { characterRevisionId, personaRevisionId, compatibilityProfile };
    const admitted = admitTurn(turn, { binding, scene, policy });
    const speaker = planSceneSpeaker(admitted, request.rawText || request.engineText);
    const memory = failOpen("scene memory input", () =>
      repository.sceneMemory.listMemory({ ...turn, characterRevisionId }),
    );
    const runtimeSnapshot = withSpeakerDecision(admitted, speaker);
    return this.#compileTurn(turn, request, {
      revision,
      newerRevision: failOpen("newer version", () => this.#newerThan(revision, ownerScope, readCard)),
      runtimeSnapshot,
      // The bound character answers whoever was picked, so it is the one that the list of the others leaves out.
      scene: scene && { ...scene, activeSpeakerRevisionId: characterRevisionId },
      sceneMemory: sceneMemorySection(
        memory?.filter((item) => !request.isReplaced?.(item.turnId)) ?? [],
        characterRevisionId,
      ),
    });
  }

  /** An official card knows its trade, and nothing of the user's that could be out of date. */
  #newerThan({ id, characterId }: TurnCard, ownerScope: string, readCard: ReadCard): TurnCard | null {
    const entity = this.#repository.characters.get(ownerScope, characterId);
    const current = entity && entity.currentRevisionId !== id ? readCard(entity.currentRevisionId) : null;
    return current?.sourceKind === "official" ? null : current;
  }

  #compileTurn(turn: TurnIdentity, request: CharacterTurnRequest, loaded: Loaded): CharacterTurn {
    const { runtimeSnapshot, ...cards } = loaded;
    let policyReason = "activation_invalid";
    const { compiled, pendingCheckpoint } = compileTurnWorldCharacterContext(this.#repository, turn, {
      ...cards,
      snapshot: request.snapshot,
      userText: request.engineText || request.rawText,
      taskContract: contractOf(request, loaded.revision),
      model: request.model ?? null,
      macroContext: this.#macroContext(turn),
      onDiagnostic(code) {
        policyReason = code;
        log.warn("character context compile failed open: %s", code);
      },
    });
    return {
      ...(compiled ? { context: compiled } : without(policyReason)),
      ...(runtimeSnapshot && { runtimeSnapshot }),
      advanceOnCompleted: (answer) => this.#finalizeTurn(runtimeSnapshot, pendingCheckpoint, answer),
    };
  }

  #macroContext({ sessionId, turnId }: TurnIdentity): MacroContext {
    const now = Date.now();
    const latest = latestTimeBefore(this.#repository.db, sessionId, turnId) ?? now;
    return {
      now: toTheHour(now),
      idleDuration: toTheHour(Math.max(0, now - latest)),
      locale: this.#getLocale(),
      timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    };
  }

  #finalizeTurn(
    snapshot: RuntimeAdmissionSnapshot | undefined,
    pending: CheckpointWrite | null,
    answer: string,
  ) {
    if (pending) persistTurnWorldBookCheckpoint(this.#repository, pending);
    if (!snapshot) return;
    const scope = { ...snapshot, characterRevisionId: snapshot.binding.characterRevisionId };
    this.#repository.sceneMemory.rememberAnswer(scope, snapshot.turnId, answer);
  }
}

type Loaded = Pick<CompilerInput, "newerRevision" | "scene" | "sceneMemory"> &
  Pick<CharacterTurn, "runtimeSnapshot"> & { readonly revision: TurnCard | null };

/** Plain talk with a character of the user's own is a scene, in which it speaks for itself. */
function contractOf({ taskContract = null }: CharacterTurnRequest, card: TurnCard | null) {
  const isScene = card !== null && card.sourceKind !== "official" && !taskContract?.active;
  return isScene ? { expressionProfile: "immersive" } : taskContract;
}

const without = (policyReason: string) => ({ context: null, policyReason });
