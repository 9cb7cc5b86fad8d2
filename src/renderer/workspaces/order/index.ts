/*
 * Connects dragging, Alt with the arrow keys and the menu to one path that reorders, saves and
 * then offers an undo. Each input works out a full list of ids; the order model shows it through
 * the store and view while it is being saved, and settles on the outcome. Filtering or a save
 * under way blocks new changes, and an undo counts only while the order is still the one that was
 * saved.
 */
import "./order.css";
import { client, showActionToast, showToast, store, t } from "../../base/index.ts";
import { isSameOrder, moveWorkspaceByDelta, moveWorkspaceIds, WorkspaceOrder } from "./order-model.ts";
import { listenForDrags } from "./pointer.ts";

export type OrderCommand = "top" | "up" | "down";

const KEY_COMMANDS: Record<string, OrderCommand> = { ArrowUp: "up", ArrowDown: "down" };

/** Lets the person order the workspaces by pointer and keyboard. Answers the function that the menu calls. */
export function initWorkspaceOrder(
  tree: HTMLElement,
  view: { render(): void; holdRedraws(): () => void },
): (projectId: string, command: OrderCommand) => void {
  const order = new WorkspaceOrder({
    getProjects: () => store.get("projects"),
    setProjects(projects) {
      store.set("projects", projects);
      view.render();
    },
    persist: (ids) => client.reorderProjects(ids),
  });
  let undoToast: HTMLElement | undefined;

  /** Among filtered rows a place would not mean what the person sees. */
  const canReorder = () => tree.dataset.filterActive !== "true" && !order.isPending;

  // Shared by the first save and by its undo, so that both tell a failure in the same words.
  async function commit(ids: readonly string[]) {
    const result = await order.commit(ids);
    if (!result.ok) showToast(t("toast.workspaceOrderFailed"));
    return result;
  }

  async function commitAndOfferUndo(ids: readonly string[]): Promise<void> {
    // A drop in the old place or a step past either end gives the same order, and so neither saves
    // nor shows a toast.
    if (!canReorder() || isSameOrder(ids, order.ids)) return;
    const result = await commit(ids);
    if (!result.ok) return;
    // Taken from the list after the save, not from `ids`, since the stored order may differ from
    // the one asked for. A later move, or an added or removed workspace, makes the comparison in
    // the undo fail.
    const stored = order.ids;
    undoToast?.remove();
    undoToast = showActionToast(t("toast.workspaceOrderSaved"), t("common.undo"), () =>
      isSameOrder(stored, order.ids)
        ? commit(result.previousIds)
        : { ok: false, error: "WORKSPACE_ORDER_UNDO_STALE" },
    );
  }

  function reorderWorkspaceByCommand(projectId: string, command: OrderCommand): void {
    // For a, b, c, "top" on c gives 2 - 3 = -1, which the model raises to 0: c, a, b. "down" on c
    // asks for index 3 among two others, and the splice puts it at the end again.
    const delta = { top: -order.ids.length, up: -1, down: 1 }[command];
    // Not awaited, yet the new order reaches the store and `render` before the first wait, so the
    // header is looked up after that.
    void commitAndOfferUndo(moveWorkspaceByDelta(order.ids, projectId, delta));
    tree
      .querySelector(`.project-header[data-project-id="${CSS.escape(projectId)}"]`)
      ?.scrollIntoView({ block: "nearest" });
  }

  listenForDrags(tree, {
    canBegin: canReorder,
    holdRedraws: view.holdRedraws,
    // By its neighbour, not by its index: the list may have changed during the drag.
    drop(projectId, nextId) {
      const others = order.ids.filter((id) => id !== projectId);
      // Dragging a before c in a, b, c leaves b, c and index 1, so b, a, c. A neighbour that has
      // vanished gives -1 and the drop is ignored.
      const index = nextId ? others.indexOf(nextId) : others.length;
      if (index >= 0) void commitAndOfferUndo(moveWorkspaceIds(order.ids, projectId, index));
    },
  });

  // Before the tree's own arrow keys, which would move the focus.
  tree.addEventListener(
    "keydown",
    (event) => {
      const command = event.altKey && KEY_COMMANDS[event.key];
      const header = event.target instanceof Element && event.target.closest<HTMLElement>(".project-header");
      if (!command || !header) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      reorderWorkspaceByCommand(header.dataset.projectId ?? "", command);
    },
    { capture: true },
  );
  return reorderWorkspaceByCommand;
}
