import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import { readToolInput, TOOL_INPUT_KEYS } from "../../../shared/turn/index.ts";
import { isPlainRecord, textOf } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";
import { fencedCode } from "../../content/index.ts";
import {
  appendEdits,
  appendFields,
  appendMarkdown,
  appendPath,
  appendPlainText,
  appendReplacement,
  appendScalar,
  REPLACEMENT_KEYS,
} from "./fields.ts";
import { fileRow, renderGeneratedMedia } from "./media-view.ts";
import { isProcessJobPayload, renderProcessJobPayload } from "./process-job.ts";
import {
  generatedFilesFromPayload,
  generatedMediaFromPayload,
  parseToolInput,
  parseToolResult,
  type ToolCallRecord,
} from "./reading.ts";

export interface PayloadOptions {
  role?: "input" | "result";
  /** Says only how long a written file is. */
  compactFileContent?: boolean;
  /** Else it is that of the element that the payload stands in. */
  sessionId?: string;
}

type Layout = (root: HTMLElement, payload: LooseRecord, isCompact: boolean) => void;

const PATH_KEYS: readonly string[] = TOOL_INPUT_KEYS.filePath;
const SHOWN_BY_EDIT = [...PATH_KEYS, ...REPLACEMENT_KEYS, "edits"];

/** A file of code is shown as code: as markdown, its comments would be headings. */
function fileContentAsMarkdown(path: string, content: string): string {
  const isProse = !path || /\.(?:md|markdown|txt)$/i.test(path);
  return isProse ? content : fencedCode(content.replace(/\n$/, ""), /\.(\w+)$/.exec(path)?.[1]);
}

const appendFieldsOnly: Layout = (root, payload) => appendFields(root, payload);

const writeLayout: Layout = (root, payload, isCompact) => {
  appendPath(root, payload);
  const content = textOf(payload.content);
  const count = content.split("\n").length;
  if (isCompact && content) appendScalar(root, "content", t("tool.field.lineCount", { count }));
  else appendMarkdown(root, "content", fileContentAsMarkdown(readToolInput(payload, "filePath"), content));
  appendFields(root, payload, [...PATH_KEYS, "content"]);
};

const editLayout: Layout = (root, payload) => {
  appendPath(root, payload);
  appendReplacement(root, payload);
  appendEdits(root, payload.edits);
  appendFields(root, payload, SHOWN_BY_EDIT);
};

const readLayout: Layout = (root, payload) => {
  appendPath(root, payload);
  appendFields(root, payload, PATH_KEYS);
};

const commandLayout: Layout = (root, payload) => {
  appendPlainText(root, "command", textOf(payload.command));
  appendFields(root, payload, ["command"]);
};

const LAYOUTS: ReadonlyMap<string, Layout> = new Map([
  ["write", writeLayout],
  ["edit", editLayout],
  ["notebookedit", editLayout],
  ["multiedit", editLayout],
  ["read", readLayout],
  ["bash", commandLayout],
]);

/** What a call made comes first. Answers whether that was all there is to show. */
function appendOutcome(root: HTMLElement, payload: unknown, sessionId: string): boolean {
  renderGeneratedMedia(root, generatedMediaFromPayload(payload), { sessionId });
  const files = generatedFilesFromPayload(payload);
  if (files.length) {
    const list = el("div", "assistant-generated-files");
    list.append(...files.map(({ path }) => fileRow(path, sessionId)));
    root.append(list);
  }
  if (!isProcessJobPayload(payload)) return false;
  renderProcessJobPayload(root, payload, sessionId);
  return true;
}

/** How much of an output is shown is no part of the output. */
function withoutDisplayFields(payload: LooseRecord): LooseRecord {
  if (typeof payload.content !== "string" || !("fullText" in payload)) return payload;
  const { truncated: _truncated, fullText: _fullText, ...rest } = payload;
  return rest;
}

/** Shows the input or the result of a call below its row. Answers false when there is nothing to show. */
export function appendToolPayloadDetail(
  container: HTMLElement | null,
  tool: ToolCallRecord,
  { role = "input", compactFileContent = false, sessionId = "" }: PayloadOptions = {},
): boolean {
  const isResult = role === "result";
  const payload = isResult ? parseToolResult(tool.result) : parseToolInput(tool);
  if (!container || !isPlainRecord(payload)) return false;
  const root = el("div", `assistant-tool-payload is-${role}`);
  if (!isResult || !appendOutcome(root, payload, sessionId)) {
    const layout = LAYOUTS.get((tool.name ?? "").toLowerCase()) ?? appendFieldsOnly;
    layout(root, isResult ? withoutDisplayFields(payload) : payload, compactFileContent);
  }
  if (!root.childElementCount) return false;
  container.append(root);
  return true;
}
