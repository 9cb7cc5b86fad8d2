export {
  appendLearnedConvention,
  clearLearnedConventions,
  listLearnedConventions,
  readLearnedConventions,
  readOwnConventions,
  removeLearnedConvention,
  writeLearnedConventions,
} from "./conventions.ts";
export { forgetLessons } from "./forget-lessons.ts";
export { buildLearnedSections, rulesInForce } from "./guide-sections.ts";
export { readMemoryPreferences, setMemoryCategoryEnabled } from "./preferences.ts";
export { buildProcedureCardContext, recordProcedureCardFromTurn } from "./procedure-cards.ts";
export { asksToRemember } from "./proposal-detection.ts";
export {
  approveMemoryProposal,
  dismissMemoryProposal,
  listMemoryProposals,
  noteWhetherPrivate,
  promoteMemoryProposalsFromRecord,
} from "./proposals.ts";
export {
  collectLearnedSkillDrafts,
  type DraftingTurn,
  learnedSkillsInboxDir,
  type SkillInboxNeighbours,
} from "./skill-inbox.ts";
export { sourceLabel } from "./source-label.ts";
export { fileNameOf, workspaceStorePath } from "./store-path.ts";
export { buildWorkspaceDigest } from "./workspace-digest.ts";
export { type ProjectMemoryIndex, readProjectMemoryIndex } from "./workspace-files.ts";
