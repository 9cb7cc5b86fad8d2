/*
 * Puts a button and a list of options next to a native select and keeps them in step with it.
 * State flows one way: `sync` copies the select's options, value, name and disabled state into the
 * shell, and a choice in the list is written to the select first, then copied back and announced
 * as a change. Shells are found by their select, so enhancing one twice only syncs it. At most one
 * list is open at a time, and an observer on the body enhances selects that are added later.
 */
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import { writeWords } from "./directed-lines.ts";
import { el, icon } from "./dom.ts";
import { openPopover, type Popover, walkWithKeys } from "./popover.ts";

/**
 * A styled list over a native select, which stays the one source of its value and of its change events. Only
 * selects of the class `settings-select` get one.
 */
interface Shell {
  select: HTMLSelectElement;
  wrapper: HTMLElement;
  button: HTMLButtonElement;
  label: HTMLElement;
  menu: HTMLElement;
  /**
   * Null while the list is closed. `open` sets it, and the popover's `onClose` clears it.
   */
  popover: Popover | null;
}

/**
 * Weak, so that this map alone does not keep a removed select in memory.
 */
const shells = new WeakMap<HTMLSelectElement, Shell>();
const ENABLED_OPTION = ".tovix-select-option:not(:disabled)";
/**
 * Setting a select's `value` property changes no attribute, so the observer misses it; that is
 * what `syncCustomSelect` is for.
 */
const WATCHED = ["disabled", "label", "selected", "title", "value"];
let openShell: Shell | null = null;
let isWatchingPage = false;
let nextListId = 1;

/**
 * An empty text falls through to the next source: an option with the value `l` and neither text
 * nor label shows as `l`.
 */
const optionText = (option: HTMLOptionElement | undefined): string =>
  option?.textContent?.trim() || option?.label || option?.value || "";

/**
 * When nothing is selected, the option marked so in the markup stands in, then the first. It is
 * undefined only for a select without options.
 */
function selectedOption(select: HTMLSelectElement): HTMLOptionElement | undefined {
  const options = [...select.options];
  return select.selectedOptions[0] ?? options.find((option) => option.hasAttribute("selected")) ?? options[0];
}

function close(shell: Shell): void {
  shell.popover?.close();
}

function sync(shell: Shell): void {
  const { select, button, label, menu, wrapper } = shell;
  const selected = selectedOption(select);
  const text = optionText(selected);
  writeWords(label, text);
  // The option's own title goes first, then the select's; the text comes last, so that a shortened
  // label can be read in full.
  button.title = selected?.title || select.title || text;
  button.disabled = select.disabled;
  wrapper.classList.toggle("is-disabled", select.disabled);
  const name = select.getAttribute("aria-label") ?? select.labels?.[0]?.textContent?.trim();
  button.ariaLabel = name || null;
  menu.ariaLabel = name || null;
  // A full set is built each time and compared. `isEqualNode` looks at attributes and content, not
  // at listeners, but the old buttons' listeners still fit, since `data-value` is compared too.
  const options = [...select.options].map((option) => optionButton(shell, option, option === selected));
  // An open list that is built again for nothing would lose the focus, or a click.
  const isSame =
    options.length === menu.children.length &&
    options.every((option, index) => option.isEqualNode(menu.children.item(index)));
  if (!isSame) menu.replaceChildren(...options);
  if (select.disabled) close(shell);
}

function optionButton(shell: Shell, option: HTMLOptionElement, isSelected: boolean): HTMLElement {
  const text = optionText(option);
  const button = el("button", "tovix-select-option", {
    type: "button",
    role: "option",
    tabindex: -1,
    "data-value": option.value,
    "aria-selected": isSelected,
    title: option.title || text,
    onClick: () => choose(shell, option.value),
  });
  button.disabled = option.disabled;
  button.append(el("span", "tovix-select-option-label", { dir: "auto", textContent: text }));
  return button;
}

function choose(shell: Shell, value: string): void {
  const { select, button } = shell;
  // The select may have been disabled since the list was opened.
  if (select.disabled) return;
  select.value = value;
  close(shell);
  sync(shell);
  // Setting a value by code fires nothing, so the event is sent by hand. By then the list is
  // closed and the label up to date, so listeners find all in its new state.
  select.dispatchEvent(new Event("change", { bubbles: true }));
  button.focus({ preventScroll: true });
}

