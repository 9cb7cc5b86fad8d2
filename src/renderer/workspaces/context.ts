import { $, type Latest, refusalSentence, showToast, store, t } from "../base/index.ts";
import type { OrderCommand } from "./order/index.ts";
import type { TreePage } from "./surroundings.ts";

/** What the tree's actions share. */
export interface TreeContext {
  page: TreePage;
  /** Whatever makes another conversation the active one begins here: of two, the later one counts. */
  switches: Latest;
  render(): void;
  reorderWorkspaceByCommand(projectId: string, command: OrderCommand): void;
  expandProjectGroup(projectId: string): void;
}

/** The workspace in whose list the conversation stands. */
export const workspaceOf = (sessionId: string): string | null =>
  store.get("projects").find(({ sessions }) => sessions.some(({ id }) => id === sessionId))?.id ?? null;

/** After a change in the main process: reads it, and draws the tree and the top bar. */
export async function showChange({ page, render }: TreeContext): Promise<void> {
  await page.refreshState();
  render();
  page.updateTopbarTitles();
  // What had the focus may be gone from the tree.
  if (document.activeElement === document.body) goOnWriting();
}

/** What follows a choice in the tree is a message, unless the person has begun something else by now. */
export function goOnWriting(): void {
  if (!document.activeElement?.closest("input, textarea, [role=dialog], [role=alertdialog], [role=menu]"))
    $("promptInput")?.focus();
}

/** Says why something did not work: the sentence of its code, else what failed. */
export function tellFailure(key: string, refusal: Parameters<typeof refusalSentence>[0] = {}): void {
  showToast(refusalSentence(refusal, t(key)));
}

/** Runs what a control asks for. A request that fails on the way is told with the text of the key. */
export async function attempt(failureKey: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`[workspaces] ${failureKey}:`, error);
    tellFailure(failureKey);
  }
}
