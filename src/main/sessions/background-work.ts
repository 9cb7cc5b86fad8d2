import type { MigrationProgress } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { TurnResultBuilder } from "./artifact-backfill.ts";
import { Enrichment, type FindWorkspaceFolder } from "./enrichment.ts";
import type { SessionContext } from "./session-context.ts";
import { PendingTimers } from "./timers.ts";

/** The window paints first, and the conversation on show imports its own history by itself. */
const IMPORT_DELAY_MS = 5000;
const NOTICED_IMPORTS = 8;

const MAINTENANCE_DELAY_MS = 12_000;
const MAINTENANCE_PAUSE_MS = 1000;
const MAINTENANCE_PASSES = 50;
const FORGETTING_DELAY_MS = 2000;
const FORGETTING_PAUSE_MS = 20;
const MAINTENANCE_BATCH = { limit: 200, minBytes: 20_000 };

const log = getLogger("sessions");

export interface BackgroundWorkOptions {
  context: SessionContext;
  findFolder: FindWorkspaceFolder;
  /** Without it turn records stay as they are. */
  turnResults: TurnResultBuilder | null;
  /** Called only when there are enough old transcripts to notice their import. */
  onProgress(progress: MigrationProgress): void;
}

/** What may wait until the window is usable: old transcripts, old turn records, oversized events. */
export class BackgroundWork {
  readonly #options: BackgroundWorkOptions;
  readonly #timers = new PendingTimers();
  #stopSweep: () => void = () => undefined;

  constructor(options: BackgroundWorkOptions) {
    this.#options = options;
  }

  scheduleImport(): void {
    this.#timers.after(IMPORT_DELAY_MS, () => this.#importTranscripts());
  }

  scheduleMaintenance(): void {
    this.#timers.after(MAINTENANCE_DELAY_MS, () => this.#compactEvents(1));
    this.#timers.after(MAINTENANCE_DELAY_MS, () => this.#forgetWords());
  }

  /** After messages were removed. What the end of the application cuts short, the next start goes on with. */
  scheduleForgetting(): void {
    this.#timers.after(FORGETTING_DELAY_MS, () => this.#forgetWords());
  }

  close(): void {
    this.#stopSweep();
    this.#timers.close();
  }

  #importTranscripts(): void {
    try {
      this.#stopSweep = this.#options.context.stores().legacyTranscripts.sweepInBackground({
        onProgress: ({ done, total }) => this.#report(done, total),
        onDone: ({ sessions, total }) => {
          if (sessions > 0) log.info("[sessions] migrated %d legacy file(s) to sqlite", sessions);
          this.#report(total, total);
          this.#enrich();
        },
      });
    } catch (error) {
      log.warn("[sessions] background import failed: %s", errorMessage(error));
    }
  }

  #report(done: number, total: number): void {
    if (total < NOTICED_IMPORTS) return;
    this.#options.onProgress({ phase: done >= total ? "done" : "migrating", done, total });
  }

  #enrich(): void {
    const { context, turnResults, findFolder } = this.#options;
    if (turnResults) new Enrichment(context, turnResults, findFolder, this.#timers).start();
  }

  #forgetWords(): void {
    try {
      const { stores, index } = this.#options.context;
      if (stores().messages.forgetRemovedWords())
        this.#timers.after(FORGETTING_PAUSE_MS, () => this.#forgetWords());
      // The index's backup lags one write behind, and still holds the titles of what was deleted.
      else index.save();
    } catch (error) {
      log.warn("[sessions] words of removed messages stay in the search index: %s", errorMessage(error));
    }
  }

  #compactEvents(pass: number): void {
    try {
      const report = this.#options.context.stores().events.compactRuntimeEventPayloads(MAINTENANCE_BATCH);
      if (report.compacted === 0) return;
      const saved = Math.max(0, report.beforeBytes - report.afterBytes);
      log.info("[sessions] compacted %d runtime event payload(s), saved %d byte(s)", report.compacted, saved);
      if (pass < MAINTENANCE_PASSES) {
        this.#timers.after(MAINTENANCE_PAUSE_MS, () => this.#compactEvents(pass + 1));
      }
    } catch (error) {
      log.warn("[sessions] runtime event maintenance failed: %s", errorMessage(error));
    }
  }
}
