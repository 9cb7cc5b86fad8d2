/*
 * Turns one scene into the lit-html content of the switcher and keeps no state but a cache of time
 * formatters. An offer with a query becomes groups of results, one without a query becomes
 * workspace cards above recent conversations, and one without any workspace becomes a message with
 * an add button. Whatever can be picked is drawn by button(), which gives it the id, highlight and
 * click handler that the arrow keys and the pointer rely on.
 */
import { html, nothing } from "lit-html";
import { classMap } from "lit-html/directives/class-map.js";
import { drawWords, getLocale, isolated, type ProjectSummary, store, t } from "../../base/index.ts";
import { type RelativeTime, relativeTimeValue, sessionRelativeValue } from "../search-model.ts";
import { markWords } from "../search-said.ts";
import type { SessionStatus } from "../surroundings.ts";
import type { Offer, Target } from "./targets.ts";

/**
 * Has no prefix, unlike the keys of targets, so it cannot be taken for one of them.
 */
export const ADD_KEY = "add";

export interface SwitcherScene {
  readonly offer: Offer;
  /** Highlighted by the arrow keys, while the focus stays in the search field. */
  readonly activeKey: string | null;
  readonly isPending: boolean;
  statusOf(sessionId: string): SessionStatus;
  activate(key: string): void;
}

/**
 * The search field's aria-activedescendant and the scrolling to a highlighted target use this id
 * too, so all must build it here. A conversation found both by title and by its words gets two
 * ids, as its keys begin with "session:" and "said:".
 */
export const targetId = (key: string): string => `workspace-switcher-target-${key}`;

/**
 * An empty name falls back to the substitute text too, because of || in place of ??.
 */
const nameOf = (project: ProjectSummary) => project.name || t("workspaceCenter.untitledWorkspace");
const titleOf = ({ session }: Target) =>
  session ? session.title || t("workspaceCenter.untitledSession") : t("workspaceCenter.noSessions");
/**
 * The bdi element keeps a name written from right to left from reordering the text around it.
 */
const line = (className: string, text: string) =>
  html`<span class=${className}><bdi>${drawWords(text)}</bdi></span>`;

export function switcherContent(scene: SwitcherScene) {
  const { offer } = scene;
  // The query is checked first, so a search without any workspace ends in the message for no
  // results and not in the add button.
  if (offer.query) return searchResults(scene);
  if (!offer.selected) {
    const label = t("sidebar.addWorkspace");
    return html`<p class="workspace-switcher-empty-message">${t("workspaceCenter.empty")}</p>
      ${button(scene, ADD_KEY, "workspace-switcher-empty-action", label, label)}`;
  }
  const heading = t("workspaceCenter.recentSessions", { name: isolated(nameOf(offer.selected)) });
  return html`
    <div class="workspace-switcher-grid">${offer.workspaces.map((target) => card(scene, target))}</div>
    <section class="workspace-switcher-recent-panel">
      <h3 class="workspace-switcher-recent-title">${heading}</h3>
      ${offer.sessions.map((target) => sessionRow(scene, target))}
      ${offer.sessions.length ? nothing : html`<p class="workspace-switcher-no-sessions">${t("workspaceCenter.noSessions")}</p>`}
    </section>`;
}

function searchResults(scene: SwitcherScene) {
  const { workspaces, sessions, said, leftOut } = scene.offer;
  // leftOut needs no check here: it is above zero only when the list of sessions is full. The
  // message also shows while said hits are still being read, and gives way when they come.
  if (workspaces.length + sessions.length + said.length === 0)
    return html`<p class="workspace-switcher-no-results" role="status">${t("workspaceCenter.noResults")}</p>`;
  // The heading is a key for t(), not a finished text. A group without rows draws nothing, heading
  // included.
  const group = (heading: string, rows: readonly unknown[]) =>
    rows.length
      ? html`<section class="workspace-switcher-search-group">
          <h3 class="workspace-switcher-result-heading">${t(heading)}</h3>${rows}
        </section>`
      : nothing;
  return html`<div class="workspace-switcher-results">
    ${group(
      "workspaceCenter.workspaces",
      workspaces.map((target) => workspaceRow(scene, target)),
    )}
    ${group(
      "workspaceCenter.sessions",
      sessions.map((target) => sessionRow(scene, target)),
    )}
    ${group(
      "workspaceCenter.said",
      said.map((target) => saidRow(scene, target)),
    )}
    ${leftOut ? html`<p class="workspace-switcher-no-sessions">${t("workspaceCenter.more", { count: leftOut })}</p>` : nothing}
  </div>`;
}

