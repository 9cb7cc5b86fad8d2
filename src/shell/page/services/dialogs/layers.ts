import { render, type TemplateResult } from "lit-html";
import { dialogStyles } from "./styles.ts";

/** One dialog on the stack. Only the topmost one takes the keyboard. */
export interface Layer {
  render(content: TemplateResult): void;
  find<Found extends HTMLElement>(selector: string): Found | null;
  /** Takes the dialog away and gives the focus back to where it was. */
  close(): void;
}

export interface LayerOptions {
  className: string;
  role: "dialog" | "alertdialog";
  /** Escape, for the topmost layer only. */
  onEscape(): void;
  /** Enter while no control has the focus. */
  onEnter?(): void;
}

/** The shell's dialogs, above everything that the page shows. */
export class DialogLayers {
  readonly #stack: LayerOptions[] = [];
  readonly #sheet = new CSSStyleSheet();

  constructor() {
    this.#sheet.replaceSync(dialogStyles);
    // First in line, so that one Escape never closes a layer of the application as well.
    window.addEventListener("keydown", (event) => this.#takeEscape(event), { capture: true });
  }

  open(options: LayerOptions): Layer {
    const returnFocusTo = focusedElement();
    const { host, root } = this.#createHost();
    const element = document.createElement("dialog");
    element.className = options.className;
    element.classList.toggle("nested", this.#stack.length > 0);
    element.setAttribute("role", options.role);
    element.setAttribute("aria-labelledby", "title");
    element.setAttribute("aria-describedby", "detail");
    // A click beside the controls must not send the focus, and with it the keys, to the page behind.
    element.tabIndex = -1;
    element.addEventListener("keydown", (event) => {
      keepFocusInside(event, element);
      if (event.key === "Enter" && event.target === element) options.onEnter?.();
    });
    // The browser's own ways to close a dialog end as an Escape that the layer decides about.
    element.addEventListener("cancel", (event) => {
      event.preventDefault();
      options.onEscape();
    });
    root.append(element);
    this.#stack.push(options);

    return {
      render(content) {
        render(content, element);
        if (!element.open) element.showModal();
      },
      find: (selector) => element.querySelector(selector),
      close: () => {
        this.#stack.splice(this.#stack.indexOf(options), 1);
        element.close();
        host.remove();
        // The browser has given the focus back already, but a text field then has no caret, and keys get lost.
        returnFocusTo?.blur();
        returnFocusTo?.focus({ preventScroll: true });
      },
    };
  }

  /** Each dialog has a shadow root of its own, so that the ids in one never name a part of another. */
  #createHost(): { host: HTMLElement; root: ShadowRoot } {
    const page = document.documentElement;
    const scheme = getComputedStyle(page).colorScheme;
    const host = document.createElement("div");
    host.className = "shell-dialog";
    host.style.colorScheme = scheme === "normal" ? "light dark" : scheme;
    host.lang = page.lang;
    host.dir = /^ar\b/i.test(page.lang) ? "rtl" : "ltr";
    // The application's shortcuts must not act behind an open dialog.
    for (const type of ["keydown", "keyup", "keypress"]) {
      host.addEventListener(type, (event) => event.stopPropagation());
    }
    // An Enter that is still held down from before must not answer what has just appeared.
    host.addEventListener("keydown", ignoreHeldEnter, { capture: true });
    const root = host.attachShadow({ mode: "open" });
    root.adoptedStyleSheets = [this.#sheet];
    // Outside the body, which belongs to the application.
    page.append(host);
    return { host, root };
  }

  #takeEscape(event: KeyboardEvent): void {
    const top = this.#stack.at(-1);
    // An Escape that belongs to an input method only ends its composition.
    if (event.key !== "Escape" || !top || event.isComposing) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    top.onEscape();
  }
}

function ignoreHeldEnter(event: KeyboardEvent): void {
  if (event.key !== "Enter" || !event.repeat) return;
  event.preventDefault();
  event.stopPropagation();
}

function focusedElement(): HTMLElement | null {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused instanceof HTMLElement ? focused : null;
}

/** A modal dialog alone would let Tab wander off into the browser's own controls. */
function keepFocusInside(event: KeyboardEvent, dialog: HTMLDialogElement): void {
  if (event.key !== "Tab") return;
  const stops = [...dialog.querySelectorAll<HTMLElement>("button, input, select, [tabindex]")].filter(
    (stop) => stop.tabIndex >= 0 && !stop.matches(":disabled") && stop.checkVisibility(),
  );
  const focused = (dialog.getRootNode() as ShadowRoot).activeElement;
  const edge = event.shiftKey ? stops[0] : stops.at(-1);
  if (focused !== edge && focused !== dialog) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}
