import error from "lucide-static/icons/circle-alert.svg?raw";
import success from "lucide-static/icons/circle-check.svg?raw";
import info from "lucide-static/icons/info.svg?raw";
import warning from "lucide-static/icons/triangle-alert.svg?raw";
import close from "lucide-static/icons/x.svg?raw";
import { $, el, icon } from "./dom.ts";
import { t } from "./texts/index.ts";

const ICONS = { error, warning, info, success };
const REMOVAL_MS = 350;
const DEFAULT_MS = 5000;

export type ToastType = keyof typeof ICONS;

function toastContainer(): HTMLElement {
  const existing = $("toastContainer");
  if (existing) return existing;
  const container = el("div", "toast-container", { id: "toastContainer" });
  document.body.append(container);
  return container;
}

/** For a notice that has stopped being true. */
export function removeToast(toast: HTMLElement): void {
  if (toast.dataset.toastRemoving === "true") return;
  toast.dataset.toastRemoving = "true";
  toast.classList.remove("toast-visible");
  const timer = setTimeout(() => toast.remove(), REMOVAL_MS);
  toast.addEventListener("transitionend", (event) => {
    if (event.target !== toast) return;
    clearTimeout(timer);
    toast.remove();
  });
}

/** Shows a short notice. A duration of 0 keeps it until it is closed. The message is never read as markup. */
export function showToast(message: string, type: ToastType = "error", durationMs = DEFAULT_MS): HTMLElement {
  if (durationMs <= 0) return addToast(message, type, closeButton());
  const toast = addToast(message, type);
  setTimeout(() => removeToast(toast), durationMs);
  return toast;
}

/** A click anywhere on the toast closes it, but nobody would know. */
function closeButton(): HTMLElement {
  const button = el("button", "icon-btn toast-close", {
    type: "button",
    title: t("common.close"),
    "aria-label": t("common.close"),
  });
  button.append(icon(close));
  return button;
}

function addToast(message: string, type: ToastType, ...beside: readonly HTMLElement[]): HTMLElement {
  const toast = el("div", `toast toast-${type}`, { role: "alert", onClick: () => removeToast(toast) });
  const sign = el("span", "toast-icon");
  sign.append(icon(ICONS[type]));
  toast.append(sign, el("span", "toast-msg", { textContent: message, dir: "auto" }), ...beside);
  const container = toastContainer();
  // The same words again take the place of the earlier ones; a toast with an action has its label in its text.
  for (const earlier of container.querySelectorAll(`.toast-${type}`))
    if (earlier.textContent === toast.textContent) earlier.remove();
  container.append(toast);
  // Reading a size lets the toast begin outside, also in a hidden window, which gets no animation frames.
  toast.getBoundingClientRect();
  toast.classList.add("toast-visible");
  return toast;
}

/** A timer that can stand still. */
function createCountdown(durationMs: number, onEnd: () => void) {
  let left = Number.isFinite(durationMs) && durationMs > 0 ? durationMs : 0;
  let startedAt = 0;
  let timer: ReturnType<typeof setTimeout> | null = null;
  const pause = () => {
    if (timer === null) return;
    clearTimeout(timer);
    timer = null;
    left = Math.max(0, left - (performance.now() - startedAt));
  };
  return {
    pause,
    resume() {
      if (left <= 0 || timer !== null) return;
      startedAt = performance.now();
      timer = setTimeout(() => {
        timer = null;
        left = 0;
        onEnd();
      }, left);
    },
    end() {
      pause();
      left = 0;
    },
  };
}

async function runAction(action: () => unknown): Promise<void> {
  const result = await action();
  if (typeof result !== "object" || result === null || !("ok" in result) || result.ok !== false) return;
  throw new Error("error" in result && result.error ? String(result.error) : "ACTION_FAILED");
}

/**
 * A notice with one action, an undo for instance. An action that throws or answers `ok` false leaves the toast
 * open for another try; telling the person why is the caller's business.
 */
export function showActionToast(
  message: string,
  actionLabel: string,
  action: () => unknown,
  type: ToastType = "success",
  durationMs = DEFAULT_MS,
): HTMLElement {
  const toast = addToast(message, type);
  const countdown = createCountdown(durationMs, () => removeToast(toast));
  const button = el("button", "toast-action", {
    type: "button",
    textContent: actionLabel,
    "aria-busy": false,
  });
  toast.append(button);
  toast.dataset.actionState = "idle";

  const resume = () => {
    const isHeld = toast.matches(":hover") || toast.contains(document.activeElement);
    const isOver = toast.dataset.toastRemoving === "true" || toast.dataset.actionState === "pending";
    if (!isHeld && !isOver) countdown.resume();
  };
  const run = async () => {
    button.disabled = true;
    button.setAttribute("aria-busy", "true");
    button.removeAttribute("aria-invalid");
    toast.dataset.actionState = "pending";
    countdown.pause();
    try {
      await runAction(action);
      countdown.end();
      toast.dataset.actionState = "succeeded";
      removeToast(toast);
    } catch (reason) {
      console.error("[toast] action failed:", reason);
      button.disabled = false;
      button.setAttribute("aria-busy", "false");
      button.setAttribute("aria-invalid", "true");
      toast.dataset.actionState = "failed";
      resume();
    }
  };
  button.addEventListener("click", (event) => {
    event.stopPropagation();
    if (!button.disabled) void run();
  });
  toast.addEventListener("click", countdown.end);
  toast.addEventListener("pointerenter", countdown.pause);
  toast.addEventListener("pointerleave", resume);
  toast.addEventListener("focusin", countdown.pause);
  toast.addEventListener("focusout", (event) => {
    if (event.relatedTarget instanceof Node && toast.contains(event.relatedTarget)) return;
    // While it is told, the focus still counts as inside.
    queueMicrotask(resume);
  });
  resume();
  return toast;
}
