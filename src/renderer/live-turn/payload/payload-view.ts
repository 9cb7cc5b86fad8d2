/*
 * Shows a tool call's input or result as a block of fields. appendToolPayloadDetail parses the
 * call by its role and builds a root outside the page, which renderStructuredPayload fills. A
 * result first shows what it made, and a background job ends there; everything else goes to the
 * layout for the tool's name. A layout draws its known fields in a fixed order and then leaves the
 * rest to renderGenericObject. The root joins the container only if something was put into it.
 */
import { readToolInput, TOOL_INPUT_KEYS } from "../../../shared/turn/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { isPlainRecord, textOf } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";
import { fencedCode } from "../../content/index.ts";
import {
  appendEditsList,
  appendMarkdown,
  appendPath,
  appendPlainText,
  appendReplacement,
  appendScalar,
  REPLACEMENT_KEYS,
  renderGenericObject,
} from "./fields.ts";
import { renderGeneratedFiles, renderGeneratedMedia } from "./media-view.ts";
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

/**
 * A layout must pass the keys it has drawn as skip to the generic pass, or they are shown a second
 * time.
 */
type Layout = (root: HTMLElement, payload: LooseRecord, isCompact: boolean) => void;

const PATH_KEYS: readonly string[] = TOOL_INPUT_KEYS.filePath;
/**
 * With these left out, the generic pass after an edit shows only extras such as replaceAll.
 */
const SHOWN_BY_EDIT = [...PATH_KEYS, ...REPLACEMENT_KEYS, "edits"];

/** A file of code is shown as code: as markdown, its comments would be headings. */
function fileContentAsMarkdown(path: string, content: string): string {
  // Without a path the kind of file is unknown, and the content is read as prose.
  const isProse = !path || /\.(?:md|markdown|txt)$/i.test(path);
  // The ending names the language: "/w/a.py" gives "py", and a name without an ending gives none.
  // One closing line break is dropped, so that the block does not end in an empty line.
  return isProse ? content : fencedCode(content.replace(/\n$/, ""), /\.(\w+)$/.exec(path)?.[1]);
}

const appendFieldsOnly: Layout = (root, payload) => renderGenericObject(root, payload);

const writeLayout: Layout = (root, payload, isCompact) => {
  appendPath(root, payload);
  const content = textOf(payload.content);
  // Line breaks plus one: "# a\nb\nc" gives 3. An empty text would give 1 as well, which is why
  // the compact form also asks for content.
  const count = content.split("\n").length;
  if (isCompact && content) appendScalar(root, "content", t("tool.field.lineCount", { count }));
  else appendMarkdown(root, "content", fileContentAsMarkdown(readToolInput(payload, "filePath"), content));
  renderGenericObject(root, payload, [...PATH_KEYS, "content"]);
};

/**
 * Serves tools with one replacement and tools with a list of them, since whichever part is missing
 * adds no row.
 */
const editLayout: Layout = (root, payload) => {
  appendPath(root, payload);
  appendReplacement(root, payload);
  appendEditsList(root, payload.edits);
  renderGenericObject(root, payload, SHOWN_BY_EDIT);
};

const patchLayout: Layout = (root, payload) => {
  appendPlainText(root, "content", textOf(payload.patchText));
  renderGenericObject(root, payload, ["patchText"]);
};

const readLayout: Layout = (root, payload) => {
  appendPath(root, payload);
  renderGenericObject(root, payload, PATH_KEYS);
};

const commandLayout: Layout = (root, payload) => {
  appendPlainText(root, "command", textOf(payload.command));
  renderGenericObject(root, payload, ["command"]);
};

/**
 * Names are in lower case because the tool's name is lowered before the lookup. One that is not
 * here gets all its fields in their own order.
 */
const LAYOUTS: ReadonlyMap<string, Layout> = new Map([
  ["write", writeLayout],
  ["edit", editLayout],
  ["notebookedit", editLayout],
  ["multiedit", editLayout],
  ["apply_patch", patchLayout],
  ["read", readLayout],
  ["bash", commandLayout],
]);

/** What a call made comes first. Answers whether that was all there is to show. */
function appendOutcome(root: HTMLElement, payload: unknown, sessionId: string): boolean {
  renderGeneratedMedia(root, generatedMediaFromPayload(payload), { sessionId });
  const files = generatedFilesFromPayload(payload).map(({ path }) => path);
  if (files.length) root.append(renderGeneratedFiles(files, sessionId));
  // Media and files do not end the matter: the other fields still follow below them. Only a job's
  // own view stands for the whole payload.
  if (!isProcessJobPayload(payload)) return false;
  renderProcessJobPayload(root, payload, sessionId);
  return true;
}

/** How much of an output is shown is no part of the output. */
function withoutDisplayFields(payload: LooseRecord): LooseRecord {
  // Both signs are needed, a text in content and a fullText beside it. Otherwise "truncated" may
  // be a field of the tool's own and stays visible.
  if (typeof payload.content !== "string" || !("fullText" in payload)) return payload;
  const { truncated: _truncated, fullText: _fullText, ...rest } = payload;
  return rest;
}

function renderStructuredPayload(
  root: HTMLElement,
  toolKind: string,
  payload: LooseRecord,
  { role, compactFileContent, sessionId }: Required<PayloadOptions>,
): void {
  const isResult = role === "result";
  // Runs on the untouched payload, before the display fields are taken off, so the search for
  // media and files still has fullText at hand. An input is never searched for them.
  if (isResult && appendOutcome(root, payload, sessionId)) return;
  const layout = LAYOUTS.get(toolKind) ?? appendFieldsOnly;
  layout(root, isResult ? withoutDisplayFields(payload) : payload, compactFileContent);
}

/** Shows the input or the result of a call below its row. Answers false when there is nothing to show. */
export function appendToolPayloadDetail(
  container: HTMLElement | null,
  tool: ToolCallRecord,
  { role = "input", compactFileContent = false, sessionId = "" }: PayloadOptions = {},
): boolean {
  const payload = role === "result" ? parseToolResult(tool.result) : parseToolInput(tool);
  // Covers a result that is a list or plain text as well: the caller gets false and has to show it
  // in its own way.
  if (!container || !isPlainRecord(payload)) return false;
  const root = el("div", `assistant-tool-payload is-${role}`);
  const toolKind = (tool.name ?? "").toLowerCase();
  renderStructuredPayload(root, toolKind, payload, { role, compactFileContent, sessionId });
  // A record can still yield nothing, as { a: null } does. The container is then left as it was,
  // without an empty box.
  if (!root.childElementCount) return false;
  container.append(root);
  return true;
}
