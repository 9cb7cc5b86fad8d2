import type { NoticeEntry, ThinkingEntry, ToolEntry } from "../../../shared/records/index.ts";
import { el } from "../../base/index.ts";
import { renderChangedFilesGroup, updateChangedFilesGroup } from "./changed-files.ts";
import { renderInlineTextEntry, updateInlineTextEntry } from "./entries/inline-text.ts";
import { renderNoticeEntry } from "./entries/notice.ts";
import { renderQuestionEntry } from "./entries/question.ts";
import { renderToolGroup, updateToolGroup } from "./entries/read-group.ts";
import { renderThinkingEntry, renderThinkingStack, updateThinkingEntry } from "./entries/thinking.ts";
import { renderTodoEntry } from "./entries/todo.ts";
import { renderToolRow, updateToolRow } from "./entries/tool-row.ts";
import { createFold, writeFoldText } from "./fold.ts";
import {
  isQuestionEntry,
  isTodoEntry,
  isTool,
  type ProcessEntry,
  type ProcessTool,
} from "./model/entries.ts";
import {
  type EntryContext,
  type ProcessRenderView,
  shouldRenderEntryInCollapsedProcess,
  shouldRenderThinkingStackForEntry,
  shouldSkipProcessTimelineEntry,
} from "./model/render-view.ts";
import { categorySummaryKey, counted, groupToolsByCategory, processGroupSummary } from "./model/summary.ts";
import { redraw, type SectionPart } from "./section-parts.ts";
import { renderSubagentStatusPanel } from "./subagent-panel.ts";

/** From so many steps on, those of a finished turn stand apart by kind: nobody reads that many one by one. */
const MANY_STEPS = 30;

