import "./sheet.css";
import "./controls.css";
import { render } from "lit-html";
import {
  $,
  el,
  enhanceCustomSelects,
  type Layer,
  onLocaleChange,
  openLayer,
  pageElement,
} from "../../base/index.ts";
import { navigationOf, normalizeSettingsPage } from "./navigation.ts";
import type { PageContext, PageView, SettingsPage } from "./page.ts";
import { drawSheet } from "./sheet-view.ts";
import "./texts/index.ts";

export type SheetSurroundings = Omit<PageContext, "redraw" | "refreshPages" | "closeSheet">;

export interface Sheet {
  open(pageId?: string): void;
  /** Begins the main action of the page in sight. */
  startShownPage(): void;
}

/** The dialog that holds the pages. It shows them at once and never waits for what they read. */
export function initSettingsPanel(pages: readonly SettingsPage[], surroundings: SheetSurroundings): Sheet {
  const { policy } = surroundings;
  const panel = pageElement("settingsPanel", HTMLElement);
  const dialog = el("div", "modal-card settings-sheet", {
    role: "dialog",
    "aria-modal": "true",
    "aria-labelledby": "settingsTitle",
    tabindex: -1,
  });
  panel.className = "modal-panel settings-panel tells-by-toast";
  panel.append(dialog);

  const views = new Map<SettingsPage, PageView>();
  const refreshing = new Set<SettingsPage>();
  let activeSettingsPage = "";
  let inSight: PageView | null = null;
  let layer: Layer | null = null;

  const offeredPages = () => pages.filter((page) => page.isOffered?.(policy) ?? true);

  function viewOf(page: SettingsPage): PageView {
    const view = views.get(page) ?? page.create({ ...surroundings, redraw, refreshPages, closeSheet: close });
    views.set(page, view);
    return view;
  }

  function redraw(): void {
    if (!layer) return;
    const offered = offeredPages();
    const page = normalizeSettingsPage(activeSettingsPage, pages, offered) ?? offered[0];
    if (!page) return;
    const view = viewOf(page);
    const hadFocus = dialog.contains(document.activeElement);
    const items = navigationOf(offered);
    render(drawSheet({ items, page, content: view.draw(), switchSettingsPage, close }), dialog);
    enhanceCustomSelects(dialog);
    // A control that went away must not leave the keyboard outside of the dialog.
    if (hadFocus && !dialog.contains(document.activeElement))
      dialog.querySelector<HTMLElement>(".settings-body")?.focus({ preventScroll: true });
    bringInSight(view);
  }

  function bringInSight(view: PageView | null): void {
    const former = inSight;
    if (view === former) return;
    inSight = view;
    former?.onHidden?.();
    view?.onShown?.();
  }

  function switchSettingsPage(pageId = ""): void {
    if (normalizeSettingsPage(pageId, pages, offeredPages())) activeSettingsPage = pageId;
    redraw();
  }

  /** A page that still reads is not asked again, and holds up no other. */
  async function refreshPage(page: SettingsPage): Promise<void> {
    if (refreshing.has(page)) return;
    refreshing.add(page);
    try {
      await viewOf(page).refresh?.();
    } catch (error) {
      console.warn("[settings] refresh failed:", error);
    } finally {
      refreshing.delete(page);
    }
  }

  function refreshPages(): void {
    for (const page of offeredPages()) void refreshPage(page);
  }

  async function refreshSettingsPanelData(): Promise<void> {
    const known = offeredPages();
    refreshPages();
    await policy.refreshAppPolicy();
    for (const page of offeredPages()) if (!known.includes(page)) void refreshPage(page);
    redraw();
    await surroundings.refreshAccountMenu();
  }

  function close(): void {
    layer?.close();
    layer = null;
    panel.hidden = true;
    bringInSight(null);
    // What opened the sheet may be gone, as the offer to set up a model is once there is one.
    const focused = document.activeElement;
    if (focused === document.body || dialog.contains(focused)) $("promptInput")?.focus();
    surroundings.onSheetClosed?.();
  }

  onLocaleChange(redraw);
  return {
    startShownPage: () => inSight?.start?.(),
    open(pageId) {
      panel.hidden = false;
      layer ??= openLayer({
        element: dialog,
        modal: true,
        onDismiss: close,
        fileTaker: () => inSight?.fileTaker?.(),
      });
      // The main process reads while the sheet is drawn.
      void refreshSettingsPanelData();
      switchSettingsPage(pageId);
      $("settingsCloseBtn")?.focus();
    },
  };
}
