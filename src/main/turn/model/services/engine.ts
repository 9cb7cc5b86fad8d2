import type { Attachment, EngineLimits, EngineNotice } from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { ModelExecution } from "../../../models/index.ts";
import type {
  DocumentEvidence,
  EnsuredRunner,
  RunnerRefusal,
  VisionPreflight,
} from "../../../runtime/index.ts";
import type { TurnRunner } from "../runner.ts";

/** A runner for a turn with what is known of its start, or why there is none. */
export type RunnerOffer = { readonly runner: TurnRunner | null } & Partial<
  Omit<Exclude<EnsuredRunner, RunnerRefusal>, "runner"> & Omit<RunnerRefusal, "runner">
>;

export type Preflight = {
  readonly ok: boolean;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly visionEvidence?: VisionPreflight<Attachment>["visionEvidence"];
  readonly documentEvidence?: DocumentEvidence;
  readonly error?: string;
  readonly detail?: string;
};

type PreflightOptions = { readonly signal: AbortSignal; emitNotice(notice: EngineNotice): void };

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
      readonly engineLimits?: EngineLimits | undefined;
      readonly modelExecution?: ModelExecution | null;
      readonly turnId?: string;
      readonly isUnattended?: boolean;
    },
  ): Promise<RunnerOffer>;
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
    files: readonly Attachment[],
    options: PreflightOptions & { readonly nativeVision: boolean },
  ): Promise<Preflight>;
  runDocumentPreflight(
    text: string,
    files: readonly Attachment[],
    options: PreflightOptions & { readonly sessionId: string },
  ): Promise<Preflight>;
  buildVisionFailureContext(files: readonly Attachment[], detail: string): string;
  buildDocumentFailureContext(files: readonly Attachment[], detail: string): string;
  buildLiveEngineEnvPatch(): LooseRecord;
  applyLiveEnvToPool(patch: LooseRecord): unknown;
  terminateIdleRunners(): unknown;
  /** The conversation's guide as its turns send it; empty without one. */
  readProbeText(sessionId: string): string;
}
