/*
 * Builds the viewer's header: the document's name and page counter, the search box with its match
 * label, and the buttons for zoom, file and closing. It keeps no state of its own: input goes out
 * through the actions, and the owner calls show with the new state to update labels and disabled
 * buttons. The search text lives in the box itself, which the owner reads.
 */
import down from "lucide-static/icons/arrow-down.svg?raw";
import up from "lucide-static/icons/arrow-up.svg?raw";
import minus from "lucide-static/icons/minus.svg?raw";
import plus from "lucide-static/icons/plus.svg?raw";
import close from "lucide-static/icons/x.svg?raw";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { el, t } from "../../../base/index.ts";
import { createRevealButton } from "../../reveal-button.ts";
import { blockName, firstText, iconButton } from "../block-fields.ts";
import { openFileButton } from "../file-button.ts";
import type { PageColumn } from "./page-column.ts";

export interface ViewerActions {
  /**
   * Zero goes back to the fitted width; the other two zoom by a step.
   */
  changeZoom(direction: -1 | 0 | 1): void;
  search(): void;
  goToMatch(step: -1 | 1): void;
  close(): void;
}

export interface ViewerState {
  /** Null until the document is open. */
  pages: PageColumn | null;
  /**
   * The page of each occurrence in order, so a page can stand here repeatedly: [2, 2, 5] is two
   * matches on page 2 and one on page 5.
   */
  matches: readonly number[];
  /**
   * An index into matches, not a page number; -1 when there is no match.
   */
  activeMatch: number;
}

export interface ViewerToolbar {
  element: HTMLElement;
  searchBox: HTMLInputElement;
  show(state: ViewerState): void;
}

export function createViewerToolbar(block: LooseRecord, actions: ViewerActions): ViewerToolbar {
  const name = blockName(block);
  const path = firstText(block, "path");
  const counter = el("span", "pdf-page-label", { textContent: t("renderer.pdfLoading"), dir: "auto" });
  const title = el("div", "pdf-viewer-title");
  title.append(el("h2", "", { fileName: name, title: path || name }), counter);

  const searchBox = el("input", "field", {
    type: "search",
    autocomplete: "off",
    placeholder: t("renderer.pdfSearchPlaceholder"),
    "aria-label": t("renderer.pdfSearchPlaceholder"),
    onInput: actions.search,
    onKeydown(event) {
      // While an input method is composing, Enter confirms the word and must not move to another
      // match.
      if (event.key === "Enter" && !event.isComposing) actions.goToMatch(event.shiftKey ? -1 : 1);
    },
  });
  const matchLabel = el("span", "pdf-match-label", { "aria-live": "polite", dir: "auto" });
  const previous = iconButton(up, t("renderer.pdfPreviousMatch"), () => actions.goToMatch(-1));
  const next = iconButton(down, t("renderer.pdfNextMatch"), () => actions.goToMatch(1));
  const search = el("div", "pdf-viewer-search", { role: "search" });
  search.append(searchBox, matchLabel, previous, next);

  const zoomOut = iconButton(minus, t("renderer.pdfZoomOut"), () => actions.changeZoom(-1));
  const zoomIn = iconButton(plus, t("renderer.pdfZoomIn"), () => actions.changeZoom(1));
  const fit = el("button", "btn", {
    type: "button",
    textContent: t("renderer.pdfFitWidth"),
    title: t("renderer.pdfFitWidth"),
    onClick: () => actions.changeZoom(0),
  });
  const closeButton = iconButton(close, t("common.close"), actions.close);
  const buttons = el("div", "pdf-viewer-actions");
  buttons.append(
    zoomOut,
    fit,
    zoomIn,
    el("span", "pdf-viewer-gap"),
    openFileButton(path, "btn btn-edged"),
    createRevealButton(path),
    closeButton,
  );

  const element = el("header", "pdf-viewer-toolbar");
  element.append(title, search, buttons);
  const show = ({ pages, matches, activeMatch }: ViewerState) => {
    counter.textContent = pages ? `${pages.currentPage} / ${pages.pageCount}` : t("renderer.pdfLoading");
    // Without pages the optional chain gives undefined, so both zoom buttons are disabled until
    // the document is open.
    zoomOut.disabled = !pages?.canZoomOut;
    zoomIn.disabled = !pages?.canZoomIn;
    fit.disabled = !pages || pages.zoom === 1;
    previous.disabled = next.disabled = !matches.length;
    // The index counts from 0 and the label from 1, so index 2 of 3 matches reads "3 / 3".
    const found = matches.length
      ? `${Math.max(activeMatch, 0) + 1} / ${matches.length}`
      : t("renderer.pdfNoMatches");
    // A box that is empty or holds only blanks asks for nothing, so it must not say that nothing
    // was found.
    matchLabel.textContent = searchBox.value.trim() ? found : "";
  };
  return { element, searchBox, show };
}
