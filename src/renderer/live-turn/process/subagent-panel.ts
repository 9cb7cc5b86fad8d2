/*
 * Turns sub-agent entries into a fold with a row for each, holding its title, status, current
 * activity, result and transcript. Nothing is kept between calls: each one builds the whole tree
 * anew, which the caller places the first time and later hands to `redraw` to bring the standing
 * panel up to date. Pieces that may be empty come as arrays of zero or one element, so that a row
 * can spread them in without checks.
 */
import { el, t } from "../../base/index.ts";
import { toolPreview } from "../model/index.ts";
import { normalizeToolResult } from "../payload/index.ts";
import {
  subagentCurrentToolForView,
  subagentDescriptionForView,
  subagentLabelForView,
  subagentMetadataLineForView,
  subagentPanelOpenForView,
  subagentPanelSummaryForView,
  subagentPhaseLabelForView,
  subagentStatsLineForView,
  subagentStatusTextForView,
  subagentTranscriptTextForView,
} from "../status/index.ts";
import { createFold } from "./fold.ts";
import type { SubagentEntry } from "./model/entries.ts";

/** What each sub-agent of a turn is at, or what came of it. Null without any. */
export function renderSubagentStatusPanel(
  entries: readonly SubagentEntry[],
  sealed: boolean,
): HTMLElement | null {
  if (entries.length === 0) return null;
  const body = el("div", "assistant-subagent-list");
  body.append(...entries.map(renderRow));
  const panel = createFold("assistant-subagent-panel", {
    summaryClass: "assistant-subagent-panel-summary",
    text: subagentPanelSummaryForView(entries),
    body,
  });
  // This decides only how the panel first appears. On later updates `redraw` carries over whether
  // the standing fold is open, so a user's choice outlasts it.
  panel.open = subagentPanelOpenForView(entries, sealed);
  return panel;
}

function renderRow(entry: SubagentEntry): HTMLElement {
  const { status, subagent, result } = entry;
  const isRunning = status === "running";
  const row = el("div", "assistant-subagent-row", { "data-status": status });
  const head = el("div", "assistant-subagent-row-head");
  const title = `${subagentLabelForView(entry)} · ${subagentDescriptionForView(entry)}`;
  const statusText = subagentStatusTextForView(entry);
  // An empty string here also brings in the phase detail below: while a tool is named the detail
  // is left out, and once the sub-agent no longer runs, both are.
  const current = isRunning ? currentTool(entry) : "";
  head.append(
    el("span", "assistant-subagent-title", { dir: "auto", title, textContent: title }),
    el("span", "assistant-subagent-status", { textContent: statusText }),
  );
  row.append(
    head,
    ...phaseLine(entry, statusText, isRunning && !current ? (subagent?.phaseDetail ?? "") : ""),
    ...line("assistant-subagent-meta", subagentMetadataLineForView(entry)),
    ...line("assistant-subagent-stats", subagentStatsLineForView(entry)),
    ...line("assistant-subagent-current", current),
    ...line("assistant-subagent-preview", isRunning ? (subagent?.textPreview ?? "") : ""),
  );
  // A result that is there while the status is still running waits. After that, the trimmed text
  // between the result tags is shown, or the whole content where there are no such tags.
  const outcome = isRunning ? "" : unwrapped(normalizeToolResult(result)?.content ?? "");
  if (outcome) row.append(el("pre", "assistant-subagent-result", { dir: "auto", textContent: outcome }));
  const transcript = subagentTranscriptTextForView(subagent);
  if (transcript)
    row.append(
      createFold("assistant-subagent-transcript", {
        text: t("subagent.transcript"),
        body: el("pre", "", { dir: "auto", textContent: transcript }),
      }),
    );
  return row;
}

/** The engine hands a sub-agent's answer on in markup that only the model needs. */
const unwrapped = (outcome: string): string =>
  /<task_result>([\s\S]*)<\/task_result>/.exec(outcome)?.[1]?.trim() || outcome;

/** What it is at, and with what. The status may say the first already. */
function phaseLine({ status, subagent }: SubagentEntry, statusText: string, detail: string): HTMLElement[] {
  // A label equal to the status text is dropped, so with "Working" for both and no detail, no
  // phase element is made at all.
  const label = subagentPhaseLabelForView(subagent, status);
  const pieces = [
    ...(label === statusText ? [] : line("assistant-subagent-phase-label", label)),
    ...line("assistant-subagent-phase-detail", detail),
  ];
  if (pieces.length === 0) return [];
  const phase = el("div", "assistant-subagent-phase");
  phase.append(...pieces);
  return [phase];
}

function currentTool(entry: SubagentEntry): string {
  const tool = subagentCurrentToolForView(entry);
  if (!tool?.name || tool.status !== "running") return "";
  return t("subagent.currentTool", { tool: tool.name, detail: toolPreview(tool) });
}

const line = (className: string, textContent: string): HTMLElement[] =>
  textContent ? [el("div", className, { dir: "auto", textContent })] : [];
