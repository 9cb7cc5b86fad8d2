import { listOf, textOf } from "../../model/index.ts";
import { childSessionId, type ProcessEntry, partitionTimeline, type SubagentEntry } from "./entries.ts";
import type { ProcessRenderView } from "./render-view.ts";

/**
 * Names which entries the section shows, in which form and order. It holds no text that grows and no time: while
 * it stays the same, the section is brought up to date in place.
 */
export function processStructureSignature(view: ProcessRenderView): string {
  return [
    view.collapsed ? "collapsed" : "flat",
    view.groupThinking ? "thinking-grouped" : "thinking-flat",
    view.diffEntries.length,
    `subagents:${view.subagents.map(subagentItem).join(",")}`,
    ...(view.collapsed ? collapsedPieces(view) : view.timeline.map(flatPiece)),
  ].join("|");
}

function collapsedPieces({ timeline, thinking, notices, tools }: ProcessRenderView): string[] {
  const { texts } = partitionTimeline(timeline);
  return [
    `thinking:${thinking.map(({ id, status }) => `${id}.${status}`).join(",")}`,
    `texts:${texts.map(({ id }) => id).join(",")}`,
    `notices:${notices.length}`,
    ...tools.map(({ id, status }) => `tool:${id}:${status}`),
  ];
}

const flatPiece = (entry: ProcessEntry): string =>
  entry.kind === "notice" ? `notice:${entry.code}:` : `${entry.kind}:${entry.id}:${entry.status}`;

function subagentItem({ id, status, metadata = {}, title, subagent }: SubagentEntry): string {
  return [
    id,
    status,
    childSessionId(metadata),
    metadata.toolcalls || metadata.toolCalls || metadata.calls || 0,
    textOf(subagent?.textFull).length,
    listOf(subagent?.pendingPermissions).length,
    listOf(subagent?.pendingQuestions).length,
    subagent?.phase ?? "",
    subagent?.phaseDetail ?? "",
    subagent?.stats?.totalTools ?? 0,
    subagent?.stats?.runningTools ?? 0,
    title ?? "",
  ].join(".");
}
