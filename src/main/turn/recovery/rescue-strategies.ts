/** How a failure is answered by sending the same request again at once, without a word to the user. */
export interface RescueStrategy {
  readonly kind: string;
  /** The next attempt gets a runner of its own, checked like that of any first message. */
  readonly preflight?: boolean;
  /** The next attempt gets a fresh engine process, with fresh connections to the model service. */
  readonly recycleEngine?: boolean;
  readonly delayMs?: number;
  /** Attempts for one conversation and code in one episode; one unless given. */
  readonly maxAttempts?: number;
  /** Environment variable that turns the strategy off when it is "0". */
  readonly killSwitch: string;
}

/** Load-balanced gateways restart, throttle and keep dead connections: a little later the same request works. */
const modelConnection = (delayMs: number, maxAttempts: number): RescueStrategy => ({
  kind: "model_connection_retry",
  recycleEngine: true,
  delayMs,
  maxAttempts,
  killSwitch: "TOVIX_MODEL_CONNECTION_RETRY",
});

/** By failure code. A failure without an entry stays as it is shown. */
const RESCUE_STRATEGIES: ReadonlyMap<string, RescueStrategy> = new Map<string, RescueStrategy>([
  ["MALFORMED_TOOL_CALL_TEXT", { kind: "tool_call_rescue", killSwitch: "TOVIX_TOOL_CALL_RESCUE" }],
  ["EVIDENCE_UNVERIFIED", { kind: "evidence_verify_retry", killSwitch: "TOVIX_EVIDENCE_VERIFY_RETRY" }],
  [
    "DOCUMENT_DELIVERY_UNVERIFIED",
    { kind: "document_verify_retry", preflight: true, killSwitch: "TOVIX_DOCUMENT_DELIVERY_RETRY" },
  ],
  [
    "EMPTY_ASSISTANT_COMPLETION",
    { kind: "empty_completion_retry", recycleEngine: true, killSwitch: "TOVIX_EMPTY_COMPLETION_RETRY" },
  ],
  ["TRUNCATED_TURN_END", { kind: "truncated_turn_retry", killSwitch: "TOVIX_TRUNCATED_RETRY" }],
  [
    "RUNNER_TERMINATED",
    { kind: "runner_terminated_retry", preflight: true, killSwitch: "TOVIX_RUNNER_TERMINATED_RETRY" },
  ],
  [
    "RUNNER_ERROR",
    { kind: "runner_start_retry", preflight: true, delayMs: 2000, killSwitch: "TOVIX_RUNNER_START_RETRY" },
  ],
  ["MODEL_CONNECTION_FAILED", modelConnection(3000, 3)],
  ["ENGINE_UNAVAILABLE", modelConnection(4000, 2)],
  ["MODEL_OVERLOADED", modelConnection(8000, 2)],
  ["RATE_LIMITED", modelConnection(10_000, 2)],
  ["PERMISSION_DENIED", modelConnection(2000, 2)],
]);

export function rescueStrategyFor(code: string): RescueStrategy | null {
  const strategy = RESCUE_STRATEGIES.get(code);
  return strategy && process.env[strategy.killSwitch] !== "0" ? strategy : null;
}
