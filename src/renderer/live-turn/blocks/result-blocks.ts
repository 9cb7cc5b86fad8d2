import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { client, cssEscape } from "../../base/index.ts";
import {
  disposeRendererTree,
  isKeptPrivate,
  renderDataTableBlock,
  renderHtmlBlock,
  renderPdfBlock,
} from "../../content/index.ts";
import { inferArtifactType, turnResultBlockKey } from "../view/index.ts";
import { artifactDisplayMode } from "./display-mode.ts";
import { renderArtifactBlock, renderCompactArtifactBlock, renderFileElsewhere } from "./file-blocks.ts";
import { renderActionResultBlock, renderFormBlock } from "./form-blocks.ts";
import { renderMarkdownArtifactBlock } from "./markdown-file.ts";
import { renderChartBlock, renderCodeBlock, renderMarkdownBlock, renderUnknownBlock } from "./text-blocks.ts";

type Renderer = (block: ResultBlock) => HTMLElement;

export interface ResultBlockOptions {
  sessionId: string;
}

/** Draws the receipt of a character that a turn drafted. */
export type CharacterCardRenderer = (block: ResultBlock, options: ResultBlockOptions) => HTMLElement;

const RENDERERS: ReadonlyMap<string, Renderer> = new Map([
  ["markdown", renderMarkdownBlock],
  ["text", renderMarkdownBlock],
  ["code", renderCodeBlock],
  ["diff", renderCodeBlock],
  ["table", renderDataTableBlock],
  ["chart", renderChartBlock],
  ["artifact", renderArtifactBlock],
  ["image", renderArtifactBlock],
  ["file", renderArtifactBlock],
  ["video", renderArtifactBlock],
  ["audio", renderArtifactBlock],
  ["compact-artifact", renderCompactArtifactBlock],
  ["markdown-artifact", renderMarkdownArtifactBlock],
  ["pdf", renderPdfBlock],
  ["html", renderHtmlBlock],
  ["form", renderFormBlock],
  ["action_result", renderActionResultBlock],
  ["action-result", renderActionResultBlock],
]);

let renderCharacterResultCard: CharacterCardRenderer = renderUnknownBlock;

/** The area of characters stands above this one, and says here how its receipts look. */
export function setCharacterCardRenderer(renderer: CharacterCardRenderer): void {
  renderCharacterResultCard = renderer;
}

const kindOf = (block: ResultBlock): string => textOf(block.type).toLowerCase();

const ABSOLUTE = /^(?:[/\\]|[a-z]:[\\/])/i;

function rendererForArtifact(block: ResultBlock): Renderer {
  const type = inferArtifactType(block);
  if (type === "chart") return renderChartBlock;
  if (artifactDisplayMode(block) === "compact") return renderCompactArtifactBlock;
  if (block.path && ABSOLUTE.test(textOf(block.relativePath))) return renderFileElsewhere;
  if (type === "pdf") return renderPdfBlock;
  if (type === "html") return renderHtmlBlock;
  return type === "markdown" ? renderMarkdownArtifactBlock : renderArtifactBlock;
}

function rendererForBlock(block: ResultBlock): Renderer {
  const kind = kindOf(block);
  if (kind === "artifact") return rendererForArtifact(block);
  return RENDERERS.get(kind) ?? RENDERERS.get(textOf(block.artifactType).toLowerCase()) ?? renderUnknownBlock;
}

/** A block is anybody's record. One that its renderer can't read is shown as it is. */
function drawBlock(block: ResultBlock, options: ResultBlockOptions): HTMLElement {
  try {
    if (block.type === "character_worlds_receipt") return renderCharacterResultCard(block, options);
    return rendererForBlock(block)(block);
  } catch (error) {
    console.error("[turn-block-renderers] a block could not be drawn:", error);
    return renderUnknownBlock(block);
  }
}

const drawn = new WeakMap<HTMLElement, () => HTMLElement>();

/** Draws a file's card anew, with its name alone. */
const withoutContent = new WeakMap<HTMLElement, () => HTMLElement>();

function renderBlockNode(block: ResultBlock, options: ResultBlockOptions, isNameOnly = false): HTMLElement {
  const node = isNameOnly ? renderFileElsewhere(block) : drawBlock(block, options);
  node.dataset.blockKey = turnResultBlockKey(block);
  node.dataset.blockFile = textOf(block.path);
  drawn.set(node, () => renderBlockNode(block, options));
  if (block.path && !node.matches(".is-file")) {
    withoutContent.set(node, () => renderBlockNode(block, options, true));
    void hideIfPrivate(node);
  }
  return node;
}

async function hideIfPrivate(card: HTMLElement): Promise<void> {
  const draw = withoutContent.get(card);
  if (draw && (await isKeptPrivate(card.dataset.blockFile ?? ""))) replaceCard(card, draw());
}

/** Something has become private that was in sight until now. */
export function hidePrivateFiles(): void {
  for (const card of document.querySelectorAll<HTMLElement>("[data-block-file]")) void hideIfPrivate(card);
}

function replaceCard(card: HTMLElement, fresh: HTMLElement): void {
  disposeRendererTree(card);
  card.replaceWith(fresh);
}

/** After somebody took a file back, or brought it in again: its cards show what is there now, and go with it. */
export async function redrawFile(filePath: string): Promise<void> {
  const cards = document.querySelectorAll<HTMLElement>(`[data-block-file="${cssEscape(filePath)}"]`);
  if (cards.length === 0) return;
  const status = await client.localMediaStatus(filePath).catch(() => null);
  const isGone = status?.ok === false && status.error === "NOT_FOUND";
  for (const card of cards) {
    card.hidden = isGone;
    const fresh = isGone ? undefined : drawn.get(card)?.();
    if (fresh) replaceCard(card, fresh);
  }
}

const isShown = (block: ResultBlock): boolean =>
  Boolean(block.type) && (kindOf(block) !== "artifact" || artifactDisplayMode(block) !== "hidden");

/**
 * Shows what a turn made. A block that did not change keeps its element, and that element keeps its place, so that
 * nothing that plays, scrolls or was sorted starts anew.
 */
export function renderResultBlocks(
  host: HTMLElement | null,
  blocks: readonly ResultBlock[],
  options: ResultBlockOptions,
): void {
  if (!host) return;
  const shown = blocks.filter(isShown);
  const keys = shown.map(turnResultBlockKey);
  const listKey = keys.join("|");
  if (host.dataset.resultBlockKey === listKey) return;
  host.dataset.resultBlockKey = listKey;
  host.hidden = shown.length === 0;

  const present = new Map<string, HTMLElement[]>();
  for (const child of host.children) {
    if (!(child instanceof HTMLElement) || child.dataset.blockKey === undefined) continue;
    const { blockKey } = child.dataset;
    present.set(blockKey, [...(present.get(blockKey) ?? []), child]);
  }
  const nodes = shown.map(
    (block, index) => present.get(keys[index] ?? "")?.shift() ?? renderBlockNode(block, options),
  );
  for (const node of [...present.values()].flat()) {
    disposeRendererTree(node);
    node.remove();
  }
  let place = host.firstChild;
  for (const node of nodes) {
    if (node === place) place = place.nextSibling;
    else host.insertBefore(node, place);
  }
}
