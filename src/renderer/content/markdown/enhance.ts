/*
 * Puts a fragment of rendered markdown through a fixed row of passes that change it in place.
 * Pictures and file paths come first, then the direction of words, then checkboxes and frames.
 * Passes tell later ones what they found by classes and dir attributes, so their order matters.
 * Colours and drawings that are known already go in only when the text is complete.
 */
import { t } from "../../base/index.ts";
import { showKnownColours } from "./code-colours.ts";
import { frameCode, frameQuotations, openRememberedCode } from "./code-frames.ts";
import { placeDrawings } from "./diagrams.ts";
import {
  keepForeignLinesInOrder,
  keepNumbersInOrder,
  keepOrderFromLeft,
  keepPathsInOrder,
  keepUnitsBehindFormulas,
  turnBlocks,
  turnCells,
  turnEquations,
} from "./direction.ts";
import { listenToHost } from "./host-events.ts";
import { showKnownImages } from "./images.ts";
import { autolinkLocalFilePaths, shortenPaths } from "./local-paths.ts";

const CHECKBOXES = "li > input[type=checkbox], li > p:first-child > input[type=checkbox]";

/**
 * Finishes rendered markdown before it comes into its host. Working on the new elements and not on those in the
 * page means that a later render of the same text gives the same elements, and leaves the page alone.
 */
export function enhanceRenderedMarkdown(
  tree: DocumentFragment,
  host: HTMLElement,
  options: { isComplete: boolean; isGrowing: boolean; folder: string },
): void {
  listenToHost(host);
  showKnownImages(tree, host);
  // Paths come before direction is judged, since the passes below tell file names from other words
  // by the class markdown-local-file-link.
  autolinkLocalFilePaths(tree, options.folder, options.isGrowing);
  shortenPaths(tree, options.folder, options.isGrowing);
  // The dir attributes set here are what later passes look up with closest, as turnCells does for
  // the table around a cell.
  turnBlocks(tree, host, options.isGrowing);
  turnCells(tree, host);
  keepForeignLinesInOrder(tree, host);
  keepPathsInOrder(tree);
  keepOrderFromLeft(tree, host);
  keepNumbersInOrder(tree, host);
  keepUnitsBehindFormulas(tree, host);
  turnEquations(tree);
  // A link that has a title already keeps it.
  for (const link of tree.querySelectorAll<HTMLElement>("a.markdown-local-file-link"))
    link.title ||= link.dataset.localFilePath ?? "";
  for (const image of tree.querySelectorAll<HTMLElement>("img.markdown-image")) {
    image.tabIndex = 0;
    image.role = "button";
  }
  for (const checkbox of tree.querySelectorAll<HTMLInputElement>(CHECKBOXES)) {
    checkbox.disabled = true;
    checkbox.ariaLabel = t("markdown.task");
    checkbox.closest("li")?.classList.add("markdown-task-list-item");
  }
  frameCode(tree, host, options.isComplete);
  frameQuotations(tree, options.isComplete);
  openRememberedCode(tree);
  if (!options.isComplete) return;
  showKnownColours(tree);
  placeDrawings(tree, host);
}
