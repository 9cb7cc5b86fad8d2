/**
 * One stack for everything that opens above the page: menus, popovers, dialogs, sheets. Only the topmost layer
 * gets Escape, Enter and the press beside it, and when it closes the focus goes back to where it was. Whatever
 * wants Escape for itself, a rename field for instance, opens a layer.
 */
export type DismissReason = "escape" | "outside";

export interface LayerOptions {
  /** What belongs to the layer. Of a modal one everything else in the page rests. */
  element: HTMLElement;
  /** The person wants the layer away. It decides, and closes itself with `close`. */
  onDismiss(reason: DismissReason): void;
  modal?: boolean;
  /** Enter while no control has the focus that has a use for it. */
  onEnter?(): void;
  /** The control that opened the layer; a press on it is left to that control. */
  opener?: HTMLElement | null;
  /** What a modal layer does with files that are dropped now; undefined when it has no use for them. */
  fileTaker?(): FileTaker | undefined;
}

export type FileTaker = (files: readonly File[]) => void;

export interface Layer {
  readonly isOpen: boolean;
  /** Takes the layer off the stack and gives the focus back, unless the person has moved on already. */
  close(): void;
}

interface OpenLayer extends LayerOptions {
  returnFocusTo: HTMLElement | null;
}

/** These stay above every layer and can always be used. */
const ALWAYS_ON_TOP = ".toast-container, .always-on-top, .shell-dialog";
const USES_ENTER =
  "button, a[href], summary, select, textarea, [contenteditable], [role=option], [role=menuitem]";
const FOCUS_STOPS = "button, input, select, textarea, a[href], summary, [tabindex], [contenteditable]";

/** Whoever closes a dialog with Escape may press it once more than it takes, which would stop the running turn. */
const SPARE_ESCAPE_MS = 1500;

const stack: OpenLayer[] = [];
/** When Escape last went to a modal layer, by the clock of the events. */
let escapedAt = Number.NEGATIVE_INFINITY;
let pressBeganOutside = false;
let hasOpenedSinceClick = false;
/** The button that got the first click of a double click. */
let pressedButton: Element | null = null;

export function hasOpenLayer(options: { modal?: boolean } = {}): boolean {
  return stack.some((layer) => !options.modal || layer.modal);
}

/** Whose files are that are dropped now. Beneath a modal layer they are never the page's own, even if it refuses them. */
export function dropTarget(): { isPage: boolean; take?: FileTaker | undefined } {
  const top = stack.findLast((layer) => layer.modal);
  return { isPage: !top, take: top?.fileTaker?.() };
}

export function openLayer(options: LayerOptions): Layer {
  bindDocument();
  const focused = document.activeElement;
  const layer: OpenLayer = {
    ...options,
    returnFocusTo: focused instanceof HTMLElement && focused !== document.body ? focused : null,
  };
  stack.push(layer);
  hasOpenedSinceClick = true;
  restEverythingBelow();
  return {
    get isOpen() {
      return stack.includes(layer);
    },
    close: () => closeLayer(layer),
  };
}

function closeLayer(layer: OpenLayer): void {
  const index = stack.indexOf(layer);
  if (index < 0) return;
  stack.splice(index, 1);
  for (const above of stack.slice(index)) {
    if (above.returnFocusTo && layer.element.contains(above.returnFocusTo))
      above.returnFocusTo = layer.returnFocusTo;
  }
  const focused = document.activeElement;
  const focusIsHere = !focused || focused === document.body || layer.element.contains(focused);
  restEverythingBelow();
  if (focusIsHere && index === stack.length) layer.returnFocusTo?.focus({ preventScroll: true });
}

/** Beneath a modal layer nothing can be clicked, focused or read out. */
function restEverythingBelow(): void {
  const topModal = stack.findLastIndex((layer) => layer.modal);
  const awake = stack.slice(Math.max(topModal, 0)).map((layer) => layer.element);
  for (const part of document.body.children) {
    if (!(part instanceof HTMLElement) || part.matches(ALWAYS_ON_TOP)) continue;
    part.inert = topModal >= 0 && !awake.some((element) => part.contains(element));
  }
}

