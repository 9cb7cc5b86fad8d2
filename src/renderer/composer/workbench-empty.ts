/*
 * Fills a message list that has no messages with a title, a setup notice and example prompts.
 * `syncWorkbenchEmptyState` goes by the list's children alone: the block is known by its class and
 * does not count as content, so repeated calls add no second one. A click on an example writes its
 * text into the prompt input.
 */
import desk from "lucide-static/icons/lamp-desk.svg?raw";
import { el, getLocale, icon, pageElement, store, t, typeInstead } from "../base/index.ts";
import { buildSetupNotice } from "./setup-notice.ts";

const WORKBENCH_EXAMPLE_KEYS = ["workbench.example1", "workbench.example2", "workbench.example3"];
const BLOCK = "workbench-empty";

/** What a conversation without messages offers. */
export function buildWorkbenchEmpty(): HTMLElement {
  const block = el("div", BLOCK);
  const sign = el("span", "workbench-empty-icon", { "aria-hidden": true });
  sign.append(icon(desk));
  const examples = el("div", "workbench-empty-examples");
  for (const textContent of examplesToOffer()) {
    examples.append(
      el("button", "workbench-empty-example", {
        ...{ type: "button", dir: "auto", textContent },
        // The input is looked up at the click, so it need not exist when the block is built.
        onClick: () => typeInstead(pageElement("promptInput", HTMLTextAreaElement), textContent),
      }),
    );
  }
  block.append(
    sign,
    el("h2", "workbench-empty-title", { textContent: t("workbench.emptyTitle") }),
    el("p", "workbench-empty-lead", { textContent: t("workbench.emptyLead") }),
    buildSetupNotice(),
    examples,
    el("p", "workbench-empty-hint", { textContent: t("workbench.emptyHint") }),
  );
  return block;
}

/** A workspace app knows best what it is for. */
function examplesToOffer(): string[] {
  const workspace = store.get("projects").find(({ id }) => id === store.get("activeProjectId"));
  const { examples = {} } = workspace?.workspaceApp ?? {};
  // English steps in only where the page's language has no entry. An empty list for that language
  // counts as an entry and leads to the general examples instead.
  const own = examples[getLocale()] ?? examples.en ?? [];
  return own.length > 0 ? own : WORKBENCH_EXAMPLE_KEYS.map((key) => t(key));
}

export function listHasWorkbenchContent(list: Element | null): boolean {
  return [...(list?.children ?? [])].some((child) => !child.classList.contains(BLOCK));
}

/** Shows the offer in an empty message list, and takes it out of one that has messages. */
export function syncWorkbenchEmptyState(list: Element | null): void {
  // Found before the choice below, since both branches depend on it. A null list yields no block
  // and gets none.
  const block = [...(list?.children ?? [])].find((child) => child.classList.contains(BLOCK));
  if (listHasWorkbenchContent(list)) block?.remove();
  else if (!block) list?.append(buildWorkbenchEmpty());
}
