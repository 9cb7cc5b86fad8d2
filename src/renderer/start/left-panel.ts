/*
 * Collapses the left panel and changes its width by pointer or arrow keys, and restores both from
 * local storage at start. The collapsed state is a class on the shell and the width a style
 * variable on the same element. Restored, dragged and keyed widths all go through one setter,
 * which limits, shows and stores them.
 */
import { clamp } from "../../shared/values/index.ts";
import { $ } from "../base/index.ts";

interface ResizeOptions {
  handleId: string;
  /** The style variable of the shell that holds the width. */
  widthVariable: string;
  /** The class of the shell while the panel is away. */
  collapsedClass: string;
  min: number;
  max: number;
}

const KEY_STEP = 16;
/** The panel stays as it was left, as the window does. */
const COLLAPSED_KEY = "tovix.leftPanel.collapsed";
const WIDTH_KEY = "tovix.leftPanel.width";

export function initPanelToggles(): void {
  $("leftToggleBtn")?.addEventListener("click", () => toggleLeftPanel());
  // Toggling is relative: this restores a collapsed panel only while the shell has no such class
  // yet. A second call of the function would open it again.
  if (localStorage.getItem(COLLAPSED_KEY) === "true") toggleLeftPanel();
}

function toggleLeftPanel(): void {
  const isCollapsed = $("appShell")?.classList.toggle("left-collapsed");
  $("leftToggleBtn")?.setAttribute("aria-expanded", String(!isCollapsed));
  localStorage.setItem(COLLAPSED_KEY, String(isCollapsed));
}

export function initResizeHandles(): void {
  initResizeHandle({
    handleId: "leftResizeHandle",
    widthVariable: "--left-w",
    collapsedClass: "left-collapsed",
    min: 180,
    max: 450,
  });
}

function initResizeHandle({ handleId, widthVariable, collapsedClass, min, max }: ResizeOptions): void {
  const shell = $("appShell");
  const handle = $(handleId);
  if (!shell || !handle) return;
  // A value such as "240px" gives 240. A variable that is not set gives NaN, and the minimum is
  // used.
  const width = () => Number.parseFloat(getComputedStyle(shell).getPropertyValue(widthVariable)) || min;
  /** The panel grows towards the page's end. */
  const direction = () => (document.documentElement.dir === "rtl" ? -1 : 1);
  const setWidth = (wanted: number) => {
    const next = clamp(wanted, min, max);
    shell.style.setProperty(widthVariable, `${next}px`);
    handle.setAttribute("aria-valuenow", String(Math.round(next)));
    localStorage.setItem(WIDTH_KEY, String(next));
  };
  // Nothing stored gives 0 and text that is no number gives NaN. Both are passed over, so the
  // width from the styles stays.
  const kept = Number(localStorage.getItem(WIDTH_KEY));
  if (kept) setWidth(kept);
  handle.setAttribute("aria-valuemin", String(min));
  handle.setAttribute("aria-valuemax", String(max));

  let drag: { startX: number; startWidth: number } | null = null;
  handle.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || shell.classList.contains(collapsedClass)) return;
    event.preventDefault();
    // The handle gets the movements wherever the pointer goes, also outside the window.
    handle.setPointerCapture(event.pointerId);
    // Each movement is measured from this start and not from the last width. From 300 at x 300, x
    // 500 asks for 500 and gets 450, and going back to x 340 gives 340 at once.
    drag = { startX: event.clientX, startWidth: width() };
    handle.classList.add("active");
    document.body.classList.add("is-resizing");
  });
  handle.addEventListener("pointermove", (event) => {
    if (drag) setWidth(drag.startWidth + (event.clientX - drag.startX) * direction());
  });
  // This event follows a release as well as a cancelled pointer, so a drag has one place to end.
  handle.addEventListener("lostpointercapture", () => {
    drag = null;
    handle.classList.remove("active");
    document.body.classList.remove("is-resizing");
  });
  handle.addEventListener("keydown", (event) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    // In a right-to-left page the right arrow takes 16 away, so the edge still moves the way the
    // arrow points.
    setWidth(width() + step * direction());
  });
}
