/*
 * Stands between callers that hold only a conversation's id and the stores that key their rows by
 * conversation and owner. Each call that names a conversation first looks it up, asks for its
 * owner and, except for results, has its old history imported; only then is a store reached. When
 * a step before the import yields nothing, writes answer with a shared refusal and reads with null
 * or an empty list. No owner is remembered between calls.
 */
import type {
  EnsureTaskLifecycleInput,
  ParentClosureClaim,
  ParentClosureFinish,
  ParentClosureIdentity,
  ParentClosurePreparation,
  ParentClosureRecoveryRecord,
  TaskContextAnswer,
  TaskContextInput,
  TaskContextRecord,
  TaskLifecycleAnswer,
  TaskLifecycleDeliveryInput,
  TaskLifecycleIdentity,
  TaskLifecycleRecord,
  TaskResultAnswer,
  TaskResultInput,
  TaskResultRecord,
  TaskStores,
  TransitionTaskLifecycleInput,
} from "../../store/index.ts";
import type { SessionRecord } from "../session-record.ts";

/** What the task stores need to know of conversations and of who is signed in. */
export interface TaskConversations {
  readonly catalogue: { find(sessionId: string): SessionRecord | null };
  /** Moves a conversation's old history into the message database. */
  ensureImported(session: SessionRecord): void;
  /** Whose rows the conversation's turns are, asked afresh on each call. Null when nobody can tell. */
  ownerScopeOf(session: SessionRecord): string | null;
}

/**
 * The field names match those of the stores' inputs, so an owner can be spread straight over one.
 */
interface Owner {
  readonly sessionId: string;
  readonly ownerScope: string;
}

/** One answer for every cause: no such conversation, nobody to own the row, or no turn named. */
type Unavailable<Field extends string> = {
  readonly ok: false;
  readonly reason: "OWNER_SCOPE_UNAVAILABLE";
} & Readonly<Record<Field, null>>;

/**
 * Removes the two fields for the compiler only. An object built by a spread may still carry them,
 * which is why the methods below spread the owner after the input.
 */
type Unowned<Input> = Omit<Input, "sessionId" | "ownerScope">;
/**
 * Takes out the whole identity and puts back the turn, with the task now optional.
 */
type LifecycleInput<Input extends TaskLifecycleIdentity> = Omit<Input, keyof TaskLifecycleIdentity> & {
  turnId: string;
  /** The turn's id when left out. */
  taskId?: string;
};
/**
 * Leaves the source turn and the recovery key to the caller. `ClosureInput<unknown>` adds no
 * further field, as intersecting with `unknown` changes nothing.
 */
type ClosureInput<More> = Unowned<ParentClosureIdentity> & More & { now?: number };

/**
 * One object per kind of answer goes to all callers, so these are frozen: a change by one caller
 * would otherwise show up in the next refusal.
 */
const NO_RESULT = unavailable("result");
const NO_LIFECYCLE = unavailable("lifecycle");
const NO_CONTEXT = unavailable("context");
const NO_RECOVERY = unavailable("recovery");

/**
 * The per-turn task facts of a conversation, for callers that know only its id. Conversation and owner always
 * come from here, whatever the input says: after a sign-in or sign-out, earlier rows are out of sight.
 */
export class SessionTaskStores {
  readonly #conversations: TaskConversations;
  /**
   * Called again for each operation, and in methods that take a conversation only once its owner
   * is known. A refusal is therefore answered even while the database cannot be opened.
   */
  readonly #stores: () => TaskStores;

  /** `stores` may fail as long as the message database cannot be opened. */
  constructor(conversations: TaskConversations, stores: () => TaskStores) {
    this.#conversations = conversations;
    this.#stores = stores;
  }

  persistTaskResult(
    sessionId: string,
    result: Unowned<TaskResultInput>,
  ): TaskResultAnswer | Unavailable<"result"> {
    const owner = this.#owner(sessionId);
    // The order of the spreads matters: with `owner` last, a `sessionId` of "forged" in the input
    // is overwritten by the real one. The other writes do the same.
    return owner ? this.#stores().results.persistTaskResult({ ...result, ...owner }) : NO_RESULT;
  }

