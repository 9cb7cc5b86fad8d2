export type * from "./collaborators.ts";
export { JoinedQuestions } from "./joined-questions.ts";
export { normalizeRequiredTools } from "./required-tool-state.ts";
export { OpencodeAgentSession } from "./runner.ts";
export { type RunnerTiming, readRunnerTiming } from "./timing.ts";
export type * from "./types.ts";
