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
}

/** The shell's dialogs, in a shadow root of their own above everything that the page shows. */
export class DialogLayers {
  readonly #host = document.createElement("div");
  readonly #root = this.#host.attachShadow({ mode: "open" });
  readonly #stack: LayerOptions[] = [];

  constructor() {
    this.#host.id = "shell-dialogs";
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(dialogStyles);
    this.#root.adoptedStyleSheets = [sheet];
    // First in line, so that one Escape never closes a layer of the application as well.
    window.addEventListener("keydown", (event) => this.#takeEscape(event), { capture: true });
    // The application's shortcuts must not act behind an open dialog.
    for (const type of ["keydown", "keyup", "keypress"]) {
      this.#host.addEventListener(type, (event) => event.stopPropagation());
    }
  }

  open(options: LayerOptions): Layer {
    const returnFocusTo = focusedElement();
    const element = document.createElement("dialog");
    element.className = options.className;
    element.setAttribute("role", options.role);
    element.setAttribute("aria-labelledby", "title");
    element.addEventListener("keydown", (event) => keepFocusInside(event, element));
    // The browser's own ways to close a dialog end as an Escape that the layer decides about.
    element.addEventListener("cancel", (event) => {
      event.preventDefault();
      options.onEscape();
    });
    this.#adoptLookOfPage();
    this.#root.append(element);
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
        element.remove();
        if (this.#stack.length === 0) this.#host.remove();
        returnFocusTo?.focus({ preventScroll: true });
      },
    };
  }

  #takeEscape(event: KeyboardEvent): void {
    const top = this.#stack.at(-1);
    // An Escape that belongs to an input method only ends its composition.
    if (event.key !== "Escape" || !top || event.isComposing) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    top.onEscape();
  }

  #adoptLookOfPage(): void {
    const page = document.documentElement;
    const scheme = getComputedStyle(page).colorScheme;
    this.#host.style.colorScheme = scheme === "normal" ? "light dark" : scheme;
    this.#host.lang = page.lang;
    this.#host.dir = /^ar\b/i.test(page.lang) ? "rtl" : "ltr";
    // Outside the body, which belongs to the application.
    if (!this.#host.isConnected) page.append(this.#host);
  }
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
  const edge = event.shiftKey ? stops[0] : stops.at(-1);
  const root = dialog.getRootNode() as ShadowRoot;
  if (root.activeElement !== edge) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}
