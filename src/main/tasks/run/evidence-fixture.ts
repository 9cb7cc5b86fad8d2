import type { ToolRecord } from "../../../shared/records/index.ts";
import { buildTaskToolEvidence } from "./tool-evidence.ts";
import type { ToolEvidence } from "./types.ts";

/** What a run knows of its calls after the last one. */
export function evidenceOf(tools: readonly ToolRecord[], workspace: string): ToolEvidence[] {
  const evidence: ToolEvidence[] = [];
  for (const tool of tools) evidence.push(buildTaskToolEvidence(tool, evidence, workspace));
  return evidence;
}