let isBound = false;

/** For the whole page, and from its start: also a list in no layer may close up under the pointer. */
export function bindDocument(): void {
  if (isBound) return;
  isBound = true;
  // Before the listeners of the page's own controls: what lies below a layer must not act on its keys.
  for (const type of ["mousedown", "click"] as const)
    document.addEventListener(type, dropSecondClick, { capture: true });
  document.addEventListener("keydown", onKeyDown, { capture: true });
  document.addEventListener("pointerdown", onPointerDown, { capture: true });
  document.addEventListener("click", onClick, { capture: true });
}

/** For a click that opens something else than a layer, which a double click would do twice. */
export function dropRestOfDoubleClick(): void {
  bindDocument();
  hasOpenedSinceClick = true;
}

/**
 * Of a double click on what opens a layer, the second would close it again, or press what it has put there. Where the
 * first has taken a row away, the second would meet the same button of the next row.
 */
function dropSecondClick(event: MouseEvent): void {
  const button = event.target instanceof Element ? event.target.closest("button") : null;
  if (event.type === "mousedown" && event.detail === 1) {
    hasOpenedSinceClick = false;
    pressedButton = button;
  }
  const isOther = button !== null && button !== pressedButton;
  if (event.detail < 2 || !(hasOpenedSinceClick || isOther)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** True while an input method composes: Enter and Escape then belong to it. */
export function isComposing(event: KeyboardEvent): boolean {
  // Some input methods end with a key event that no longer says so, but has this code.
  return event.isComposing || event.keyCode === 229;
}

function onKeyDown(event: KeyboardEvent): void {
  const top = stack.at(-1);
  if (isComposing(event)) return;
  const isSpare = event.key === "Escape" && event.timeStamp - escapedAt < SPARE_ESCAPE_MS;
  if (!top) {
    if (isSpare) event.preventDefault();
    return;
  }
  if (event.key === "Escape") {
    if (top.modal) escapedAt = event.timeStamp;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) top.onDismiss("escape");
  } else if (event.key === "Enter" && top.modal) takeEnter(event, top);
  else if (event.key === "Tab" && top.modal) keepFocusInside(event, top.element);
}

function takeEnter(event: KeyboardEvent, top: OpenLayer): void {
  // An Enter that is still held down from before must not answer what has just appeared.
  if (event.repeat) {
    event.preventDefault();
    event.stopImmediatePropagation();
    return;
  }
  const { target } = event;
  const isUsed = target instanceof Element && top.element.contains(target) && target.matches(USES_ENTER);
  if (isUsed || !top.onEnter) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  top.onEnter();
}

/** Past the last control the browser would go on to its own. */
function keepFocusInside(event: KeyboardEvent, element: HTMLElement): void {
  const stops = [...element.querySelectorAll<HTMLElement>(FOCUS_STOPS)].filter(
    (stop) => stop.tabIndex >= 0 && !stop.matches(":disabled") && stop.checkVisibility(),
  );
  const focused = document.activeElement;
  const isInside = element.contains(focused) && focused !== element;
  if (isInside && focused !== (event.shiftKey ? stops[0] : stops.at(-1))) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}

function isOutside(layer: OpenLayer, target: EventTarget | null): boolean {
  if (!(target instanceof Element) || target.closest(ALWAYS_ON_TOP)) return false;
  return !layer.element.contains(target) && !layer.opener?.contains(target);
}

function onPointerDown(event: PointerEvent): void {
  const top = stack.at(-1);
  pressBeganOutside = Boolean(top && isOutside(top, event.target));
  // Menus and popovers give way to the press, one above the other, and let it do its work.
  for (const layer of [...stack].reverse()) {
    if (layer.modal || !isOutside(layer, event.target)) return;
    layer.onDismiss("outside");
  }
}

/** A modal layer closes on a whole click beside it, not on a selection that ends there. */
function onClick(event: MouseEvent): void {
  const top = stack.at(-1);
  if (!top?.modal || !pressBeganOutside || !isOutside(top, event.target)) return;
  pressBeganOutside = false;
  event.preventDefault();
  event.stopPropagation();
  top.onDismiss("outside");
}