  markTaskResultDelivered(
    sessionId: string,
    turnId: string,
    delivery?: unknown,
  ): TaskResultAnswer | Unavailable<"result"> {
    const owner = this.#owner(sessionId);
    // Results go through `#owner` and not `#importedOwner`, so marking one delivered starts no
    // import. The turn id is passed on unchecked.
    return owner ? this.#stores().results.markTaskResultDelivered({ ...owner, turnId, delivery }) : NO_RESULT;
  }

  getTaskResult(sessionId: string, turnId: string): TaskResultRecord | null {
    const owner = this.#owner(sessionId);
    // Without an owner, the null itself is the answer.
    return owner && this.#stores().results.getTaskResult(owner.sessionId, owner.ownerScope, turnId);
  }

  ensureTaskLifecycle(
    sessionId: string,
    input: LifecycleInput<EnsureTaskLifecycleInput>,
  ): TaskLifecycleAnswer | Unavailable<"lifecycle"> {
    const identity = this.#lifecycleIdentity(sessionId, input);
    // `identity` also brings the task id, so an input without one is stored under its turn's id.
    return identity ? this.#stores().lifecycles.ensureTaskLifecycle({ ...input, ...identity }) : NO_LIFECYCLE;
  }

  transitionTaskLifecycle(
    sessionId: string,
    input: LifecycleInput<TransitionTaskLifecycleInput>,
  ): TaskLifecycleAnswer | Unavailable<"lifecycle"> {
    const identity = this.#lifecycleIdentity(sessionId, input);
    return identity
      ? this.#stores().lifecycles.transitionTaskLifecycle({ ...input, ...identity })
      : NO_LIFECYCLE;
  }

  markTaskLifecycleDelivered(
    sessionId: string,
    input: LifecycleInput<TaskLifecycleDeliveryInput>,
  ): TaskLifecycleAnswer | Unavailable<"lifecycle"> {
    const identity = this.#lifecycleIdentity(sessionId, input);
    return identity
      ? this.#stores().lifecycles.markTaskLifecycleDelivered({ ...input, ...identity })
      : NO_LIFECYCLE;
  }

  getTaskLifecycle(sessionId: string, turnId: string): TaskLifecycleRecord | null {
    // An empty turn id ends here, before the conversation is looked up or imported.
    const owner = turnId ? this.#importedOwner(sessionId) : null;
    return owner && this.#stores().lifecycles.getTaskLifecycle(owner.sessionId, owner.ownerScope, turnId);
  }

  listTaskLifecycles(
    sessionId: string,
    options?: { limit?: number; activeOnly?: boolean },
  ): TaskLifecycleRecord[] {
    const owner = this.#importedOwner(sessionId);
    // An unknown conversation and one without rows both give an empty list; a caller cannot tell
    // them apart.
    return owner
      ? this.#stores().lifecycles.listTaskLifecycles(owner.sessionId, owner.ownerScope, options)
      : [];
  }

  persistTaskContextSnapshot(
    sessionId: string,
    input: Unowned<TaskContextInput>,
  ): TaskContextAnswer | Unavailable<"context"> {
    // Unlike the read below, this does not check the turn id itself.
    const owner = this.#importedOwner(sessionId);
    return owner ? this.#stores().contexts.persistTaskContextSnapshot({ ...input, ...owner }) : NO_CONTEXT;
  }

  getTaskContextSnapshot(sessionId: string, turnId: string): TaskContextRecord | null {
    const owner = turnId ? this.#importedOwner(sessionId) : null;
    return owner && this.#stores().contexts.getTaskContextSnapshot(owner.sessionId, owner.ownerScope, turnId);
  }

  prepareParentClosureRecovery(
    sessionId: string,
    input: ClosureInput<{ source: unknown }>,
  ): ParentClosurePreparation | Unavailable<"recovery"> {
    const owner = this.#closureOwner(sessionId, input);
    return owner
      ? this.#stores().recoveries.prepareParentClosureRecovery({ ...input, ...owner })
      : NO_RECOVERY;
  }

