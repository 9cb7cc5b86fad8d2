import type { LooseRecord } from "../../../../shared/runtime-events/index.ts";
import type { PromptModel } from "../../../runtime/view/index.ts";
import type { FileRecord } from "../records.ts";

/** A model of the catalogue, as a turn is routed to it. */
export type RoutedModel = PromptModel & {
  readonly id?: string;
  readonly label?: string;
  readonly capabilities?: {
    readonly vision?: boolean;
    readonly toolCall?: boolean;
    readonly filePartMimes?: readonly string[];
  };
  readonly limits?: LooseRecord;
};

export type ModelExecution = {
  readonly model: RoutedModel;
  readonly env: Readonly<Record<string, string>>;
};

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
    readonly files: readonly FileRecord[];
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
