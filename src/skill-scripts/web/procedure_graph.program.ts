/* A module that the agent's own scripts load to keep procedure cards. Started by itself it does nothing. */

export {
  emptyGraph,
  intentKey,
  mergeCardIntoGraph,
  mergeCards,
  retrieveCards,
  stepSig,
} from "./auto/procedure-graph.ts";
