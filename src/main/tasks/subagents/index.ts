export { buildSubagentIsolationHint } from "./isolation-hint.ts";
export {
  createSubagentRuntimeProjection,
  type SubagentProjection,
  type SubagentProjectionHost,
  type TurnSubagents,
} from "./projection.ts";
export { childSessionOf, resultText, subagentTitle } from "./subagent-tool.ts";
export { buildSubagentTelemetry } from "./telemetry.ts";
