/*
 * Keeps a section of matching conversations right after the tree, refilled when the tree reports a
 * filter change. The trimmed search words go to searchSaid, saidTargets joins the hits with the
 * stored projects, and each target becomes a button that switches to its conversation and then
 * shows the place. One guard drops overtaken searches, another overtaken switches.
 */
import { $, client, createLatest, el, store, t, walkWithKeys } from "../base/index.ts";
import { attempt, type TreeContext } from "./context.ts";
import { markWords, searchSaid } from "./search-said.ts";
import { saidTargets } from "./switcher/targets.ts";

/** Below the tree, as long as the search field holds words: the conversations in which they were said. */
export function initSaidList(context: TreeContext, tree: HTMLElement): void {
  const list = el("section", "said-list", { hidden: "" });
  tree.after(list);
  walkWithKeys(list, ".said-row");
  const searches = createLatest();

  tree.addEventListener("workspace-filter-change", async () => {
    const field = $("globalSearch");
    const words = field instanceof HTMLInputElement ? field.value.trim() : "";
    // The same words again keep the rows and start no second search.
    if (list.dataset.words === words) return;
    list.dataset.words = words;
    list.ariaBusy = "true";
    const isLatest = searches.begin();
    const hits = await searchSaid(words, isLatest);
    // An overtaken search comes back empty, so going on would clear the rows and end the busy
    // state while the newer one still runs.
    if (!isLatest()) return;
    list.ariaBusy = "false";
    const targets = saidTargets(store.get("projects"), hits);
    list.hidden = targets.length === 0;
    const rows = targets.map(({ project, session, said }) => {
      const row = el("button", "said-row", {
        type: "button",
        title: said?.line ?? "",
        onClick: () =>
          attempt("toast.switchSessionFailed", async () => {
            if (!session || !said) return;
            // Session opening and creation draw on the same guard, so a later choice there makes
            // this answer stale.
            const isCurrent = context.switches.begin();
            const answer = await client.switchSession(session.id);
            if (!isCurrent()) return;
            await context.page.applySessionSwitch(answer, session.id, project.id);
            // Comes after the switch because the place is sought in the conversation on screen.
            if (answer.ok) context.page.showSaid(said, words);
          }),
      });
      const line = el("span", "said-row-line", { dir: "auto" });
      line.append(...markWords(said?.line ?? "", words));
      row.append(el("span", "said-row-title", { textContent: session?.title ?? "", dir: "auto" }), line);
      return row;
    });
    list.replaceChildren(el("h2", "said-list-heading", { textContent: t("workspaceCenter.said") }), ...rows);
  });
}
