import { forFinding, holds } from "../../shared/values/index.ts";
import { isComposing, pageElement } from "../base/index.ts";

/** What was found for the words before is none of it. */
const FOUND =
  '.project-group:not([hidden]) .session-item:not([hidden]) > .session-title, :not([aria-busy="true"]) > .said-row';

const textOf = (root: Element, selector: string): string =>
  forFinding(root.querySelector(selector)?.textContent ?? "");

/** Shows only what fits in the tree: a workspace by its name with all it holds, a conversation by its title. */
export function filterTree(tree: HTMLElement, query: string): void {
  tree.dataset.filterActive = String(query !== "");
  tree.dispatchEvent(new CustomEvent("workspace-filter-change", { detail: { query } }));
  for (const group of tree.querySelectorAll<HTMLElement>(".project-group")) {
    const isGroupWanted = holds(textOf(group, ".project-name"), query);
    let hasWanted = false;
    for (const item of group.querySelectorAll<HTMLElement>(".session-item")) {
      const isWanted = isGroupWanted || holds(textOf(item, ".session-title"), query);
      item.hidden = !isWanted;
      hasWanted ||= isWanted;
    }
    group.hidden = !isGroupWanted && !hasWanted;
  }
}

/** Wires the search field. Answers a function that applies the query again to a tree that was redrawn. */
export function initGlobalSearch(): () => void {
  const field = pageElement("globalSearch", HTMLInputElement);
  const tree = pageElement("projectTree", HTMLElement);
  const search = () => filterTree(tree, forFinding(field.value.trim()));
  field.addEventListener("input", search);
  field.addEventListener("keydown", (event) => {
    const isOpening = event.key === "Enter" && field.value.trim() !== "";
    if ((event.key !== "ArrowDown" && !isOpening) || isComposing(event)) return;
    event.preventDefault();
    // What was said stands below the tree.
    const found = tree.parentElement?.querySelector<HTMLElement>(FOUND);
    // What is typed after a conversation was opened is a message to it, and no search.
    found?.focus();
    if (isOpening) found?.click();
  });
  search();
  return search;
}
