/*
 * Builds the entries of the tree's three menus and hands them over to be shown. Nothing is changed
 * here: each entry calls an action from another module, or the context's reordering, when it is
 * chosen. The entries hold the workspace or conversation as it was when the menu opened, and a
 * menu is built anew each time, so labels and disabled entries follow the store at that moment.
 */
import archive from "lucide-static/icons/archive.svg?raw";
import down from "lucide-static/icons/arrow-down.svg?raw";
import up from "lucide-static/icons/arrow-up.svg?raw";
import top from "lucide-static/icons/arrow-up-to-line.svg?raw";
import open from "lucide-static/icons/folder-open.svg?raw";
import add from "lucide-static/icons/folder-plus.svg?raw";
import find from "lucide-static/icons/folder-search.svg?raw";
import enter from "lucide-static/icons/log-in.svg?raw";
import pack from "lucide-static/icons/package-open.svg?raw";
import pencil from "lucide-static/icons/pencil.svg?raw";
import share from "lucide-static/icons/share-2.svg?raw";
import versions from "lucide-static/icons/shield-check.svg?raw";
import remove from "lucide-static/icons/trash-2.svg?raw";
import type { SessionSummary } from "../../shared/channels/index.ts";
import { type MenuEntry, type ProjectSummary, store, t, toggleMenu } from "../base/index.ts";
import { attempt, type TreeContext } from "./context.ts";
import { type MenuPlace, openMenu } from "./menu-place.ts";
import { importPack, sharePack } from "./packs/actions.ts";
import {
  addFolder,
  findProjectFolder,
  openProjectFolder,
  removeProject,
  renameProject,
  switchProject,
} from "./project-actions.ts";
import { archiveSession, deleteSession, renameSessionById } from "./session-actions.ts";
import { showWorkspaceVersionDialog } from "./versions/index.ts";

export function showProjectMenu(
  context: TreeContext,
  place: MenuPlace,
  project: ProjectSummary,
  isFiltered: boolean,
): void {
  // The actions return promises that the menu has no use for, hence the void. A filter changes
  // only the move entries, which stay in the menu but are disabled.
  const entries: MenuEntry[] = [
    { label: t("ctx.switchFolder"), icon: enter, run: () => void switchProject(context, project) },
    ...moveEntries(context, project, isFiltered),
    { label: t("ctx.rename"), icon: pencil, shortcut: "F2", run: () => void renameProject(context, project) },
    { label: t("ctx.openInFinder"), icon: open, run: () => void openProjectFolder(project) },
    { label: t("ctx.findFolder"), icon: find, run: () => void findProjectFolder(context, project) },
    { label: t("ctx.versionProtection"), icon: versions, run: () => showWorkspaceVersionDialog(project) },
  ];
  entries.push({ label: t("ctx.sharePack"), icon: share, run: () => void sharePack(project) });
  entries.push("separator", {
    label: t("ctx.delete"),
    icon: remove,
    danger: true,
    run: () => void removeProject(context, project),
  });
  openMenu(place, entries, project.name);
}

/** Among filtered rows "up" would not mean what the person sees. */
function moveEntries(context: TreeContext, project: ProjectSummary, isFiltered: boolean): MenuEntry[] {
  // With three workspaces, index 0 disables "top" and "up", and index 2 disables "down"; a single
  // workspace is both first and last. If the workspace has left the store, the index is -1 and all
  // three are disabled.
  const projects = store.get("projects");
  const index = projects.findIndex(({ id }) => id === project.id);
  const isFirst = isFiltered || index <= 0;
  const isLast = isFiltered || index < 0 || index === projects.length - 1;
  return [
    {
      label: t("workspaceOrder.moveTop"),
      icon: top,
      disabled: isFirst,
      // Passes the id and a command instead of the index found above, which may be out of date by
      // the time of the click.
      run: () => context.reorderWorkspaceByCommand(project.id, "top"),
    },
    {
      label: t("workspaceOrder.moveUp"),
      icon: up,
      disabled: isFirst,
      run: () => context.reorderWorkspaceByCommand(project.id, "up"),
    },
    {
      label: t("workspaceOrder.moveDown"),
      icon: down,
      disabled: isLast,
      run: () => context.reorderWorkspaceByCommand(project.id, "down"),
    },
  ];
}

export function showSessionMenu(context: TreeContext, place: MenuPlace, session: SessionSummary): void {
  // Goes through attempt, so that a rejected request is logged and told in a toast. With the bare
  // void below, it would end as an unhandled rejection.
  const rename = () =>
    attempt("toast.renameSessionFailed", () => renameSessionById(context, session.id, session.title));
  const entries: MenuEntry[] = [
    { label: t("ctx.rename"), icon: pencil, shortcut: "F2", run: () => void rename() },
    { label: t("ctx.archive"), icon: archive, run: () => void archiveSession(context, session) },
    "separator",
    {
      label: t("ctx.delete"),
      icon: remove,
      danger: true,
      run: () => void deleteSession(context, session),
    },
  ];
  openMenu(place, entries, session.title);
}

/** The "+" above the tree: a folder, or a pack. */
export function showAddMenu(context: TreeContext, button: HTMLElement): void {
  // Calls toggleMenu directly, because the anchor is a button here and never the point of a right
  // click, for which openMenu has to add an element.
  toggleMenu(button, [
    { label: t("ctx.addFolder"), icon: add, run: () => void addFolder(context) },
    { label: t("ctx.importPack"), icon: pack, run: () => void importPack(context) },
  ]);
}
