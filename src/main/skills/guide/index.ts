export {
  type AgentGuides,
  createAgentGuides,
  type GuideNeighbours,
} from "./agent-guides.ts";