const LONGEST_REMARK = 400;
/** A heading, a table, code. */
const STRUCTURE = /^(?:#{1,6} |\||```)/m;

/** What the agent said in passing folds away with its steps. Whatever was written to be read stays. */
const isRemark = (text: string): boolean => lengthOf(text) <= LONGEST_REMARK && !STRUCTURE.test(text);
/** A Chinese character says about as much as three letters. */
const lengthOf = (text: string): number =>
  text.trim().length + 2 * (text.match(/\p{Script=Han}/gu)?.length ?? 0);
const isWork = (entry: ProcessEntry, { earlierAnswers }: ProcessRenderView): boolean =>
  entry.kind === "text" ? isRemark(entry.text) && !earlierAnswers.has(entry.id) : !isQuestionEntry(entry);

/** Whoever doesn't see that a mail has gone out, or may have, asks for it again. */
const staysInSight = ({ status }: ProcessTool): boolean =>
  ["unconfirmed", "sent", "notSent"].includes(status);

/** The whole section: what happened in its order, with the sub-agents first, and the files that changed. */
export function renderProcessTimeline(view: ProcessRenderView): SectionPart[] {
  const { subagents, diffEntries, entryCtx } = view;
  const panel = () => renderSubagentStatusPanel(subagents, entryCtx.sealed);
  const helpers: SectionPart[] =
    subagents.length > 0
      ? [{ key: "subagents", build: panel, update: (element) => redraw(element, panel()) }]
      : [];
  const changes: SectionPart = {
    key: "changes",
    build: () => renderChangedFilesGroup(diffEntries, entryCtx),
    update: (element) => updateChangedFilesGroup(element, diffEntries, entryCtx),
  };
  const stretches = stretchesOf(view);
  return [
    ...(stretches.length > 0 ? [] : helpers),
    ...stretches.flatMap((entries, index) => renderStretch(view, entries, index, index === 0 ? helpers : [])),
    ...(diffEntries.length > 0 ? [changes] : []),
  ];
}

/** The work between two things that stay in sight belongs together. */
function stretchesOf(view: ProcessRenderView): ProcessEntry[][] {
  const stretches: ProcessEntry[][] = [];
  let isAtWork = false;
  for (const entry of view.timeline) {
    const wasAtWork = isAtWork;
    isAtWork = isWork(entry, view);
    if (wasAtWork && isAtWork) stretches.at(-1)?.push(entry);
    else stretches.push([entry]);
  }
  return stretches;
}

/** One line stands for itself; several are held together by a line that says how many steps they were. */
function renderStretch(
  view: ProcessRenderView,
  entries: readonly ProcessEntry[],
  index: number,
  helpers: readonly SectionPart[],
): SectionPart[] {
  const { childToolIds, collapsed, subagents, entryCtx } = view;
  const parts = [...helpers, ...renderEntries(view, entries, index)];
  const steps = entries
    .filter(isTool)
    .filter((tool) => !shouldSkipProcessTimelineEntry(tool, { childToolIds }));
  if (helpers.length > 0) steps.push(...subagents);
  if (steps.length === 0 || new Set(parts.map(({ key }) => key)).size < 2) return parts;
  // While a turn runs its notices come and go.
  const notices = entries.filter(({ kind }) => kind === "notice" && entryCtx.sealed);
  const text = processGroupSummary(steps, notices);
  return [
    {
      key: `work:${index}`,
      build() {
        const body = el("div", "assistant-process-group-body");
        const group = createFold("assistant-process-group", { text, body });
        group.open = !collapsed || steps.some(staysInSight);
        return group;
      },
      update: (element) => writeFoldText(element, text),
      inside: parts,
    },
  ];
}

function renderEntries(
  view: ProcessRenderView,
  entries: readonly ProcessEntry[],
  index: number,
): SectionPart[] {
  const { thinking, processTools, collapsed, entryCtx } = view;
  const tools = collapsed ? processTools.filter((tool) => entries.includes(tool)) : [];
  const isLong = tools.length > MANY_STEPS;
  const byKind = isLong ? renderGroupedTools(tools, index, entryCtx) : null;
  return entries.flatMap((entry) => {
    if (shouldSkipProcessTimelineEntry(entry, view)) return [];
    // These two stand in the place of the first entry that they hold.
    if (shouldRenderThinkingStackForEntry(entry, view))
      return entry === thinking[0] ? [renderStack(thinking)] : [];
    if (byKind && entry.kind !== "notice" && !shouldRenderEntryInCollapsedProcess(entry)) return byKind;
    return renderTimelineEntry(entry, view);
  });
}

function renderTimelineEntry(
  entry: ProcessEntry,
  { notices, earlierAnswers, entryCtx }: ProcessRenderView,
): SectionPart[] {
  const live = !entryCtx.sealed;
  switch (entry.kind) {
    case "thinking":
      return [renderThought(entry, live)];
    case "notice":
      return [renderNotice(entry, notices)];
    case "text":
      return [
        {
          key: `text:${entry.id}`,
          build: () => renderInlineTextEntry(entry, live, earlierAnswers.has(entry.id)),
          update: (element) => updateInlineTextEntry(element, entry, live),
        },
      ];
    default:
      if (entry.kind === "tool" && isQuestionEntry(entry)) return [renderQuestion(entry)];
      if (!isTodoEntry(entry)) return [renderTool(entry, entryCtx)];
      // While the turn runs, its plan stands above the composer.
      if (live) return [];
      return [{ key: "todo", build: () => renderTodoEntry(entry) }];
  }
}

const renderThought = (entry: ThinkingEntry, live: boolean): SectionPart => ({
  key: `thinking:${entry.id}`,
  build: () => renderThinkingEntry(entry, live),
  update: (element) => updateThinkingEntry(element, entry, live),
});

const renderStack = (thinking: readonly ThinkingEntry[]): SectionPart => ({
  key: "thoughts",
  build: () => renderThinkingStack(thinking),
  inside: thinking.map((entry) => renderThought(entry, false)),
});

const renderQuestion = (entry: ToolEntry): SectionPart => ({
  key: `question:${entry.id}`,
  build: () => renderQuestionEntry(entry),
  update: (element) => redraw(element, renderQuestionEntry(entry)),
});

/** Notices have no names: each stands for its place among the others. */
const renderNotice = (entry: NoticeEntry, notices: readonly NoticeEntry[]): SectionPart => ({
  key: `notice:${notices.indexOf(entry)}`,
  build: () => renderNoticeEntry(entry),
  update: (element) => redraw(element, renderNoticeEntry(entry)),
});

function renderTool(entry: ProcessTool, context: EntryContext): SectionPart {
  if (entry.kind === "tool")
    return {
      key: `tool:${entry.id}`,
      build: () => renderToolRow(entry, context),
      update: (element) => updateToolRow(element, entry, context),
    };
  return {
    // The group's own id changes with each file that joins it.
    key: `read:${entry.tools[0]?.id}`,
    build: () => renderToolGroup(entry),
    update: (element) => updateToolGroup(element, entry),
    inside: entry.tools.map((tool) => renderTool(tool, context)),
  };
}

/** Steps of several kinds stand apart by kind. A kind with one step is that step. */
function renderGroupedTools(
  tools: readonly ProcessTool[],
  stretch: number,
  context: EntryContext,
): SectionPart[] {
  const rowsOf = (members: readonly ProcessTool[]) => members.map((tool) => renderTool(tool, context));
  const kinds = [...groupToolsByCategory(tools)];
  return kinds.flatMap(([category, members]): SectionPart[] => {
    if (kinds.length === 1 || members.length === 1) return rowsOf(members);
    const text = counted(categorySummaryKey(category), members.length);
    const body = () => el("div", "assistant-process-subgroup-body");
    return [
      {
        key: `work:${stretch}:${category}`,
        build() {
          const group = createFold("assistant-process-subgroup", { text, body: body() });
          group.open = members.some(staysInSight);
          return group;
        },
        inside: rowsOf(members),
      },
    ];
  });
}
