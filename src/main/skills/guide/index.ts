export {
  type AgentGuides,
  createAgentGuides,
  type GuideNeighbours,
  type LearnedContext,
} from "./agent-guides.ts";
