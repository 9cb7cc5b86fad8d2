/*
 * Shows the nodes and edges of a graph in a dialog, with the items of a bundle if there are some,
 * and copies the same records as plain text. The records are read once on opening, and both the
 * lists and the copy button work from those arrays. The lines on screen and the copied lines are
 * built apart, since only the copy carries the ids beside the labels.
 */
import close from "lucide-static/icons/x.svg?raw";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { recordsOf } from "../../../shared/values/index.ts";
import { el, openDialog, showToast, t } from "../../base/index.ts";
import { copyText } from "../copy-text.ts";
import { firstText, iconButton } from "./block-fields.ts";

/**
 * What a turn did, as lists: its steps, how they hang together, and what a replay needs.
 * @awaited evidence
 */
export function openEvidenceGraphViewer(graph: LooseRecord, bundle?: LooseRecord): void {
  const nodes = recordsOf(graph.nodes);
  const edges = recordsOf(graph.edges);
  const items = recordsOf(bundle?.items);
  const copyReplay = async () => {
    const isCopied = await copyText(replayText(nodes, edges, items));
    showToast(t(isCopied ? "evidence.copyDone" : "common.copyFailed"), isCopied ? "success" : "warning");
  };
  // Closing and dismissing both answer null, so nothing waits for a result.
  void openDialog<null>({
    className: "evidence-viewer",
    cardClass: "evidence-viewer-card",
    dismissed: null,
    fill(card, answer) {
      const header = el("header", "evidence-viewer-header");
      const heading = el("div");
      const subtitle = t("evidence.subtitle", { nodes: nodes.length, edges: edges.length });
      heading.append(
        el("h2", "", { textContent: t("evidence.title"), "data-dialog-title": "" }),
        el("p", "renderer-note", { textContent: subtitle, "data-dialog-message": "" }),
      );
      const closeButton = iconButton(close, t("common.close"), () => answer(null));
      const copyButton = el("button", "btn btn-edged", {
        type: "button",
        textContent: t("evidence.copyReplay"),
        onClick: copyReplay,
      });
      header.append(heading, copyButton, closeButton);
      const body = el("div", "evidence-viewer-body");
      body.append(list("evidence.nodes", nodes.map(nodeLine)), list("evidence.edges", edges.map(edgeLine)));
      // Nodes and edges keep their section even when empty, while this one is left out without
      // items.
      if (items.length) body.append(list("evidence.replayBundle", items.map(itemLine)));
      card.append(header, body);
      return closeButton;
    },
  });
}

/**
 * The first field with text wins: type "tool", no label and name "Read" give "tool · Read".
 */
const nodeLine = (node: LooseRecord): string =>
  `${firstText(node, "type") || "node"} · ${firstText(node, "label", "name", "id")}`;

function edgeLine(edge: LooseRecord): string {
  // An empty label also drops the dot before it: "a → b · causes" becomes "a → b".
  const label = firstText(edge, "label", "type");
  return `${firstText(edge, "from")} → ${firstText(edge, "to")}${label && ` · ${label}`}`;
}

const itemLine = (item: LooseRecord): string =>
  `${firstText(item, "kind") || "item"} · ${firstText(item, "title", "id")}`;

/**
 * Takes a translation key as heading, and puts a note in place of the list when there are no
 * lines.
 */
function list(heading: string, lines: readonly string[]): HTMLElement {
  const section = el("section");
  section.append(el("h3", "", { textContent: t(heading) }));
  if (!lines.length) section.append(el("p", "renderer-note", { textContent: t("evidence.empty") }));
  const entries = el("ul");
  entries.append(...lines.map((line) => el("li", "", { textContent: line })));
  if (lines.length) section.append(entries);
  return section;
}

/** Other programs read it, so its headings are the same in every language. */
function replayText(nodes: LooseRecord[], edges: LooseRecord[], items: LooseRecord[]): string {
  // All three headings stay even when nothing follows them. A node without label or name ends
  // after its id, as in "- tool:n1", because the blank left over is trimmed.
  return [
    ...["Evidence Graph Replay", "", "Nodes:"],
    ...nodes.map((node) =>
      `- ${firstText(node, "type") || "node"}:${firstText(node, "id")} ${firstText(node, "label", "name")}`.trimEnd(),
    ),
    ...["", "Edges:"],
    ...edges.map((edge) =>
      `- ${firstText(edge, "from")} -> ${firstText(edge, "to")} ${firstText(edge, "label", "type")}`.trimEnd(),
    ),
    ...["", "Replay Bundle:"],
    ...items.map((item) =>
      `- ${firstText(item, "kind") || "item"}:${firstText(item, "id")} ${firstText(item, "title")}`.trimEnd(),
    ),
  ].join("\n");
}
