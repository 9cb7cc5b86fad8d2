import type { EngineNotice, LooseRecord } from "../../../../shared/runtime-events/index.ts";
import type { ProjectRecord } from "../../../projects/index.ts";
import type { FileRecord } from "../records.ts";
import type { TurnRunner } from "../runner.ts";
import type { ModelExecution } from "./models.ts";

export type EnsuredRunner = {
  readonly runner: TurnRunner | null;
  readonly coldStart?: boolean;
  readonly usedResume?: boolean;
  readonly project?: ProjectRecord | null;
  readonly error?: string;
  readonly detail?: string;
};

export type Preflight = {
  readonly ok: boolean;
  readonly text: string;
  readonly files: readonly FileRecord[];
  readonly visionEvidence?: LooseRecord | null;
  readonly documentEvidence?: LooseRecord | null;
  readonly [field: string]: unknown;
};

type PreflightOptions = { emitNotice(notice: EngineNotice): void };

/** The engine's side of a start: a runner that is ready, and messages that it can read. */
export interface EngineServices {
  diagnoseSendBlocker(
    sessionId: string,
    options: { readonly modelExecution?: ModelExecution | null },
  ): { readonly error: string; readonly detail: string } | null;
  ensureSessionRunner(
    sessionId: string,
    options: {
      readonly spawn: boolean;
      readonly permissionMode?: string;
      readonly disallowedTools?: readonly string[];
      readonly modelExecution?: ModelExecution | null;
      readonly turnId?: string;
      readonly modelPool?: readonly LooseRecord[];
    },
  ): Promise<EnsuredRunner>;
  /** Ends an idle runner, so that the next one finds newly installed abilities. */
  refreshPreparedRuntimeForTurn(sessionId: string): Promise<unknown> | unknown;
  refreshRemoteConfigForSend(options: {
    readonly force?: boolean;
    readonly timeoutMs?: number;
    readonly repairManagedService?: boolean;
    readonly reason?: string;
  }): Promise<{ readonly ok: boolean; readonly error?: string }>;
  runVisionPreflight(
    text: string,
    files: readonly FileRecord[],
    options: PreflightOptions & { readonly nativeVision: boolean },
  ): Promise<Preflight>;
  runDocumentPreflight(
    text: string,
    files: readonly FileRecord[],
    options: PreflightOptions,
  ): Promise<Preflight>;
  buildVisionFailureContext(files: readonly FileRecord[], detail: string): string;
  buildDocumentFailureContext(files: readonly FileRecord[], detail: string): string;
  buildLiveEngineEnvPatch(): LooseRecord;
  applyLiveEnvToPool(patch: LooseRecord): unknown;
  terminateIdleRunners(): unknown;
}
