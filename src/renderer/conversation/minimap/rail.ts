import { clamp } from "../../../shared/values/index.ts";
import { detachAutoFollowForUserNavigation, el, scrollToBottom, t, writeWords } from "../../base/index.ts";
import { isAtEnd } from "./model.ts";

/** The ribs beside a conversation and what the pointer does with them. */
export interface Rail {
  readonly element: HTMLElement;
  readonly column: HTMLElement;
  /** In the order of their entries. */
  ribs: HTMLElement[];
  labels: readonly string[];
  /** Where each rib's middle is in the column, measured once for all movements of the pointer; null before. */
  centres: readonly number[] | null;
  isDragging: boolean;
}

const DRAG_THRESHOLD = 5;
const PEAK_RADIUS = 64;
const PEAK_BASE = 18;
const PEAK_JUT = 42;
const PEAK_H_BASE = 2;
const PEAK_H_JUT = 8;

/** Builds an empty rail for a panel. `choose` is told the index of a rib that was pressed. */
export function createRail(panel: HTMLElement, choose: (index: number) => void): Rail {
  const element = el("aside", "conversation-minimap", { "aria-label": t("minimap.ariaLabel") });
  const column = el("div", "conversation-minimap-ribs");
  const preview = el("div", "conversation-minimap-preview", {
    hidden: "",
    dir: "auto",
    "aria-hidden": "true",
  });
  element.append(column, preview);
  const rail: Rail = { element, column, ribs: [], labels: [], centres: null, isDragging: false };
  const wasDragged = bindDragging(rail, panel);
  bindHovering(rail, preview);
  bindKeys(rail, preview);
  column.addEventListener("wheel", ({ deltaY }) => scrollPast(column, panel, deltaY), { passive: true });
  column.addEventListener("click", (event) => {
    const index = event.target instanceof HTMLElement ? rail.ribs.indexOf(event.target) : -1;
    if (!wasDragged() && index >= 0) choose(index);
  });
  return rail;
}

/** Moves the conversation by hand: a streaming answer is not to pull it away, unless the hand is at the end. */
function moveTo(panel: HTMLElement, top: number): void {
  const { clientHeight, scrollHeight } = panel;
  if (isAtEnd(top, clientHeight, scrollHeight)) {
    scrollToBottom(true, panel);
    return;
  }
  detachAutoFollowForUserNavigation(panel);
  panel.scrollTop = top;
}

/** The wheel moves the conversation also above the ribs, unless they need it themselves. */
function scrollPast(column: HTMLElement, panel: HTMLElement, by: number): void {
  if (column.scrollHeight <= column.clientHeight) moveTo(panel, panel.scrollTop + by);
}

/** Answers whether the press that ends with this click moved the conversation already. */
function bindDragging(rail: Rail, panel: HTMLElement): () => boolean {
  const { column } = rail;
  let pressedAt: number | null = null;
  let wasDragged = false;
  column.addEventListener("pointerdown", (event) => {
    pressedAt = event.clientY;
    wasDragged = false;
  });
  column.addEventListener("pointermove", (event) => {
    if (pressedAt === null) return;
    if (!rail.isDragging && Math.abs(event.clientY - pressedAt) <= DRAG_THRESHOLD) return;
    if (!rail.isDragging) column.setPointerCapture(event.pointerId);
    rail.isDragging = true;
    const { top, height } = column.getBoundingClientRect();
    if (height === 0) return;
    const share = clamp((event.clientY - top) / height, 0, 1);
    moveTo(panel, share * (panel.scrollHeight - panel.clientHeight));
  });
  const release = () => {
    wasDragged = rail.isDragging;
    rail.isDragging = false;
    pressedAt = null;
  };
  column.addEventListener("pointerup", release);
  column.addEventListener("pointercancel", release);
  return () => wasDragged;
}

function bindHovering(rail: Rail, preview: HTMLElement): void {
  const { column } = rail;
  let pointerY = 0;
  let frame = 0;
  column.addEventListener("mousemove", (event) => {
    pointerY = event.clientY;
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      applyPeak(rail, preview, pointerY - column.getBoundingClientRect().top);
    });
  });
  column.addEventListener("mouseleave", () => {
    cancelAnimationFrame(frame);
    frame = 0;
    resetPeak(rail, preview);
  });
}

/** The ribs near the pointer swell, and the nearest one says what it stands for. */
function applyPeak(rail: Rail, preview: HTMLElement, pointerY: number): void {
  const { ribs, column, isDragging } = rail;
  if (isDragging || ribs.length === 0) return;
  const centres = rail.centres ?? ribs.map((rib) => rib.offsetTop + rib.offsetHeight / 2);
  rail.centres = centres;
  const { scrollTop } = column;
  let nearest = 0;
  let nearestDistance = Number.POSITIVE_INFINITY;
  for (const [index, rib] of ribs.entries()) {
    const distance = Math.abs((centres[index] ?? 0) - scrollTop - pointerY);
    const swelling = Math.max(0, 1 - distance / PEAK_RADIUS) ** 2;
    if (swelling > 0) {
      rib.style.setProperty("--rib-w", `${PEAK_BASE + PEAK_JUT * swelling}px`);
      rib.style.setProperty("--rib-h", `${PEAK_H_BASE + PEAK_H_JUT * swelling}px`);
    } else if (rib.style.length > 0) {
      rib.removeAttribute("style");
    }
    if (distance < nearestDistance) [nearest, nearestDistance] = [index, distance];
  }
  showPreview(rail, preview, nearest);
}

function showPreview({ element, ribs, labels }: Rail, preview: HTMLElement, index: number): void {
  writeWords(preview, labels[index] ?? "");
  preview.hidden = !preview.textContent;
  const rib = ribs[index];
  if (preview.hidden || !rib) return;
  const rail = element.getBoundingClientRect();
  const lowest =
    (element.parentElement?.getBoundingClientRect().bottom ?? rail.bottom) - preview.offsetHeight;
  const top = Math.min(rib.getBoundingClientRect().top, lowest) - rail.top;
  preview.style.insetBlockStart = `${top}px`;
}

function resetPeak({ ribs }: Rail, preview: HTMLElement): void {
  for (const rib of ribs) rib.removeAttribute("style");
  preview.hidden = true;
}

/** One rib takes part in the order of the Tab key; the arrows lead to the others. */
function bindKeys(rail: Rail, preview: HTMLElement): void {
  const { column } = rail;
  const indexOf = (target: EventTarget | null) =>
    target instanceof HTMLElement ? rail.ribs.indexOf(target) : -1;
  column.addEventListener("keydown", (event) => {
    const index = indexOf(event.target);
    const last = rail.ribs.length - 1;
    const wanted = { ArrowUp: index - 1, ArrowDown: index + 1, Home: 0, End: last }[event.key];
    if (index < 0 || wanted === undefined) return;
    event.preventDefault();
    rail.ribs[clamp(wanted, 0, last)]?.focus();
  });
  column.addEventListener("focusin", (event) => {
    const { target } = event;
    if (target instanceof HTMLElement && target.matches(":focus-visible"))
      showPreview(rail, preview, indexOf(target));
  });
  column.addEventListener("focusout", () => {
    preview.hidden = true;
  });
}
