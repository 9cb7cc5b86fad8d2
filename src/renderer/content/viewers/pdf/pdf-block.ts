/*
 * Builds the section for a PDF within an answer: a header of file buttons, a scrolling column of
 * pages and a bar for zoom and page number. The section is returned at once, and its document is
 * opened only when the block nears the window. From then on the page column holds zoom and current
 * page, and calls back on each change so that the bar is set anew from it. Disposal may come at
 * any moment of the opening, so a shared flag is looked at after each wait.
 */
import minus from "lucide-static/icons/minus.svg?raw";
import plus from "lucide-static/icons/plus.svg?raw";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { el, formatFileSize, t } from "../../../base/index.ts";
import { setDisposal } from "../../disposal.ts";
import { createRevealButton } from "../../reveal-button.ts";
import { blockName, copyPathButton, firstText, iconButton } from "../block-fields.ts";
import { openFileButton } from "../file-button.ts";
import { openPdfViewer } from "./open-viewer.ts";
import { PageColumn, type PageColumnLimits } from "./page-column.ts";
import { openPdfDocument, type PDFDocumentLoadingTask } from "./pdf-library.ts";

/**
 * A column 700 pixels wide leaves 672 beside the margin, so a page of width 612 is drawn at scale
 * 1.1 or so, and at zoom 1.6 at about 1.76, still below the greatest scale. The nearness also
 * decides when the document itself is opened.
 */
const LIMITS: PageColumnLimits = {
  minWidth: 280,
  unknownWidth: 640,
  margin: 28,
  maxScale: 2.2,
  maxZoom: 1.6,
  nearness: 600,
};

/** A PDF document within an answer: its pages to scroll through, and what can be done with its file. */
export function renderPdfBlock(block: LooseRecord): HTMLElement {
  const section = el("section", "assistant-renderer-block assistant-renderer-pdf");
  const viewport = el("div", "pdf-block-pages", {
    tabindex: 0,
    role: "group",
    "aria-label": blockName(block),
  });
  const controls = createControls();
  section.append(createHeader(block), viewport, controls.element);
  const preview = startPreview(block, viewport, controls);
  setDisposal(section, preview.dispose);
  return section;
}

function createHeader(block: LooseRecord): HTMLElement {
  const name = blockName(block);
  const path = firstText(block, "path");
  const bytes = Number(block.bytes);
  // A missing size gives NaN and null gives 0; both leave the text empty.
  const size = Number.isFinite(bytes) && bytes > 0 ? formatFileSize(bytes) : "";
  const header = el("header", "renderer-header");
  const read = el("button", "btn btn-edged", {
    type: "button",
    textContent: t("renderer.pdfOpenViewer"),
    onClick: () => void openPdfViewer(block),
  });
  header.append(
    el("strong", "renderer-title", { fileName: name, title: path || name }),
    el("span", "renderer-size", { textContent: size, dir: "ltr" }),
    openFileButton(path, "btn"),
    createRevealButton(path),
    copyPathButton(block),
    read,
  );
  return header;
}

interface Controls {
  element: HTMLElement;
  show(pages: PageColumn): void;
}

function createControls(): Controls {
  // Null until the first call of show, which is why the buttons begin disabled.
  let shown: PageColumn | null = null;
  const zoomOut = iconButton(minus, t("renderer.pdfZoomOut"), () => shown?.changeZoom(-1));
  const zoomIn = iconButton(plus, t("renderer.pdfZoomIn"), () => shown?.changeZoom(1));
  const fit = el("button", "btn", {
    type: "button",
    textContent: t("renderer.pdfFitWidth"),
    onClick: () => shown?.changeZoom(0),
  });
  for (const button of [zoomOut, fit, zoomIn]) button.disabled = true;
  const label = el("span", "pdf-page-label", { textContent: t("renderer.pdfLoading"), dir: "auto" });
  const element = el("div", "pdf-block-controls");
  element.append(zoomOut, fit, zoomIn, label);
  return {
    element,
    show(pages) {
      shown = pages;
      zoomOut.disabled = !pages.canZoomOut;
      zoomIn.disabled = !pages.canZoomIn;
      fit.disabled = false;
      label.textContent = `${pages.currentPage} / ${pages.pageCount}`;
    },
  };
}

/** Opens the document once the block comes near the window: a long conversation may hold many. */
function startPreview(block: LooseRecord, viewport: HTMLElement, controls: Controls): { dispose(): void } {
  let isDisposed = false;
  let task: PDFDocumentLoadingTask | null = null;
  let pages: PageColumn | null = null;
  const open = async () => {
    try {
      task = await openPdfDocument(block, () => !isDisposed);
      if (!task) return;
      const document = await task.promise;
      if (isDisposed) return;
      // The callback may name the column before it is assigned, since opening it doesn't call
      // back. For the same reason the first state is shown by hand below.
      const column = await PageColumn.open(document, viewport, LIMITS, () => controls.show(column));
      // A disposal during the wait found no column yet, so its observers and listeners are
      // released here.
      if (isDisposed) return column.dispose();
      pages = column;
      controls.show(column);
    } catch (error) {
      // Destroying the task can make its promise reject, which is no failure to show.
      if (isDisposed) return;
      console.warn("[pdf-renderer] preview failed", error);
      controls.element.hidden = true;
      viewport.classList.add("is-error");
      viewport.textContent = t("renderer.pdfPreviewFailed");
    }
  };
  const approach = new IntersectionObserver(
    ([entry]) => {
      // An observer also reports once at the start, when the block may still be far away.
      if (!entry?.isIntersecting) return;
      approach.disconnect();
      void open();
    },
    { rootMargin: `${LIMITS.nearness}px` },
  );
  approach.observe(viewport);
  return {
    dispose() {
      // Set first, so that an opening still under way stops at its next check.
      isDisposed = true;
      approach.disconnect();
      pages?.dispose();
      void task?.destroy();
    },
  };
}
