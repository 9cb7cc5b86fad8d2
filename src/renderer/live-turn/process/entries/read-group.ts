import { readToolInput } from "../../../../shared/turn/index.ts";
import { distinct } from "../../../../shared/values/index.ts";
import { el } from "../../../base/index.ts";
import { buildToolDurationSuffix, buildToolStatusLabel } from "../../status/index.ts";
import type { ReadGroupEntry } from "../model/entries.ts";
import { counted } from "../model/summary.ts";
import { createToolSummary, writeToolLine } from "./tool-line.ts";

/** The line behind which files that were read one after the other stand, each with its own row. */
export function renderToolGroup(group: ReadGroupEntry): HTMLDetailsElement {
  const row = el("details", "assistant-tool-row assistant-tool-group-row");
  row.append(createToolSummary(), el("div", "assistant-tool-group-body"));
  updateToolGroup(row, group);
  return row;
}

export function updateToolGroup(row: HTMLElement, group: ReadGroupEntry): void {
  if (row.dataset.toolId !== group.id) row.dataset.toolId = group.id;
  writeToolLine(row, {
    name: "",
    // A long file is read in pieces.
    preview: counted(
      "timeline.readGroup",
      distinct(group.tools.map(({ id, input }) => readToolInput(input, "filePath") || id)).length,
    ),
    status: group.status,
    statusLabel: buildToolStatusLabel(group.status),
    duration: buildToolDurationSuffix(group),
  });
}
