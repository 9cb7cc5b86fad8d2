import type { ResultBlock } from "../../../shared/records/index.ts";
import { firstText, textOf } from "../../../shared/values/index.ts";
import { el, showToast, t } from "../../base/index.ts";
import {
  copyText,
  isDataChartBlock,
  renderContentBlocks,
  renderDataChartBlock,
  renderMarkdownContent,
} from "../../content/index.ts";

export function renderMarkdownBlock({ text, content }: ResultBlock): HTMLElement {
  const block = el("div", "assistant-renderer-block assistant-renderer-markdown markdown-body");
  renderMarkdownContent(block, firstText(text, content));
  return block;
}

export function renderCodeBlock(block: ResultBlock): HTMLElement {
  const code = firstText(block.code, block.text, block.diff);
  const figure = el("figure", "assistant-renderer-block assistant-renderer-code");
  figure.classList.toggle("is-diff", block.type === "diff");
  const caption = firstText(block.title, block.language);
  if (caption) figure.append(el("figcaption", "", { textContent: caption }));
  const text = el("pre");
  text.append(el("code", "", { textContent: code }));
  figure.append(text, createCopyButton(code));
  return figure;
}

function createCopyButton(text: string): HTMLElement {
  return el("button", "btn assistant-renderer-action", {
    type: "button",
    textContent: t("common.copy"),
    async onClick() {
      const isCopied = await copyText(text);
      showToast(t(isCopied ? "common.copied" : "common.copyFailed"), isCopied ? "success" : "warning");
    },
  });
}

export function renderChartBlock(block: ResultBlock): HTMLElement {
  if (textOf(block.chartType).toLowerCase() === "mermaid") return renderDiagram(block);
  if (isDataChartBlock(block)) return renderDataChartBlock(block);
  const section = el(
    "div",
    "assistant-renderer-block assistant-renderer-chart assistant-renderer-json-fallback",
  );
  const label = textOf(block.title) || t("renderer.chart");
  section.append(
    el("div", "assistant-renderer-label", { textContent: label }),
    el("pre", "", { textContent: JSON.stringify(block.spec || block.data || block, null, 2) }),
  );
  return section;
}

function renderDiagram(block: ResultBlock): HTMLElement {
  const host = el("div", "assistant-renderer-block assistant-renderer-chart markdown-body");
  const source = firstText(block.source, block.code).trim();
  renderContentBlocks(host, [
    { type: "artifact", artifactType: "chart", chartType: "mermaid", source, sourceFormat: "mermaid" },
  ]);
  return host;
}

export function renderUnknownBlock(block: ResultBlock): HTMLElement {
  return el("pre", "assistant-renderer-block assistant-renderer-unknown", {
    textContent: JSON.stringify(block, null, 2),
  });
}
