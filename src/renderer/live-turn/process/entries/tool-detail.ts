/*
 * Fills the opened detail of a tool call: first its input, then its result. A result with fields
 * of its own goes to the payload renderer, while anything else is reduced to plain text in a
 * `pre`. Long text that was cut off also gets buttons to expand and to copy it.
 */
import { refusalText } from "../../../../shared/engine-plugins/index.ts";
import { recordOf, textOf } from "../../../../shared/values/index.ts";
import { el, showToast, t, writeWords } from "../../../base/index.ts";
import { copyText } from "../../../content/index.ts";
import { isFileWriteCategory, type RenderTool } from "../../model/index.ts";
import {
  appendToolPayloadDetail,
  normalizeToolResult,
  type PlainToolResult,
  parseGeneratedMedia,
  parseToolResult,
  toolInputHasRenderableDetail,
} from "../../payload/index.ts";
import type { EntryContext } from "../model/render-view.ts";

/**
 * A record with no other fields than these is just text in a wrapper.
 */
const PLAIN_FIELDS = new Set(["content", "truncated", "fullText"]);

/** What a call was given, then what came of it. */
export function appendToolResultBlock(
  host: HTMLElement,
  tool: RenderTool,
  { sealed, sessionId }: Pick<EntryContext, "sealed" | "sessionId">,
): void {
  // Compact file content is asked for only once the entry is sealed and the tool belongs to the
  // file-writing category.
  const compactFileContent = sealed && isFileWriteCategory(tool);
  if (toolInputHasRenderableDetail(tool))
    appendToolPayloadDetail(host, tool, { role: "input", compactFileContent, sessionId });
  if (!tool.result) return;
  if (isStructured(tool.result)) {
    appendToolPayloadDetail(host, tool, { role: "result", sessionId });
    return;
  }
  const result = normalizeToolResult(tool.result);
  // The line says that it was refused, in the page's language.
  if (result?.content && result.content !== refusalText()) host.append(...plainResult(result));
}

/**
 * `{ rows: 1 }` is structured and "hello" is not, since it is read as `{ content: "hello" }`.
 * Arrays count as plain and end up as JSON text. Content that declares generated media is
 * structured even without further fields.
 */
function isStructured(result: unknown): boolean {
  const payload = parseToolResult(result);
  if (Array.isArray(payload)) return false;
  const record = recordOf(payload);
  if (!record) return false;
  if (parseGeneratedMedia(textOf(record.content)).length > 0) return true;
  return Object.keys(record).some((field) => !PLAIN_FIELDS.has(field));
}

function plainResult({ content, truncated, fullText }: PlainToolResult): HTMLElement[] {
  const shown = el("pre", "assistant-tool-detail assistant-tool-result", {
    dir: "auto",
    textContent: content,
  });
  // Without the full text there is nothing to expand to, so a truncated result then shows its
  // short form without buttons.
  if (!truncated || !fullText) return [shown];
  // Worked out at each call, so copying takes whichever form is on show at that moment.
  const textOnShow = () => (shown.dataset.expanded === "true" ? fullText : content);
  const expand = el("button", "assistant-action-btn", {
    type: "button",
    textContent: t("tool.expand"),
    onClick: () => {
      // The attribute is unset at first, which differs from "true", so the first click expands.
      shown.dataset.expanded = String(shown.dataset.expanded !== "true");
      writeWords(shown, textOnShow());
      expand.textContent = t(shown.dataset.expanded === "true" ? "tool.collapse" : "tool.expand");
    },
  });
  const copy = el("button", "assistant-action-btn", {
    type: "button",
    textContent: t("common.copy"),
    onClick: async () => {
      if (await copyText(textOnShow())) showToast(t("common.copied"), "success");
      else showToast(t("common.copyFailed"), "warning");
    },
  });
  const actions = el("div", "assistant-tool-detail-actions");
  actions.append(expand, copy);
  return [shown, actions];
}
