export { buildTaskContract, type TaskQuestion } from "./build-contract.ts";
export { withTaskContractPrefix } from "./prompt-block.ts";
export {
  applyToolTurnContractRefinement,
  type ContractRefinementResult,
  type FinishedTool,
} from "./refinement.ts";
export { archivedTaskContract, taskContractEventPayload } from "./short-forms.ts";
