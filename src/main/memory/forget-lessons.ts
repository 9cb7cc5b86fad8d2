import { namesIn } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { forgetProcedureCards, PROCEDURE_CARDS } from "./procedure-cards.ts";
import { forgetProposals, MEMORY_PROPOSALS } from "./proposals.ts";

/**
 * Removes what was learned from a conversation, or from the turns of it that go. What the user has approved is theirs,
 * and stays until they remove it. Procedure cards are kept by conversation, so those of earlier turns go as well.
 */
export function forgetLessons(sessionId: string, goes: (turnId: string) => boolean = () => true): void {
  for (const projectId of workspacesIn(PROCEDURE_CARDS)) forgetProcedureCards(projectId, sessionId);
  for (const projectId of workspacesIn(MEMORY_PROPOSALS)) forgetProposals(projectId, sessionId, goes);
}

/** The workspace of a deleted conversation may be unknown by now. Each file is named after one. */
function workspacesIn(folder: string): string[] {
  return namesIn(userDataPath(folder)).flatMap((name) =>
    name.endsWith(".json") ? name.slice(0, -".json".length) : [],
  );
}
