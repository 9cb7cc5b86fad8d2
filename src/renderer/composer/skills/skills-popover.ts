/*
 * Binds the composer's skills button to a popover in which the skills of the active conversation
 * are ticked on and off. One `ConversationSkills` is bound at a time; another active conversation
 * closes the popover and replaces the object, and each one is handed `redraw` as its callback.
 * `redraw` brings the button up to date and goes on to the lit-html template only while the
 * popover is open. Changes made in the template go to the bound object, not to the DOM.
 */
import "./skills-popover.css";
import { html, nothing, render } from "lit-html";
import { live } from "lit-html/directives/live.js";
import cross from "lucide-static/icons/x.svg?raw";
import {
  $,
  drawIcon,
  el,
  onLocaleChange,
  openPopover,
  type Popover,
  pageElement,
  renderSkillTree,
  store,
  t,
} from "../../base/index.ts";
import { ConversationSkills, type SessionSkill } from "./conversation-skills.ts";

/** The choice of skills for the conversation on screen. Answers how to read them anew. */
export function initSessionSkills(): () => void {
  const button = $("sessionSkillsBtn");
  // Without such a button nothing is wired, and the caller still gets a function that it can call
  // to no effect.
  if (!(button instanceof HTMLButtonElement)) return () => undefined;
  const element = pageElement("sessionSkillsPopover", HTMLElement);
  const label = el("span", "composer-skill-btn-label");
  button.append(label);
  button.setAttribute("aria-haspopup", "dialog");
  button.setAttribute("aria-expanded", "false");
  button.hidden = false;
  element.role = "dialog";
  element.tabIndex = -1;
  element.setAttribute("aria-labelledby", "sessionSkillsTitle");

  let popover: Popover | null = null;
  const close = () => popover?.close();
  // Reads `bound` at each call, so after a change of conversation the same closure draws the new
  // one.
  const drawContent = () => render(drawPopover(bound, { redraw, close }), element);
  const redraw = () => {
    // Undefined until the skills are there and 0 when none is enabled; both leave the bare label.
    // Three enabled out of five add "(3)".
    const count = bound.stored?.skills.filter(bound.isEnabled).length;
    label.textContent = count ? `${t("composer.skills")} (${count})` : t("composer.skills");
    button.title = t("composer.sessionSkills");
    button.disabled = !bound.sessionId;
    // A closed popover is left stale, since a click draws it before opening. An open one is placed
    // again after drawing, because its size may have changed.
    if (!popover?.isOpen) return;
    drawContent();
    popover.place();
  };
  // The constructor must not call `redraw` synchronously: `redraw` reads `bound`, which has no
  // value until this statement is done.
  let bound = new ConversationSkills(store.get("activeSessionId"), redraw);
  const refreshSessionSkillsUi = () => {
    redraw();
    void bound.load();
  };

  button.addEventListener("click", () => {
    if (popover?.isOpen) return close();
    // Drawn directly, as `redraw` would stop at its check for an open popover. What is known
    // already shows at once, while the load below asks anew.
    drawContent();
    popover = openPopover({ anchor: button, element, side: "above" });
    element.focus();
    void bound.load();
  });
  store.on("activeSessionId", (sessionId) => {
    // Setting the same conversation again keeps its object and leaves an open popover alone.
    if (sessionId === bound.sessionId) return;
    close();
    bound = new ConversationSkills(sessionId, redraw);
    refreshSessionSkillsUi();
  });
  // A turn may have brought a skill: one that it learned, or the one for learning.
  store.on("isBusy", (isBusy) => (isBusy ? redraw() : refreshSessionSkillsUi()));
  onLocaleChange(refreshSessionSkillsUi);
  refreshSessionSkillsUi();
  return refreshSessionSkillsUi;
}

function drawPopover(bound: ConversationSkills, { redraw, close }: { redraw(): void; close(): void }) {
  const disabled = store.get("isBusy");
  // `isEnabled` is called without its object, here and in `redraw`, so it must not rely on `this`.
  // `setEnabled` is bound explicitly further down.
  const { stored, isEnabled } = bound;
  // A click ticks the box by itself. `live` compares with the box as it stands, not with the value
  // drawn last, so a redraw puts it back if the change did not hold.
  const renderRow = (skill: SessionSkill) =>
    html`<label class="skills-tree-row" data-skill-id=${skill.id} title=${skill.description || nothing}>
      <input type="checkbox" .checked=${live(isEnabled(skill))} ?disabled=${disabled}
        @change=${() => bound.setEnabled([skill], !isEnabled(skill))} />
      <bdi class="skills-tree-row-name">${skill.name || skill.id}</bdi>
      ${skill.globallyEnabled ? nothing : html`<span class="skills-tree-row-badge">${t("skills.globalOff")}</span>`}
    </label>`;
  const action = (id: string, key: string, run: () => unknown) =>
    html`<button id=${id} type="button" class="btn" ?disabled=${disabled || !stored} @click=${run}>${t(key)}</button>`;
  const setAll = (enabled: boolean) => () => bound.setEnabled(stored?.skills ?? [], enabled);
  const groupSelect = { isEnabled, disabled, onToggle: bound.setEnabled.bind(bound) };
  const hint = disabled ? "toast.sessionSkillsBusy" : "composer.sessionSkillsHint";

  // A failed read takes the place of either hint, even during a turn. The list becomes a tab stop
  // while busy, as its disabled checkboxes cannot take the focus.
  return html`<div class="session-skills-bar">
      <h2 id="sessionSkillsTitle">${t("composer.sessionSkills")}</h2>
      <button id="sessionSkillsPopoverClose" type="button" class="icon-btn" title=${t("composer.close")}
        aria-label=${t("composer.close")} @click=${close}>${drawIcon(cross)}</button>
    </div>
    <p class="session-skills-note" role="status">${t(bound.hasFailed ? "composer.sessionSkillsUnread" : hint)}</p>
    <div id="sessionSkillsPopoverList" tabindex=${disabled ? 0 : nothing}>
      ${renderSkillTree(bound.groups, { renderRow, redraw, groupSelect })}
    </div>
    <div class="session-skills-bar is-foot">
      ${action("sessionSkillsSelectAllBtn", "composer.sessionSkillsSelectAll", setAll(true))}
      ${action("sessionSkillsDeselectAllBtn", "composer.sessionSkillsDeselectAll", setAll(false))}
      ${stored?.customized ? action("sessionSkillsResetBtn", "composer.resetSkills", () => bound.reset()) : nothing}
    </div>`;
}
