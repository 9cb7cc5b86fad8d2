/*
 * Joins the builders of artifacts and result blocks into one `TurnResultBuilder`, with the version
 * of the block form beside them, and passes on the functions that work on a finished turn.
 */
import type { TurnResultBuilder } from "../../../sessions/index.ts";
import type { WorkspaceServices } from "../../model/index.ts";
import { buildTurnResultBlocks, RESULT_BLOCK_SCHEMA_VERSION } from "./result-blocks.ts";
import { buildTurnArtifacts } from "./turn-artifacts.ts";

export { declaredBlocks } from "./declared-blocks.ts";

export * from "./result-blocks.ts";
export { buildTurnArtifacts, type FinishedTurn, filesHandedOver } from "./turn-artifacts.ts";

/** Brings stored turns of earlier versions to the present form. */
export function createTurnResultBuilder(
  workspace: Pick<WorkspaceServices, "registerArtifactPath">,
): TurnResultBuilder {
  return {
    resultBlockSchemaVersion: RESULT_BLOCK_SCHEMA_VERSION,
    // Called through the arrow, the method keeps `workspace` as its `this`.
    buildTurnArtifacts: (turn) =>
      buildTurnArtifacts(turn, (...artifact) => workspace.registerArtifactPath(...artifact)),
    buildTurnResultBlocks,
  };
}
