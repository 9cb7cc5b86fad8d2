import { el, scrollToBottom, t } from "../../base/index.ts";
import { scrollPanelToElement } from "../scroll-to-element.ts";
import {
  buildMinimapModel,
  computeActiveIndex,
  isAtEnd,
  type MinimapEntry,
  type MinimapItem,
} from "./model.ts";
import { createRail, type Rail } from "./rail.ts";

export * from "./model.ts";

/**
 * A narrow rail beside a conversation with a rib for each question and a last one for its end. It is an extra:
 * whatever fails removes it, and the conversation goes on without.
 */

const MIN_RIBS = 4;
/** What stays free around the active rib in a column that scrolls. */
const COLUMN_MARGIN = 8;

export interface MinimapOptions {
  /** The conversation's questions, on screen or not; without any, those on screen. */
  items: readonly MinimapItem[];
  /** Goes to a question that may have to be loaded first. */
  jumpToTurn?: (turnId: string) => void;
}

interface MinimapPanelState {
  rail: Rail | null;
  /** What the entries were made of; null for what was found on the page. */
  items: readonly MinimapItem[] | null;
  entries: readonly MinimapEntry[];
  /** Where each rib's message starts in the panel; measured again when the panel's content has changed. */
  offsets: number[];
  measured: string;
  jumpToTurn: MinimapOptions["jumpToTurn"];
  /** The pending frame; 0 when there is none. */
  frame: number;
}

const states = new WeakMap<HTMLElement, MinimapPanelState>();

/** Safe to call on every render. */
export function updateMinimap(panel: HTMLElement | null, { items, jumpToTurn }: MinimapOptions): void {
  if (!panel) return;
  const present = states.get(panel);
  // While an answer grows, the questions stay as they are.
  if (present?.items === items && present.rail?.element.isConnected) return;
  try {
    const list = messageList(panel);
    const questions = items.length > 0 ? items : list ? drawnPrompts(list) : [];
    const entries = buildMinimapModel(questions, t("minimap.jumpLatest"));
    if (!list || entries.length < MIN_RIBS) {
      teardownMinimap(panel);
      removeRailsBeside(panel);
      return;
    }
    const state = stateOf(panel);
    state.jumpToTurn = jumpToTurn;
    state.items = items.length > 0 ? items : null;
    const rail = ensureRail(panel, state);
    if (!isSameEntries(state.entries, entries)) drawRibs(rail, state, entries);
    scheduleRefresh(panel, state);
  } catch (error) {
    console.warn("[minimap] removed:", error);
    teardownMinimap(panel);
  }
}

export function teardownMinimap(panel: HTMLElement): void {
  const state = states.get(panel);
  if (!state) return;
  state.rail?.element.remove();
  state.rail = null;
  state.entries = [];
}

const messageList = (panel: HTMLElement) => panel.querySelector<HTMLElement>(":scope > .messages");

function removeRailsBeside(panel: HTMLElement): void {
  for (const rail of panel.parentElement?.querySelectorAll(":scope > .conversation-minimap") ?? [])
    rail.remove();
}

function stateOf(panel: HTMLElement): MinimapPanelState {
  const existing = states.get(panel);
  if (existing) return existing;
  const state: MinimapPanelState = {
    rail: null,
    items: null,
    entries: [],
    offsets: [],
    measured: "",
    jumpToTurn: undefined,
    frame: 0,
  };
  states.set(panel, state);
  panel.addEventListener("scroll", () => scheduleRefresh(panel, state), { passive: true });
  return state;
}

function ensureRail(panel: HTMLElement, state: MinimapPanelState): Rail {
  if (state.rail?.element.isConnected) return state.rail;
  removeRailsBeside(panel);
  const rail = createRail(panel, (index) => goTo(panel, state, index));
  state.rail = rail;
  state.entries = [];
  (panel.parentElement ?? panel).append(rail.element);
  return rail;
}

const isSameEntries = (one: readonly MinimapEntry[], other: readonly MinimapEntry[]): boolean =>
  one.length === other.length &&
  one.every(({ label, turnId }, index) => label === other[index]?.label && turnId === other[index]?.turnId);

function drawRibs(rail: Rail, state: MinimapPanelState, entries: readonly MinimapEntry[]): void {
  const { column } = rail;
  for (const rib of rail.ribs.slice(entries.length)) rib.remove();
  const ribs = entries.map(({ kind, label }, index) => {
    const rib = rail.ribs[index] ?? el("button", "", { type: "button", tabindex: "-1" });
    const isActive = rib.classList.contains("is-active") ? " is-active" : "";
    rib.className = `conversation-minimap-rib is-${kind}${isActive}`;
    rib.setAttribute("aria-label", label || kind);
    return rib;
  });
  column.append(...ribs.slice(rail.ribs.length));
  rail.ribs = ribs;
  rail.labels = entries.map(({ label }) => label);
  rail.centres = null;
  state.entries = entries;
  state.measured = "";
}

