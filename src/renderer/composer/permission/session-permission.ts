/*
 * Fills a hidden select with the permission modes of the active conversation and mirrors it in a
 * button with a popover menu. The select holds the state: a read rebuilds its options, and a sync
 * then copies them to the button and menu. A choice in the menu travels the other way, as a change
 * event on the select, whose listener stores it and reads again. Opening the menu also starts a
 * read, so the list may be redrawn while it is open.
 */
import shield from "lucide-static/icons/shield.svg?raw";
import type { SessionPermission } from "../../../shared/channels/index.ts";
import {
  client,
  createLatest,
  el,
  icon,
  onConversationChange,
  onLocaleChange,
  openPopover,
  type Popover,
  pageElement,
  store,
  t,
  tPermission,
  tPermissionDesc,
  walkWithKeys,
} from "../../base/index.ts";
import { changeSessionPermission, withdrawPermissions } from "./change-mode.ts";

/** Stands among the modes, and is none. */
const ASK_AGAIN = "ask-again";

/**
 * How freely the agent may act in the conversation on screen: a native select, which holds the value and tells of
 * its changes, behind a button with a menu. Answers how to read the mode anew.
 */
export function initSessionPermission(refreshStateLight: () => Promise<unknown>): () => Promise<void> {
  const select = pageElement("sessionPermissionModeSelect", HTMLSelectElement);
  // A card may have been answered since, for the whole conversation.
  const control = wireSessionPermissionMenu(select, () => void refresh());
  const reads = createLatest();

  const refresh = async () => {
    const isCurrent = reads.begin();
    const sessionId = store.get("activeSessionId");
    const answer = sessionId ? await client.getSessionPermission(sessionId) : null;
    // Reads can overlap, for instance when the conversation changes while one is under way. Only
    // the latest may fill the select, or the modes of another conversation could appear.
    if (!isCurrent()) return;
    select.disabled = !sessionId;
    // A refused read leaves the select empty, and the button then falls back to its general name.
    // Without a conversation there is one placeholder option, and the select is disabled.
    select.replaceChildren(...(answer ? (answer.ok ? optionsOf(answer) : []) : [noSession()]));
    select.title = answer?.ok ? hintOf(answer) : "";
    control.sync();
  };
  select.addEventListener("change", async () => {
    control.sync();
    // Asking again withdraws permissions and is not stored as a mode. Either way the read below
    // follows, which also moves the select off this entry.
    if (select.value === ASK_AGAIN) await withdrawPermissions();
    else if (await changeSessionPermission(select.value || "inherit")) await refreshStateLight();
    // The select never shows a mode that was not stored.
    await refresh();
  });
  // What an open menu offers belongs to the conversation that was left.
  onConversationChange(control.close);
  onLocaleChange(() => void refresh());
  control.sync();
  return refresh;
}

const noSession = () => new Option(t("settings.sessionPermissionNoSession"), "inherit", true, true);

/**
 * A mode id that is missing from the list is shown as its own label.
 */
function labelOf({ modes }: SessionPermission, id: string): string {
  return tPermission(modes.find((mode) => mode.id === id) ?? { id, label: id });
}

function hintOf(permission: SessionPermission): string {
  const key = permission.inherited ? "sessionPermissionInheritedHint" : "sessionPermissionOverrideHint";
  return t(`settings.${key}`, { label: labelOf(permission, permission.effectiveModeId) });
}

function optionsOf(permission: SessionPermission): HTMLOptionElement[] {
  const { inherited, modeId, globalModeId, modes, hasGrants } = permission;
  const label = labelOf(permission, globalModeId);
  const inherit = new Option(
    t("settings.sessionPermissionInheritOption", { label }),
    "inherit",
    inherited,
    inherited,
  );
  inherit.title = t("settings.sessionPermissionInheritedHint", { label });
  const askAgain = new Option(t("permission.askAgain"), ASK_AGAIN);
  askAgain.title = t("permission.askAgainHint");
  return [
    inherit,
    ...modes.map((mode) => {
      // While the mode is inherited no row of the list is chosen, even if its id equals modeId:
      // only the first option is. With modeId "x" and inherited false, row "x" is chosen instead.
      const isChosen = !inherited && mode.id === modeId;
      const option = new Option(tPermission(mode), mode.id, isChosen, isChosen);
      option.title = tPermissionDesc(mode);
      return option;
    }),
    ...(hasGrants ? [askAgain] : []),
  ];
}

