import type { Attachment } from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { ModelExecution } from "../../../runtime/index.ts";

/** A model of the catalogue, as a turn is routed to it. */
export type RoutedModel = ModelExecution["model"] & {
  readonly label?: string;
  readonly limits?: LooseRecord;
};

export type { ModelExecution };

/** Without a model the turn runs on the engine's active configuration. */
export type ModelRoute = {
  readonly ok: boolean;
  readonly error?: string;
  readonly mode?: string;
  readonly reason?: string;
  readonly selection?: LooseRecord | null;
  readonly workload?: unknown;
  readonly model?: RoutedModel | null;
  readonly execution?: ModelExecution | null;
};

export interface ModelServices {
  resolveTurnModel(input: {
    readonly selection: LooseRecord | null;
    readonly pinnedModelId?: string;
    readonly text: string;
    readonly files: readonly Attachment[];
    readonly sessionId: string;
    readonly requirements: {
      readonly tools?: boolean;
      readonly contextTokens?: number;
      readonly allowContextMaintenance?: boolean;
    };
  }): ModelRoute | Promise<ModelRoute>;
  activePresetSupportsVision(): boolean;
  listRuntimeModelIds(): readonly LooseRecord[];
  matchesLegacyModelReceipt(receipt: LooseRecord, model: LooseRecord): boolean;
  classifyModelRoute(environment: Readonly<Record<string, string>>): LooseRecord | null;
  isHealableFailureCode(code: string): boolean;
  /** Probes the active model again, at most every ten minutes. Never rejects. */
  attemptModelSelfHeal(input: {
    readonly code: string;
    readonly systemPromptProbeText: string;
  }): Promise<{ readonly attempted: boolean; readonly healed?: boolean; readonly reason?: string }>;
  /** What the runner of a probed model must know, `TOVIX_MODEL_RECIPES` among it. */
  resolveTovixEnv(): Readonly<Record<string, string>>;
}