/** At most one a frame, for all scrolling and drawing in it. */
function scheduleRefresh(panel: HTMLElement, state: MinimapPanelState): void {
  if (!state.rail) return;
  state.frame ||= requestAnimationFrame(() => {
    state.frame = 0;
    if (state.rail?.element.isConnected) refreshActive(panel, state, state.rail);
  });
}

function refreshActive(panel: HTMLElement, state: MinimapPanelState, rail: Rail): void {
  const active = rail.ribs.at(activeIndex(panel, state));
  if (active?.classList.contains("is-active")) return;
  for (const rib of rail.column.querySelectorAll<HTMLElement>(".is-active")) {
    rib.classList.remove("is-active");
    rib.removeAttribute("aria-current");
    rib.tabIndex = -1;
  }
  if (!active) return;
  active.classList.add("is-active");
  active.setAttribute("aria-current", "true");
  active.tabIndex = 0;
  if (!rail.isDragging) holdInView(rail.column, active);
}

/** Where people follow an answer, nothing needs to be measured. */
function activeIndex(panel: HTMLElement, state: MinimapPanelState): number {
  const { scrollTop, clientHeight, scrollHeight } = panel;
  if (isAtEnd(scrollTop, clientHeight, scrollHeight)) return -1;
  measure(panel, state, scrollHeight);
  return computeActiveIndex(scrollTop, clientHeight, scrollHeight, state.offsets);
}

function measure(panel: HTMLElement, state: MinimapPanelState, scrollHeight: number): void {
  const list = messageList(panel);
  if (!list) return;
  const measured = `${scrollHeight}:${list.childElementCount}`;
  if (state.measured === measured) return;
  state.measured = measured;
  const start = panel.getBoundingClientRect().top - panel.scrollTop;
  state.offsets = targetsOf(list, state.entries).map((target) =>
    target ? target.getBoundingClientRect().top - start : 0,
  );
  state.offsets.push(scrollHeight);
}

/** Moves the column of ribs only, never the conversation. */
function holdInView(column: HTMLElement, { offsetTop, offsetHeight }: HTMLElement): void {
  const { scrollTop, clientHeight, scrollHeight } = column;
  if (scrollHeight <= clientHeight) return;
  if (offsetTop < scrollTop) column.scrollTop = Math.max(0, offsetTop - COLUMN_MARGIN);
  else if (offsetTop + offsetHeight > scrollTop + clientHeight)
    column.scrollTop = offsetTop + offsetHeight + COLUMN_MARGIN - clientHeight;
}

function goTo(panel: HTMLElement, state: MinimapPanelState, index: number): void {
  const entry = state.entries[index];
  const list = messageList(panel);
  if (!entry || !list) return;
  const target = targetsOf(list, state.entries)[index];
  if (target) scrollPanelToElement(panel, target);
  else if (entry.kind === "terminus") scrollToBottom(true, panel);
  else if (entry.turnId) state.jumpToTurn?.(entry.turnId);
}

/** The messages on the page that the questions lead to; the rail's last rib has none. */
function targetsOf(list: HTMLElement, entries: readonly MinimapEntry[]): (HTMLElement | undefined)[] {
  const drawn = userMessages(list);
  const prompts = entries.filter(({ kind }) => kind === "prompt");
  const turns = new Map(drawn.toReversed().map((message) => [message.dataset.turnId ?? "", message]));
  return prompts.map(({ turnId = "" }, index) => {
    // Those on the page are the latest ones, in the same order.
    const counterpart = drawn.at(index - prompts.length);
    if (index - prompts.length >= -drawn.length && counterpart?.dataset.turnId === (turnId || undefined))
      return counterpart;
    return turnId ? turns.get(turnId) : undefined;
  });
}

/** Looks at the list's own children only: answers hold thousands of elements. */
const userMessages = (list: HTMLElement): HTMLElement[] =>
  [...list.children].filter(
    (child): child is HTMLElement =>
      child instanceof HTMLElement && child.classList.contains("runtime-user-message"),
  );

const drawnPrompts = (list: HTMLElement): MinimapItem[] =>
  userMessages(list).map((message) => ({
    turnId: message.dataset.turnId ?? "",
    label: (message.querySelector(".runtime-user-body") ?? message).textContent ?? "",
  }));
