import { errorMessage, getLogger } from "../base/index.ts";
import type { MessageEnvelope } from "../store/index.ts";
import {
  ARTIFACT_SCHEMA_VERSION,
  backfillMessageArtifacts,
  needsArtifactBackfill,
  type TurnResultBuilder,
} from "./artifact-backfill.ts";
import type { SessionContext } from "./session-context.ts";
import type { SessionRecord } from "./session-record.ts";
import type { PendingTimers } from "./timers.ts";

/** Records whose files have to be looked for are slow, and the page waits for each step. */
const MESSAGES_PER_STEP = 10;

const log = getLogger("sessions");

/** Where the workspace lies, when it can be worked in now. */
export type FindWorkspaceFolder = (projectId: string) => string | null;

/** The first conversation is under way: newest messages first, down from the number `before`. */
interface Work {
  waiting: readonly SessionRecord[];
  before: number | null;
  rewritten: number;
}

/**
 * Brings the turn records of earlier versions to the present form: one conversation after the other, a few
 * messages a step. A finished conversation is flagged and not looked at again until the form changes.
 */
export class Enrichment {
  readonly #context: SessionContext;
  readonly #builder: TurnResultBuilder;
  readonly #findFolder: FindWorkspaceFolder;
  readonly #timers: PendingTimers;

  constructor(
    context: SessionContext,
    builder: TurnResultBuilder,
    findFolder: FindWorkspaceFolder,
    timers: PendingTimers,
  ) {
    this.#context = context;
    this.#builder = builder;
    this.#findFolder = findFolder;
    this.#timers = timers;
  }

  start(): void {
    this.#continue({ waiting: this.#context.catalogue.all(), before: null, rewritten: 0 });
  }

  #continue(work: Work): void {
    if (work.waiting.length > 0) this.#timers.after(0, () => this.#continue(this.#step(work)));
  }

  /** Gives what is left to do. */
  #step({ waiting, before, rewritten }: Work): Work {
    const [session, ...others] = waiting;
    const next: Work = { waiting: others, before: null, rewritten: 0 };
    if (!session) return next;
    try {
      const { messages } = this.#context.stores();
      const flagKey = `enriched:${session.id}:a${ARTIFACT_SCHEMA_VERSION}:b${this.#builder.resultBlockSchemaVersion}`;
      // A folder that is not there now would make every file in it look deleted: the next start tries again.
      const folder = messages.meta(flagKey) ? null : this.#findFolder(session.projectId);
      if (!folder) return next;

      const page = messages.getPage(session.id, { before, limit: MESSAGES_PER_STEP });
      const changed =
        rewritten + page.conversation.filter((message) => this.#rewrite(message, folder)).length;
      if (page.hasMore) return { waiting, before: page.nextBefore, rewritten: changed };
      messages.setMeta(flagKey, `1:${changed}`);
      if (changed > 0) log.info("[sessions] enriched %d record(s) for %s", changed, session.id);
    } catch (error) {
      log.warn("[sessions] enrichment failed for %s: %s", session.id, errorMessage(error));
    }
    return next;
  }

  #rewrite(message: MessageEnvelope, folder: string): boolean {
    if (!needsArtifactBackfill(message, this.#builder)) return false;
    const updated = this.#context.stores().messages.updateById(message.id, (current) => {
      return backfillMessageArtifacts(current, folder, this.#builder) ? current : null;
    });
    return updated !== null;
  }
}