function wireSessionPermissionMenu(select: HTMLSelectElement, onOpen: () => void) {
  const wrap = el("div", "permission-mode-wrap");
  const button = el("button", "btn permission-mode-button", {
    id: "sessionPermissionModeButton",
    type: "button",
    "aria-haspopup": "listbox",
    "aria-expanded": "false",
    "aria-controls": "sessionPermissionModeMenu",
  });
  const label = el("span", "permission-mode-label");
  const menu = el("div", "permission-mode-menu", { id: "sessionPermissionModeMenu", role: "listbox" });
  menu.hidden = true;
  button.append(icon(shield), label);
  select.before(wrap);
  wrap.append(select, button, menu);
  select.hidden = true;
  select.tabIndex = -1;

  // Null while the menu is closed. Only onClose resets it, so every way of closing ends in the
  // same state.
  let popover: Popover | null = null;
  const closeSessionPermissionMenu = () => popover?.close();
  const chooseSessionPermissionMode = (value: string) => {
    if (select.disabled) return;
    closeSessionPermissionMenu();
    select.value = value || "inherit";
    // Setting the value from code fires no change event, so the listener that stores the mode has
    // to be told by hand.
    select.dispatchEvent(new Event("change", { bubbles: true }));
  };
  const syncSessionPermissionMenu = () => {
    const name = t("settings.sessionPermissionSelect");
    const chosen = select.selectedOptions[0] ?? select.options[0];
    label.textContent = chosen?.text || name;
    button.title = `${t("settings.sessionPermissionTitle")}: ${select.title || label.textContent}`;
    button.disabled = select.disabled;
    for (const part of [select, menu]) part.setAttribute("aria-label", name);
    button.setAttribute("aria-label", `${name}: ${label.textContent}`);
    const focused = menu.contains(document.activeElement) ? document.activeElement : null;
    // Redrawing removes the focused row, so its position is kept: with the second of four rows
    // focused, at is 1 and the new second row gets the focus. At -1, or past the end of a shorter
    // list, nothing is focused.
    const at = focused ? [...menu.children].indexOf(focused) : -1;
    menu.replaceChildren(
      ...[...select.options].map((option) =>
        drawOption(option, option === chosen, chooseSessionPermissionMode),
      ),
    );
    // One more option would stand below its edge.
    popover?.place();
    menu.querySelectorAll("button")[at]?.focus();
    if (select.disabled) closeSessionPermissionMenu();
  };
  // A click passes nothing and toggles. The arrow keys pass true, which opens a closed menu and
  // leaves an open one alone.
  const toggleSessionPermissionMenu = (isOpen = popover === null) => {
    if (!isOpen) closeSessionPermissionMenu();
    if (!isOpen || select.disabled || popover) return;
    // The rows must be drawn before the popover opens, since the focus goes to one of them right
    // after.
    syncSessionPermissionMenu();
    wrap.classList.add("is-open");
    popover = openPopover({
      anchor: button,
      element: menu,
      side: "above",
      onClose: () => {
        popover = null;
        wrap.classList.remove("is-open");
      },
    });
    (menu.querySelector<HTMLElement>("[aria-selected=true]") ?? menu.querySelector("button"))?.focus();
    // The menu opens at once with what was last read. The fresh answer redraws it later, and the
    // sync keeps the focus in place.
    onOpen();
  };

  button.addEventListener("click", () => toggleSessionPermissionMenu());
  button.addEventListener("keydown", (event) => {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    toggleSessionPermissionMenu(true);
  });
  walkWithKeys(menu, ".permission-mode-option");
  // The default is not prevented, so Tab still moves the focus on while the menu closes.
  menu.addEventListener("keydown", (event) => event.key === "Tab" && closeSessionPermissionMenu());
  return { sync: syncSessionPermissionMenu, close: closeSessionPermissionMenu };
}

function drawOption(
  { value, text, title }: HTMLOptionElement,
  isChosen: boolean,
  choose: (value: string) => void,
): HTMLElement {
  // The chosen row is marked by aria-selected, which is also how the opening menu finds the row to
  // focus.
  const option = el("button", "permission-mode-option", {
    type: "button",
    role: "option",
    tabindex: -1,
    "data-value": value,
    "aria-selected": isChosen,
    onClick: () => choose(value),
  });
  option.append(
    el("span", "permission-mode-name", { textContent: text || value }),
    el("span", "permission-mode-desc", { textContent: title }),
  );
  return option;
}
