import { Drag, HOLD_SLOP_PX } from "./drag.ts";

const HOLD_MS = 250;
const CLICK_SUPPRESS_MS = 600;

interface DragActions {
  canBegin(): boolean;
  /** Keeps the tree from being drawn anew until the answered function is called. */
  holdRedraws(): () => void;
  drop(projectId: string, nextId: string | undefined): void;
}

/** A workspace is dragged by its handle at once, and by the rest of its header after a short hold. */
export function listenForDrags(tree: HTMLElement, actions: DragActions): void {
  tree.addEventListener("pointerdown", (press) => {
    const { target } = press;
    if (!(target instanceof Element) || !press.isPrimary || press.button !== 0 || !actions.canBegin()) return;
    const group = target.closest(".project-header")?.parentElement;
    if (group && !target.closest(".project-action-btn")) followPress(tree, group, press, target, actions);
  });
}

/** Listens on the window from press to release: the release may come anywhere. */
function followPress(
  tree: HTMLElement,
  group: HTMLElement,
  press: PointerEvent,
  pressed: Element,
  actions: DragActions,
): void {
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true };
  let active: { drag: Drag; resumeRedraws(): void } | undefined;

  const begin = () => {
    if (!actions.canBegin() || !group.isConnected) return end();
    active = { resumeRedraws: actions.holdRedraws(), drag: new Drag(tree, group, press.clientY) };
    if (pressed.isConnected) pressed.setPointerCapture(press.pointerId);
  };
  const end = (drop?: () => void) => {
    listening.abort();
    clearTimeout(holdTimer);
    active?.drag.end(() => {
      active?.resumeRedraws();
      drop?.();
    });
  };
  const onPointer = (
    type: "pointermove" | "pointerup" | "pointercancel",
    act: (event: PointerEvent) => void,
  ) => addEventListener(type, (event) => event.pointerId === press.pointerId && act(event), options);

  onPointer("pointermove", ({ clientX, clientY }) => {
    if (active) active.drag.moveTo(clientY);
    else if (Math.hypot(clientX - press.clientX, clientY - press.clientY) > HOLD_SLOP_PX) end();
  });
  onPointer("pointerup", () => {
    const nextId = active?.drag.nextId;
    if (active) swallowNextClick(group);
    end(() => actions.drop(group.dataset.projectId ?? "", nextId));
  });
  onPointer("pointercancel", () => end());
  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      if (active) addEventListener("pointerup", () => swallowNextClick(group), { once: true });
      end();
    },
    options,
  );
  addEventListener("blur", () => end(), { signal: listening.signal });
  tree.addEventListener("workspace-filter-change", () => actions.canBegin() || end(), options);

  const isByHandle = pressed.closest(".workspace-drag-handle") !== null;
  const holdTimer = isByHandle ? undefined : setTimeout(begin, HOLD_MS);
  if (isByHandle) begin();
}

/** The release of a drag must not also fold the workspace. A new press is a click of its own. */
function swallowNextClick(group: HTMLElement): void {
  const over = new AbortController();
  const signal = AbortSignal.any([over.signal, AbortSignal.timeout(CLICK_SUPPRESS_MS)]);
  const options = { capture: true, once: true, signal };
  group.addEventListener("click", (event) => event.stopPropagation(), options);
  addEventListener("pointerdown", () => over.abort(), options);
}
