/*
 * Shows one block's PDF in a modal layer over the window, with a toolbar, a column of thumbnails
 * and a column of pages. The dialog is built and focused at once while the document loads behind
 * it, so pages, search and thumbnails stay null until then. Handlers change one shared state
 * object and then call show, which hands it to the toolbar and the thumbnails. Closing turns
 * isOpen off, and the loading and searching steps check that flag after they have waited.
 */
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { createLatest, el, openLayer, t } from "../../../base/index.ts";
import { blockName } from "../block-fields.ts";
import { PageColumn, type PageColumnLimits } from "./page-column.ts";
import { openPdfDocument, type PDFDocumentLoadingTask } from "./pdf-library.ts";
import { createPdfSearch, type PdfSearch } from "./pdf-search.ts";
import { showThumbnails, type Thumbnails } from "./thumbnails.ts";
import { createViewerToolbar, type ViewerState } from "./viewer-toolbar.ts";

const LIMITS: PageColumnLimits = {
  minWidth: 320,
  unknownWidth: 820,
  margin: 56,
  maxScale: 2.4,
  maxZoom: 1.8,
  nearness: 700,
};
const SEARCH_PAUSE_MS = 180;

export interface OpenPdfViewer {
  element: HTMLElement;
  close(): void;
}

let active: OpenPdfViewer | null = null;

/** Opens a document over the whole window, in place of one that is open there. */
export function openPdfViewer(block: LooseRecord): OpenPdfViewer {
  active?.close();
  const state: ViewerState = { pages: null, matches: [], activeMatch: -1 };
  const searches = createLatest();
  let isOpen = true;
  let task: PDFDocumentLoadingTask | null = null;
  let search: PdfSearch | null = null;
  let thumbnails: Thumbnails | null = null;
  let searchTimer: ReturnType<typeof setTimeout> | undefined;

  // Matches hold a page number for each occurrence, so the set names a page with several of them
  // once.
  const show = () => {
    toolbar.show(state);
    thumbnails?.mark(state.pages?.currentPage ?? 1, new Set(state.matches));
  };
  // With index -1 there is no page to go to, and only the display is brought up to date.
  const showMatch = (index: number) => {
    state.activeMatch = index;
    const page = state.matches[index];
    if (page) state.pages?.goTo(page);
    show();
  };
  const runSearch = async () => {
    // Begun before the query is looked at, so emptying the box also makes a search that is still
    // running outdated.
    const isCurrent = searches.begin();
    state.matches = [];
    state.activeMatch = -1;
    const query = toolbar.searchBox.value.trim().toLowerCase();
    // Before the document is open there is nothing to search; load runs the query again once there
    // is.
    if (!query || !search) return show();
    const matches = await search.find(query, () => isOpen && isCurrent());
    // Null means that the viewer was closed or a newer search took over, which shows its own
    // result.
    if (!matches) return;
    state.matches = matches;
    showMatch(matches.length ? 0 : -1);
  };
  const close = () => {
    // The button, the layer and the next viewer can all ask for this, so a second call does
    // nothing.
    if (!isOpen) return;
    isOpen = false;
    if (active === viewer) active = null;
    clearTimeout(searchTimer);
    document.removeEventListener("keydown", takeFind, { capture: true });
    layer.close();
    thumbnails?.dispose();
    state.pages?.dispose();
    // Without a task the library is still loading, and openPdfDocument then finds the document
    // unwanted and opens none.
    void task?.destroy();
    element.remove();
  };
  const toolbar = createViewerToolbar(block, {
    changeZoom: (direction) => state.pages?.changeZoom(direction),
    goToMatch: (step) => {
      const { length } = state.matches;
      // Adding the length lets a step back from the first match reach the last: with 3 matches, (0
      // - 1 + 3) % 3 is 2.
      if (length) showMatch((state.activeMatch + step + length) % length);
    },
    search: () => {
      clearTimeout(searchTimer);
      // Each input starts the pause anew, so only the last of several quick ones is searched for.
      searchTimer = setTimeout(() => void runSearch(), SEARCH_PAUSE_MS);
    },
    close,
  });
  const takeFind = (event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.key.toLowerCase() !== "f") return;
    event.preventDefault();
    toolbar.searchBox.select();
  };

  const thumbnailColumn = el("nav", "pdf-viewer-thumbnails", { "aria-label": t("renderer.pdfThumbnails") });
  const pageColumn = el("div", "pdf-viewer-pages", { tabindex: 0 });
  const body = el("div", "pdf-viewer-body");
  body.append(thumbnailColumn, pageColumn);
  const element = el("section", "pdf-viewer", {
    role: "dialog",
    "aria-modal": "true",
    "aria-label": blockName(block),
  });
  element.append(toolbar.element, body);
  document.body.append(element);
  const layer = openLayer({ element, modal: true, onDismiss: close });
  document.addEventListener("keydown", takeFind, { capture: true });
  const viewer: OpenPdfViewer = { element, close };
  active = viewer;
  show();
  // The arrow keys then scroll the pages.
  pageColumn.focus({ preventScroll: true });

  const load = async () => {
    try {
      task = await openPdfDocument(block, () => isOpen);
      const opened = await task?.promise;
      if (!opened || !isOpen) return;
      const pages = await PageColumn.open(opened, pageColumn, LIMITS, show);
      // The pages were not in the state yet when close ran, so they have to be disposed of here.
      if (!isOpen) return pages.dispose();
      state.pages = pages;
      search = createPdfSearch(opened);
      thumbnails = showThumbnails(opened, thumbnailColumn, (page) => pages.goTo(page));
      if (toolbar.searchBox.value) await runSearch();
      show();
    } catch (error) {
      // Closing destroys the task, which can make the wait for it fail; nobody is left to be told.
      if (!isOpen) return;
      console.warn("[pdf-viewer] open failed", error);
      pageColumn.replaceChildren(
        el("p", "pdf-viewer-failure", { textContent: t("renderer.pdfPreviewFailed") }),
      );
    }
  };
  void load();
  return viewer;
}
