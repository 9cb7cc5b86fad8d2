/** One call of the sub-agent tool in a finished turn. */
export type SubagentCall = {
  readonly id: string;
  readonly title: string;
  readonly status: string;
  readonly durationMs: number;
  readonly slow: boolean;
  readonly verySlow: boolean;
  readonly nestedTaskCount: number;
  /** The sub-agent started one of its own, which the engine should not allow. */
  readonly nestedTaskBreach: boolean;
  readonly childToolCount: number;
  readonly childTools: readonly { id: string; name: string; status: string; durationMs: number }[];
  readonly inputPreview: string;
  readonly resultPreview: string;
};

/** What the sub-agents of a finished turn took. */
export type SubagentTelemetry = {
  readonly schemaVersion: 1;
  readonly count: number;
  readonly slowCount: number;
  readonly verySlowCount: number;
  readonly nestedTaskBreaches: number;
  readonly totalDurationMs: number;
  readonly subagents: readonly SubagentCall[];
};