  claimParentClosureRecovery(
    sessionId: string,
    input: ClosureInput<unknown>,
  ): ParentClosureClaim | Unavailable<"recovery"> {
    // A successful claim yields the `claimToken` that both ways of finishing, dispatched and
    // unavailable, ask for.
    const owner = this.#closureOwner(sessionId, input);
    return owner ? this.#stores().recoveries.claimParentClosureRecovery({ ...input, ...owner }) : NO_RECOVERY;
  }

  markParentClosureRecoveryDispatched(
    sessionId: string,
    input: ClosureInput<{ recoveryTurnId: string; claimToken: string }>,
  ): ParentClosureFinish | Unavailable<"recovery"> {
    const owner = this.#closureOwner(sessionId, input);
    return owner
      ? this.#stores().recoveries.markParentClosureRecoveryDispatched({ ...input, ...owner })
      : NO_RECOVERY;
  }

  markParentClosureRecoveryUnavailable(
    sessionId: string,
    input: ClosureInput<{ claimToken: string; reason?: string }>,
  ): ParentClosureFinish | Unavailable<"recovery"> {
    const owner = this.#closureOwner(sessionId, input);
    return owner
      ? this.#stores().recoveries.markParentClosureRecoveryUnavailable({ ...input, ...owner })
      : NO_RECOVERY;
  }

  getParentClosureRecovery(sessionId: string, sourceTurnId: string): ParentClosureRecoveryRecord | null {
    const owner = sourceTurnId ? this.#importedOwner(sessionId) : null;
    return (
      owner &&
      this.#stores().recoveries.getParentClosureRecovery(owner.sessionId, sourceTurnId, owner.ownerScope)
    );
  }

  listPendingParentClosureRecoveries(sessionId: string): ParentClosureRecoveryRecord[] {
    const owner = this.#importedOwner(sessionId);
    return owner
      ? this.#stores().recoveries.listPendingParentClosureRecoveries(owner.sessionId, owner.ownerScope)
      : [];
  }

  /** Found without a visit to any conversation. */
  sessionsWithOpenParentClosures(): string[] {
    // Passes neither conversation nor owner, so nothing is imported and no owner is checked; a
    // failure to open the database reaches the caller.
    return this.#stores().recoveries.sessionsWithOpenParentClosures();
  }

  /**
   * `prepare` runs only when conversation and owner are both known, and before the owner is
   * returned, so an import is over by the time the store is asked. If it throws, the store is not
   * reached.
   */
  #owner(sessionId: string, prepare?: (session: SessionRecord) => void): Owner | null {
    const session = this.#conversations.catalogue.find(sessionId);
    const ownerScope = session && this.#conversations.ownerScopeOf(session);
    // An empty scope counts as no owner, like null.
    if (!ownerScope) return null;
    prepare?.(session);
    return { sessionId: session.id, ownerScope };
  }

  #importedOwner(sessionId: string): Owner | null {
    return this.#owner(sessionId, (session) => this.#conversations.ensureImported(session));
  }

  #lifecycleIdentity(
    sessionId: string,
    { turnId, taskId }: { turnId: string; taskId?: string },
  ): TaskLifecycleIdentity | null {
    const owner = turnId ? this.#importedOwner(sessionId) : null;
    // `||` also replaces an empty task id: turn "t" with task "" becomes task "t".
    return owner && { ...owner, turnId, taskId: taskId || turnId };
  }

  #closureOwner(
    sessionId: string,
    { sourceTurnId, recoveryKey }: Unowned<ParentClosureIdentity>,
  ): Owner | null {
    // Both parts are required. With turn "t" and key "" the answer is null, and the import does
    // not run.
    return sourceTurnId && recoveryKey ? this.#importedOwner(sessionId) : null;
  }
}

function unavailable<Field extends string>(field: Field): Unavailable<Field> {
  // The computed key widens the type, hence the cast. For "result" this gives `ok: false`, the
  // reason and `result: null`.
  return Object.freeze({ ok: false, reason: "OWNER_SCOPE_UNAVAILABLE", [field]: null }) as Unavailable<Field>;
}