function card(scene: SwitcherScene, target: Target) {
  const name = nameOf(target.project);
  const content = html`${line("workspace-switcher-card-name", name)}
    ${line("workspace-switcher-card-session", titleOf(target))} ${meta(scene, target)}`;
  return button(scene, target.key, "workspace-switcher-card", name, content);
}

function workspaceRow(scene: SwitcherScene, target: Target) {
  const name = nameOf(target.project);
  const content = html`${line("workspace-switcher-result-primary", name)}
    ${line("workspace-switcher-result-secondary", titleOf(target))}`;
  return button(scene, target.key, "workspace-switcher-search-result", name, content);
}

/**
 * The workspace is named only in search results, where rows come from many; the recent list
 * already has it in its heading.
 */
function sessionRow(scene: SwitcherScene, target: Target) {
  const content = html`${line("workspace-switcher-session-title", titleOf(target))}
    ${scene.offer.query ? line("workspace-switcher-result-workspace", nameOf(target.project)) : nothing}
    ${meta(scene, target)}`;
  return button(scene, target.key, "workspace-switcher-session-row", titleOf(target), content);
}

/**
 * The time shown is that of the line found, not of the conversation's last use.
 */
function saidRow(scene: SwitcherScene, target: Target) {
  const content = html`${line("workspace-switcher-session-title", titleOf(target))}
    <span class="workspace-switcher-said"><bdi>${markWords(target.said?.line ?? "", scene.offer.query)}</bdi></span>
    <span class="workspace-switcher-said-when">${inWords(relativeTimeValue(target.said?.createdAt))}</span>`;
  return button(scene, target.key, "workspace-switcher-session-row", titleOf(target), content);
}

/**
 * While a switch is pending, disabled stops clicks in the browser itself. aria-current can match
 * the key of a workspace only, so a conversation's row never carries it, and opening the switcher
 * scrolls to the card that does.
 */
function button(scene: SwitcherScene, key: string, className: string, title: string, content: unknown) {
  const classes = {
    "workspace-switcher-target": true,
    [className]: true,
    "is-keyboard-active": key === scene.activeKey,
  };
  return html`<button type="button" id=${targetId(key)} class=${classMap(classes)} title=${title}
    data-target-key=${key} aria-current=${key === `workspace:${store.get("activeProjectId")}` ? "true" : nothing}
    ?disabled=${scene.isPending} @click=${() => scene.activate(key)}>${content}</button>`;
}

/**
 * A workspace without a conversation counts as idle and shows an empty time.
 */
function meta({ statusOf }: SwitcherScene, { session }: Target) {
  const status = session ? statusName(statusOf(session.id)) : "idle";
  return html`<span class="workspace-switcher-meta">
    <span>${inWords(session && sessionRelativeValue(session))}</span>
    <span class="workspace-switcher-session-status is-${status}" data-status=${status}
      >${t(`workspaceCenter.status.${status}`)}</span>
  </span>`;
}

/**
 * The first that applies wins: asking, then running, then attention, then idle. With asking and
 * running both true the result is "asking"; with running false and nothing else it is "idle". The
 * word becomes part of a class name and of a text key, so a new status needs both.
 */
function statusName({ asking, running, attention }: SessionStatus): string {
  if (asking) return "asking";
  return running ? "running" : (attention ?? "idle");
}

/** By locale: making one takes longer than drawing its row. */
const formatters = new Map<string, Intl.RelativeTimeFormat>();

/**
 * Null gives an empty text. With numeric "auto", a value of -1 day reads "yesterday" in English
 * instead of "1 day ago".
 */
function inWords(time: RelativeTime | null): string {
  const formatter =
    formatters.get(getLocale()) ?? new Intl.RelativeTimeFormat(getLocale(), { numeric: "auto" });
  formatters.set(getLocale(), formatter);
  return time ? formatter.format(time.value, time.unit) : "";
}
