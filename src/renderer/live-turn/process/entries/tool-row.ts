import type { ToolEntry } from "../../../../shared/records/index.ts";
import { el } from "../../../base/index.ts";
import { disposeRendererTree } from "../../../content/index.ts";
import { reapplySessionInlineDiffs } from "../../changes/index.ts";
import { toolEntryToRenderTool, toolRowPreview } from "../../model/index.ts";
import { toolFilePath, toolInputHasRenderableDetail } from "../../payload/index.ts";
import { buildToolDurationSuffix, buildToolStatusLabel } from "../../status/index.ts";
import type { EntryContext } from "../model/render-view.ts";
import { appendToolResultBlock } from "./tool-detail.ts";
import { createToolSummary, writeToolLine } from "./tool-line.ts";

interface RowContent {
  entry: ToolEntry;
  context: EntryContext;
  /** The state of the call that the open row shows. */
  shown: string;
  /** The change of the call that the line shows; the runtime store changes entries in place. */
  change: string;
}

const contents = new WeakMap<HTMLElement, RowContent>();

/**
 * One tool call: a line, and below it what the call was given and what came of it. That part is built when the row
 * is opened for the first time; a turn may have hundreds of calls with long results.
 */
export function renderToolRow(entry: ToolEntry, context: EntryContext): HTMLDetailsElement {
  const row = el("details", "assistant-tool-row", { "data-tool-id": entry.id });
  row.append(createToolSummary());
  row.addEventListener("toggle", () => {
    if (!row.open) return;
    fillToolRow(row);
    // What a call did to its file is known elsewhere, and shown in rows that are in the page.
    const { sessionId, turnId } = contents.get(row)?.context ?? context;
    const isMissing = row.dataset.toolFilePath && !row.querySelector(":scope > .assistant-tool-diff");
    if (isMissing && sessionId) reapplySessionInlineDiffs(sessionId, turnId);
  });
  updateToolRow(row, entry, context);
  return row;
}

export function updateToolRow(row: HTMLElement, entry: ToolEntry, context: EntryContext): void {
  const { shown = "", change: known } = contents.get(row) ?? {};
  const change = `${entry.status}:${entry.ts}`;
  contents.set(row, { entry, context, shown, change });
  // A turn may have hundreds of calls that are long done.
  if (known === change && entry.status !== "running" && context.childTools.size === 0) return;
  const tool = toolEntryToRenderTool(entry);
  const filePath = toolFilePath(tool);
  if (filePath && row.dataset.toolFilePath !== filePath) row.dataset.toolFilePath = filePath;
  const hasDetail = toolInputHasRenderableDetail(tool) || Boolean(tool.result);
  row.classList.toggle("is-plain", !hasDetail);
  writeToolLine(row, {
    name: tool.name,
    preview: toolRowPreview(entry),
    status: tool.status,
    statusLabel: buildToolStatusLabel(tool),
    duration: buildToolDurationSuffix(entry),
  });
  if (isOpen(row)) fillToolRow(row);
}

const isOpen = (row: HTMLElement): boolean => row instanceof HTMLDetailsElement && row.open;

/** Brings the part below the line up to date. */
function fillToolRow(row: HTMLElement): void {
  const content = contents.get(row);
  if (!content) return;
  const { entry, context } = content;
  const children = context.childTools.get(entry.id) ?? [];
  const state = [entry, ...children].map(stateOf).join();
  if (content.shown === state) return;
  content.shown = state;
  const body = el("div", "assistant-tool-body");
  appendToolResultBlock(body, toolEntryToRenderTool(entry), context);
  if (children.length > 0) {
    const nested = el("div", "assistant-subagent-tools");
    nested.append(...children.map((child) => renderToolRow(child, context)));
    body.append(nested);
  }
  const present = row.querySelector(":scope > .assistant-tool-body");
  if (present) disposeRendererTree(present);
  present?.remove();
  row.querySelector(":scope > summary")?.after(body);
}

/** Changes with all that the part below the line shows. */
const stateOf = ({ id, status, input, partialJson, result }: ToolEntry): string =>
  [id, status, Object.keys(input).length || partialJson.length, Boolean(result)].join(":");
