/*
 * Turns the fields of a tool's payload into labelled rows, which the layouts put together. The
 * append functions each add one kind of row to the root they are given, and those for paths, texts
 * and edits add nothing when their value is empty. renderGenericObject walks an object's remaining
 * fields and picks the row by value, going down into nested objects through appendValue. A caller
 * that has drawn some fields itself must name them in skip, or they appear twice.
 */
import { readToolInput, TOOL_INPUT_KEYS } from "../../../shared/turn/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { isPlainRecord, textOf } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";
import { renderMarkdownContent } from "../../content/index.ts";

const labelsOf = (keys: readonly string[], label: string) => keys.map((key) => [key, label] as const);

/**
 * All spellings in one group of TOOL_INPUT_KEYS share a label, so a field reads the same whichever
 * spelling a call uses. The names in the lower lists each have a text key of their own.
 */
const LABELS: ReadonlyMap<string, string> = new Map([
  ...labelsOf(TOOL_INPUT_KEYS.filePath, "tool.field.filePath"),
  ...labelsOf(TOOL_INPUT_KEYS.oldText, "tool.field.oldString"),
  ...labelsOf(TOOL_INPUT_KEYS.newText, "tool.field.newString"),
  ...labelsOf(TOOL_INPUT_KEYS.command, "tool.field.command"),
  ...[
    ...["content", "pattern", "query", "url", "offset", "limit", "edits"],
    ...["description", "prompt", "timeout"],
  ].map((key) => [key, `tool.field.${key}`] as const),
]);

/** Fields in which people and models write prose. */
const MARKDOWN_KEYS = new Set(["content", "text", "body", "message", "instructions", "prompt"]);
/**
 * A text of 120 characters without a line break is still a short value; one of 121 gets a block.
 */
const SHORT_TEXT_MAX = 120;
/** What lies deeper is shown as data. */
const MAX_DEPTH = 6;

type FieldKind = "path" | "text" | "scalar" | "list";

/**
 * A key without an entry, such as "replaceAll", takes the generic text, which receives the key
 * itself to show.
 */
export const fieldLabel = (key: string): string => t(LABELS.get(key) ?? "tool.field.generic", { key });

const labelElement = (key: string) =>
  el("span", "assistant-tool-field-label", { textContent: fieldLabel(key) });

export function appendField(root: HTMLElement, kind: FieldKind, key: string, value: Node): HTMLElement {
  const row = el("div", `assistant-tool-field assistant-tool-field-${kind}`);
  row.append(labelElement(key), value);
  root.append(row);
  return row;
}

const preformatted = (text: string, name = "assistant-tool-field-value") =>
  el("pre", `${name} assistant-tool-detail`, { textContent: text });

/**
 * Reads the path under whichever spelling the payload has. One that is empty or only spaces gets
 * no row.
 */
export function appendPath(root: HTMLElement, payload: LooseRecord): void {
  const path = readToolInput(payload, "filePath").trim();
  if (path)
    appendField(
      root,
      "path",
      "filePath",
      el("code", "assistant-tool-file-path", { dir: "auto", textContent: path }),
    );
}

export function appendPlainText(root: HTMLElement, key: string, text: string): void {
  if (text) appendField(root, "text", key, preformatted(text));
}

export function appendMarkdown(root: HTMLElement, key: string, text: string): void {
  if (!text) return;
  const host = el("div", "assistant-tool-content markdown-body");
  appendField(root, "text", key, host);
  renderMarkdownContent(host, text);
}

/**
 * String() would turn a record into "[object Object]", so records are written as JSON.
 */
const formatScalar = (value: unknown): string =>
  isPlainRecord(value) ? JSON.stringify(value) : String(value);

export function appendScalar(root: HTMLElement, key: string, value: unknown): void {
  const text = el("span", "assistant-tool-field-value", { textContent: formatScalar(value) });
  appendField(root, "scalar", key, text);
}

