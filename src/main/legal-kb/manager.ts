import { errorMessage, getLogger, storageFailureOf } from "../base/index.ts";
import type { BuildSearchDatabase } from "./build-in-worker.ts";
import { LEGAL_CHARACTER_ID, type ReportProgress } from "./contract.ts";
import { type InstallResult, installLegalKnowledgePack, type LegalPackService } from "./install.ts";
import { installedLegalKnowledgePack } from "./pack-state.ts";
import { isSearchable } from "./search-database.ts";

/** Each report becomes a stored event of the waiting turn. */
const REPORT_EVERY_MS = 1000;

/** Whether a turn needs the pack, and whether it may go on. */
export type LegalKnowledgeReadiness = {
  readonly required: boolean;
  readonly ready: boolean;
  readonly version?: string;
  readonly path?: string;
  /** Nothing had to be downloaded. */
  readonly skipped?: boolean;
  readonly error?: string;
  /** An earlier install that is still there; empty for none. */
  readonly previousPath?: string;
};

type Revision = { readonly source: { readonly kind?: unknown; readonly officialId?: unknown } };

export const requiresLegalKnowledge = ({ source }: Revision): boolean =>
  source.kind === "official" && source.officialId === LEGAL_CHARACTER_ID;

export interface LegalKnowledgeManagerOptions {
  readonly rootDir: string;
  readonly service: LegalPackService;
  readonly buildSearchDatabase: BuildSearchDatabase;
}

const log = getLogger("legal-kb");

/** The only writer of the pack's folder. Turns that come while it works wait for the same work. */
export class LegalKnowledgeManager {
  readonly #options: LegalKnowledgeManagerOptions;
  #run: { readonly result: Promise<InstallResult>; readonly listeners: Set<ReportProgress> } | null = null;

  constructor(options: LegalKnowledgeManagerOptions) {
    this.#options = options;
  }

  /** Installs the current version and makes it searchable. */
  async ensureLegalKnowledgePack(onProgress: ReportProgress): Promise<LegalKnowledgeReadiness> {
    this.#run ??= this.#startRun();
    this.#run.listeners.add(onProgress);
    const result = await this.#run.result;
    if (result.ok) {
      const { version, path, skipped } = result;
      return { required: true, ready: true, version, path, skipped };
    }
    log.warn("the pack is not ready: %s", result.error);
    const previousPath = installedLegalKnowledgePack(this.#options.rootDir)?.path ?? "";
    return { required: true, ready: false, error: result.error, previousPath };
  }

  #startRun() {
    const listeners = new Set<ReportProgress>();
    const report = paced((progress) => {
      for (const listener of listeners) listener(progress);
    });
    const result = this.#installAndIndex(report, { force: false }).finally(() => {
      this.#run = null;
    });
    return { result, listeners };
  }

  async #installAndIndex(onProgress: ReportProgress, { force }: { force: boolean }): Promise<InstallResult> {
    const installed = await installLegalKnowledgePack({ ...this.#options, force, onProgress });
    if (!installed.ok || (await isSearchable(installed.path))) return installed;
    try {
      onProgress({ phase: "indexing" });
      await this.#options.buildSearchDatabase(installed.path, onProgress);
      return installed;
    } catch (error) {
      log.warn("no search database for version %s: %s", installed.version, errorMessage(error));
      if (storageFailureOf(error) === "DISK_FULL") return { ok: false, error: "DISK_FULL" };
      // Files that lay on the disk may have been damaged there; those just downloaded would only come again.
      if (installed.skipped) return this.#installAndIndex(onProgress, { force: true });
      return { ok: false, error: errorMessage(error) || "LEGAL_KB_INDEX_FAILED" };
    }
  }
}

/** Lets the first report of a phase through, and then one in a while. */
function paced(report: ReportProgress): ReportProgress {
  let last = { phase: "", at: 0 };
  return (progress) => {
    if (progress.phase === last.phase && Date.now() - last.at < REPORT_EVERY_MS) return;
    last = { phase: progress.phase, at: Date.now() };
    report(progress);
  };
}
