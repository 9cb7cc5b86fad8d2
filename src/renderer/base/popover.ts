import { el, icon } from "./dom.ts";
import { openLayer } from "./layers.ts";

export interface PopoverOptions {
  /** The control that opens it; it is told whether its popover is open. */
  anchor: HTMLElement;
  /** An element of the page, hidden until now, or a new one that is appended to the body. */
  element: HTMLElement;
  side?: "below" | "above";
  /** Which edge of the anchor the popover keeps to. */
  align?: "start" | "end";
  /** At least as wide as the anchor. */
  matchWidth?: boolean;
  onClose?(): void;
}

export interface Popover {
  readonly isOpen: boolean;
  /** For content that has changed its size. */
  place(): void;
  close(): void;
}

const GAP = 6;
const MARGIN = 8;

/** Puts an element beside its anchor, on the other side when there is no room, and always into the window. */
function place({ anchor, element, side, align, matchWidth }: PopoverOptions): void {
  const box = anchor.getBoundingClientRect();
  element.style.minInlineSize = matchWidth ? `${box.width}px` : "";
  element.style.maxBlockSize = "";
  const isRtl = getComputedStyle(anchor).direction === "rtl";
  const { width, height } = element.getBoundingClientRect();
  const roomBelow = innerHeight - box.bottom - GAP - MARGIN;
  const roomAbove = box.top - GAP - MARGIN;
  const isBelow =
    side === "above"
      ? roomAbove < height && roomBelow > roomAbove
      : roomBelow >= height || roomBelow >= roomAbove;
  const shownHeight = Math.min(height, isBelow ? roomBelow : roomAbove);
  const keepsLeft = (align ?? "start") === (isRtl ? "end" : "start");
  const left = keepsLeft ? box.left : box.right - width;
  element.style.left = `${Math.max(MARGIN, Math.min(left, innerWidth - width - MARGIN))}px`;
  element.style.top = `${isBelow ? box.bottom + GAP : box.top - GAP - shownHeight}px`;
  element.style.maxBlockSize = `${shownHeight}px`;
}

/** Only a control opens anything: an anchor may also be a mere point in the window. */
function describeAnchor(anchor: HTMLElement, attribute: string, value: string): void {
  if (anchor.matches("button, [role]")) anchor.setAttribute(attribute, value);
}

/**
 * Shows an element above all others, where no scrolling part cuts it off. It closes on Escape and on a press
 * elsewhere, and stays beside its anchor while the page moves.
 */
export function openPopover(options: PopoverOptions): Popover {
  const { anchor, element } = options;
  const isNew = !element.isConnected;
  if (isNew) document.body.append(element);
  element.popover = "manual";
  element.classList.add("popover");
  element.hidden = false;
  element.showPopover();
  place(options);
  describeAnchor(anchor, "aria-expanded", "true");

  const follow = ({ target }: Event) => {
    // An answer that streams in scrolls all the time, and moves no anchor outside of it.
    if (target instanceof Node && !target.contains(anchor)) return;
    place(options);
  };
  addEventListener("resize", follow);
  document.addEventListener("scroll", follow, { capture: true, passive: true });
  const close = () => {
    if (!layer.isOpen) return;
    removeEventListener("resize", follow);
    document.removeEventListener("scroll", follow, { capture: true });
    describeAnchor(anchor, "aria-expanded", "false");
    layer.close();
    element.hidePopover();
    element.hidden = true;
    if (isNew) element.remove();
    options.onClose?.();
  };
  const layer = openLayer({ element, opener: anchor, onDismiss: close });
  return {
    get isOpen() {
      return layer.isOpen;
    },
    place: () => place(options),
    close,
  };
}

export interface MenuItem {
  label: string;
  /** A drawing of `lucide-static`. */
  icon?: string;
  danger?: boolean;
  disabled?: boolean;
  /** The shortcut that does the same. */
  shortcut?: string;
  run(): void;
}

export type MenuEntry = MenuItem | "separator";

const openMenus = new WeakMap<HTMLElement, Popover>();

/** Opens a menu at a button; when it is open already, the button closes it. */
export function toggleMenu(
  anchor: HTMLElement,
  entries: readonly MenuEntry[],
  options: Pick<PopoverOptions, "side" | "align" | "onClose"> & { label?: string } = {},
): Popover | null {
  const open = openMenus.get(anchor);
  if (open?.isOpen) {
    open.close();
    return null;
  }
  const menu = el("div", "menu", { role: "menu", "aria-label": options.label });
  for (const entry of entries) {
    menu.append(entry === "separator" ? el("hr", "menu-separator") : menuItem(entry, () => popover.close()));
  }
  describeAnchor(anchor, "aria-haspopup", "menu");
  const popover = openPopover({ anchor, element: menu, ...options });
  openMenus.set(anchor, popover);
  walkWithKeys(menu, "[role=menuitem]:not(:disabled)");
  menu.addEventListener("keydown", (event) => event.key === "Tab" && popover.close());
  menu.querySelector<HTMLElement>("[role=menuitem]:not(:disabled)")?.focus({ preventScroll: true });
  return popover;
}

function menuItem(item: MenuItem, close: () => void): HTMLElement {
  const button = el("button", item.danger ? "menu-item menu-item-danger" : "menu-item", {
    type: "button",
    role: "menuitem",
    tabindex: -1,
    onClick: () => {
      close();
      item.run();
    },
  });
  button.disabled = Boolean(item.disabled);
  if (item.icon) button.append(icon(item.icon));
  button.append(el("span", "menu-item-label", { textContent: item.label }));
  if (item.shortcut) button.append(el("kbd", "", { textContent: item.shortcut }));
  return button;
}

/** Arrow keys, Home and End move the focus among the fitting parts of a list, around its ends. */
export function walkWithKeys(list: HTMLElement, selector: string): void {
  list.addEventListener("keydown", (event) => {
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const stops = [...list.querySelectorAll<HTMLElement>(selector)];
    const at = stops.indexOf(document.activeElement as HTMLElement);
    const targets: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at < 0 ? 0 : at - 1,
      Home: 0,
      End: -1,
    };
    const target = targets[event.key];
    if (target === undefined || stops.length === 0) return;
    event.preventDefault();
    stops.at(target === stops.length ? 0 : target)?.focus();
  });
}
