import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { client, el, t } from "../../base/index.ts";
import { createRevealButton, renderMarkdownContent } from "../../content/index.ts";
import { createOpenButton, fileNameNodes, openOnClick } from "./file-blocks.ts";
import { fileIcon } from "./file-icons.ts";

const PREVIEW_BYTES = 1024 * 1024;

/** A markdown file that the turn made, set like an answer. */
export function renderMarkdownArtifactBlock(block: ResultBlock): HTMLElement {
  const path = textOf(block.path);
  const section = el("section", "assistant-renderer-block assistant-renderer-markdown-artifact");
  const header = el("header", "assistant-renderer-artifact-header");
  const title = el("div", "assistant-renderer-artifact-title");
  title.append(...fileNameNodes(block));
  const actions = el("div", "assistant-renderer-chart-actions");
  const open = createOpenButton(path);
  actions.append(createRevealButton(path), ...(open ? [open] : []));
  header.append(fileIcon(block), title, actions);
  const preview = el("div", "assistant-renderer-markdown-preview assistant-turn-final markdown-body", {
    textContent: t("renderer.markdownPreviewLoading"),
  });
  // The text keeps within its own bounds, so what scrolls is the place around it.
  const scroller = el("div", "assistant-renderer-markdown-scroller");
  scroller.append(preview);
  section.append(openOnClick(header, path), scroller);
  void fillPreview(preview, path);
  return section;
}

async function fillPreview(preview: HTMLElement, path: string): Promise<void> {
  try {
    const answer = await client.readTextFile(path, { maxBytes: PREVIEW_BYTES });
    if (answer?.ok) {
      const rest = answer.truncated ? `\n\n${t("renderer.markdownPreviewTruncated")}` : "";
      preview.textContent = "";
      renderMarkdownContent(preview, answer.text + rest, { basePath: path });
      return;
    }
  } catch (error) {
    console.warn("[turn-block-renderers] markdown preview failed", error);
  }
  preview.textContent = t("renderer.markdownPreviewFailed");
}