/** The replaced text and its replacement, one above the other. */
export function appendReplacement(root: HTMLElement, payload: LooseRecord): void {
  appendPlainText(root, "oldString", readToolInput(payload, "oldText"));
  appendPlainText(root, "newString", readToolInput(payload, "newText"));
}

/**
 * Goes into skip after appendReplacement, so that the generic pass does not repeat the two texts.
 */
export const REPLACEMENT_KEYS: readonly string[] = [...TOOL_INPUT_KEYS.oldText, ...TOOL_INPUT_KEYS.newText];

/**
 * An edit that is no plain record still gets its numbered item, with an empty body. The numbers
 * therefore match the places in the input: the edit at index 2 is shown as number 3.
 */
export function appendEditsList(root: HTMLElement, edits: unknown): void {
  if (!Array.isArray(edits) || !edits.length) return;
  const list = el("div", "assistant-tool-edits");
  edits.forEach((edit: unknown, index) => {
    const item = el("details", "assistant-tool-edit-item");
    const body = el("div", "assistant-tool-payload assistant-tool-edit-body");
    if (isPlainRecord(edit)) {
      appendReplacement(body, edit);
      // Shows what else the edit carries. Depth starts from 0 again here, so MAX_DEPTH is counted
      // from the edit and not from the whole payload.
      renderGenericObject(body, edit, REPLACEMENT_KEYS);
    }
    item.append(el("summary", "", { textContent: t("tool.field.editItem", { index: index + 1 }) }), body);
    list.append(item);
  });
  list.prepend(labelElement("edits"));
  root.append(list);
}

/** Every field of an object in its order, each in the form that its value calls for. */
export function renderGenericObject(
  root: HTMLElement,
  payload: unknown,
  skip: readonly string[] = [],
  depth = 0,
): void {
  if (!isPlainRecord(payload)) return;
  const partial = textOf(payload.__partialJson);
  // Unfinished JSON cannot be split into fields yet, so its raw text stands alone and anything
  // beside it in the payload is left out.
  if (partial) {
    root.append(preformatted(partial, "assistant-tool-partial-json"));
    return;
  }
  // "preview" is left out at every depth, while skip holds for this level only: nested objects are
  // rendered with an empty list.
  for (const [key, value] of Object.entries(payload))
    if (key !== "preview" && !skip.includes(key)) appendValue(root, key, value, depth);
}

function appendValue(root: HTMLElement, key: string, value: unknown, depth: number): void {
  // A missing value gets no row at all. A payload such as { a: null } therefore leaves its root
  // empty, by which the caller can tell that there was nothing to show.
  if (value === undefined || value === null) return;
  // The order of the cases matters: "edits" has to be tested before arrays in general, or it would
  // be printed as JSON. An "edits" value that is no array falls through to the ordinary forms.
  if (typeof value === "string") appendText(root, key, value);
  else if (key === "edits" && Array.isArray(value)) appendEditsList(root, value);
  else if (typeof value !== "object") appendScalar(root, key, value);
  else if (Array.isArray(value) || depth === MAX_DEPTH)
    appendField(root, "list", key, preformatted(JSON.stringify(value, null, 2)));
  else {
    const nested = el("div", "assistant-tool-payload assistant-tool-nested");
    nested.append(labelElement(key));
    // Fields of the payload itself have depth 0, so up to six boxes can stand inside each other.
    // An object met at depth 6 is printed as JSON instead.
    renderGenericObject(nested, value, [], depth + 1);
    root.append(nested);
  }
}

function appendText(root: HTMLElement, key: string, text: string): void {
  // What it declares is shown as media.
  if (text.includes("<generated_media")) return;
  // Length and line breaks are tested before the key, so a short "content" stays a plain value and
  // is not read as markdown. An empty string passes here too and gets a row with its label and no
  // text.
  if (text.length <= SHORT_TEXT_MAX && !text.includes("\n")) appendScalar(root, key, text);
  else if (MARKDOWN_KEYS.has(key)) appendMarkdown(root, key, text);
  else appendPlainText(root, key, text);
}
