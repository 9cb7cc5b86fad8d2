import { el, type MenuEntry, toggleMenu } from "../base/index.ts";

/** The button that opens a menu, or the place of a right click. */
export type MenuPlace = HTMLElement | { readonly clientX: number; readonly clientY: number };

/** The gap that menus keep to their anchor. */
const MENU_GAP = 6;

export function openMenu(place: MenuPlace, entries: readonly MenuEntry[], label: string): void {
  if (place instanceof HTMLElement) {
    toggleMenu(place, entries, { label });
    return;
  }
  const point = el("span", "context-menu-point");
  point.style.left = `${place.clientX}px`;
  point.style.top = `${place.clientY - MENU_GAP}px`;
  document.body.append(point);
  toggleMenu(point, entries, { label, onClose: () => point.remove() });
}