function open(shell: Shell): void {
  const { select, button, menu, wrapper } = shell;
  if (select.disabled || shell.popover) return;
  // Comes before opening, since a value set by code may not have reached the list yet.
  sync(shell);
  // Has to come before the next line, or it would find this shell in place of the one still open.
  if (openShell) close(openShell);
  openShell = shell;
  wrapper.classList.add("is-open");
  shell.popover = openPopover({
    anchor: button,
    element: menu,
    matchWidth: true,
    onClose: () => {
      shell.popover = null;
      wrapper.classList.remove("is-open");
      if (openShell === shell) openShell = null;
    },
  });
  const options = [...menu.querySelectorAll<HTMLElement>(".tovix-select-option")];
  const current = options.find((option) => option.dataset.value === select.value);
  const marked = options.find((option) => option.getAttribute("aria-selected") === "true");
  // With a value that matches no option, the one that `sync` has marked gets the focus, else the
  // first.
  (current ?? marked ?? options[0])?.focus({ preventScroll: true });
  (current ?? marked)?.scrollIntoView({ block: "nearest" });
}

function enhanceSelect(select: HTMLSelectElement): void {
  const existing = shells.get(select);
  if (existing) {
    sync(existing);
    return;
  }
  const menuId = `select-list-${nextListId++}`;
  const button = el("button", "tovix-select-button", {
    type: "button",
    role: "combobox",
    id: select.id ? `${select.id}CustomButton` : undefined,
    "aria-haspopup": "listbox",
    "aria-expanded": "false",
    "aria-controls": menuId,
  });
  const label = el("span", "tovix-select-label", { dir: "auto" });
  const menu = el("div", "tovix-select-menu", { id: menuId, role: "listbox" });
  menu.hidden = true;
  const wrapper = el("span", "tovix-select");
  button.append(label, icon(chevron));
  wrapper.append(button, menu);
  select.after(wrapper);
  select.classList.add("tovix-select-source");
  // Tab and screen readers are to meet the button only, not the same control twice.
  select.tabIndex = -1;
  select.setAttribute("aria-hidden", "true");

  const shell: Shell = { select, wrapper, button, label, menu, popover: null };
  shells.set(select, shell);
  bindShell(shell);
  sync(shell);
}

function bindShell(shell: Shell): void {
  const { select, button, menu } = shell;
  button.addEventListener("click", (event) => {
    event.preventDefault();
    if (shell.popover) close(shell);
    else open(shell);
  });
  button.addEventListener("keydown", (event) => {
    if (!["ArrowDown", "ArrowUp", "Enter", " "].includes(event.key)) return;
    // Keeps the arrows from scrolling the page, and Enter from also clicking the button, whose
    // click toggles the list.
    event.preventDefault();
    open(shell);
  });
  walkWithKeys(menu, ENABLED_OPTION);
  menu.addEventListener("keydown", (event) => {
    const option = event.target instanceof Element ? event.target.closest<HTMLElement>(ENABLED_OPTION) : null;
    // The key is not held back, so the focus moves on as usual.
    if (event.key === "Tab") close(shell);
    if ((event.key !== "Enter" && event.key !== " ") || !option) return;
    // Without this the key would also click the option, and one choice would send two change
    // events.
    event.preventDefault();
    choose(shell, option.dataset.value ?? "");
  });
  select.addEventListener("change", () => sync(shell));
  // A click on the select's label focuses the select, which passes that on.
  select.addEventListener("focus", () => button.focus());
  // `sync` writes only to the shell, which stands outside the select, so it does not set off this
  // observer again.
  new MutationObserver(() => sync(shell)).observe(select, {
    attributes: true,
    attributeFilter: WATCHED,
    characterData: true,
    childList: true,
    subtree: true,
  });
}

/**
 * `querySelectorAll` leaves out the root itself, which is the select when one is added on its own.
 */
function selectsIn(root: ParentNode): HTMLSelectElement[] {
  const inside = [...root.querySelectorAll<HTMLSelectElement>("select.settings-select")];
  return root instanceof HTMLSelectElement && root.matches(".settings-select") ? [root, ...inside] : inside;
}

export function enhanceCustomSelects(root: ParentNode = document): void {
  selectsIn(root).forEach(enhanceSelect);
}

/** Brings every list inside the root up to date, after a change of language for instance. */
export function syncCustomSelects(root: ParentNode = document): void {
  for (const select of selectsIn(root)) syncCustomSelect(select);
}

/** Call it after code has set a select's value: that tells nobody. */
export function syncCustomSelect(select: HTMLSelectElement): void {
  const shell = shells.get(select);
  if (shell) sync(shell);
}

/** Gives every fitting select its list, those included that are added later. */
export function initCustomSelects(): void {
  enhanceCustomSelects();
  if (isWatchingPage) return;
  isWatchingPage = true;
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) {
      // Only the top of an added tree is reported, so each one is searched for selects inside it.
      // Text nodes are passed over.
      for (const node of addedNodes) if (node instanceof HTMLElement) enhanceCustomSelects(node);
    }
  }).observe(document.body, { childList: true, subtree: true });
}
