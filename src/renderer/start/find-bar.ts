/*
 * Finds words in the conversation on screen and steps through their places. A search first marks
 * the matches in the drawn messages, then asks for the stored places and keeps the turns that are
 * not drawn yet in `earlier`. Stepping back beyond the first match loads such a turn and looks
 * through the page again. `matches`, `earlier` and `current` are shared by these steps, and
 * `searches` lets a step that has waited see whether a newer one has overtaken it.
 */
import down from "lucide-static/icons/chevron-down.svg?raw";
import up from "lucide-static/icons/chevron-up.svg?raw";
import search from "lucide-static/icons/search.svg?raw";
import close from "lucide-static/icons/x.svg?raw";
import type { SaidHit } from "../../shared/channels/index.ts";
import {
  $,
  addShortcut,
  client,
  createLatest,
  cssEscape,
  el,
  getActiveMessagesEl,
  icon,
  isComposing,
  onLocaleChange,
  store,
  t,
} from "../base/index.ts";
import { rangesOf, scrollPanelToElement, showTurn } from "../conversation/index.ts";

const SEARCH_DELAY_MS = 150;
/**
 * Both are keys in the browser's highlight registry, which styles reach as
 * `::highlight(find-match)`. Marking this way leaves the elements of the messages untouched.
 */
const ALL = "find-match";
const CURRENT = "find-match-current";
/** The found words are not to stand right below the bar. */
const ROOM_ABOVE = 96;

export interface FindBar {
  /** Looks for the words of the last time, or for these, and begins in a turn that holds them. */
  open(wanted?: { readonly words: string; readonly turnId: string }): void;
}

/** Ctrl+F or Cmd+F finds what was said in the conversation on screen, and steps from place to place. */
export function initFindBar(): FindBar {
  let bar: FindBar | null = null;
  const open: FindBar["open"] = (wanted) => {
    // The bar is built at the first opening and kept, so a later opening still has the last words
    // in its field.
    bar ??= createFindBar();
    bar.open(wanted);
  };
  addShortcut({ key: "f", command: true, name: "find.placeholder", run: () => open() });
  return { open };
}

function activePanel(): HTMLElement | null {
  return store.get("activeSessionId") ? getActiveMessagesEl() : null;
}

function createFindBar(): FindBar {
  const { bar, field, counter, buttons } = buildBar();
  const searches = createLatest();
  let panel: HTMLElement | null = null;
  let matches: Range[] = [];
  /** Turns that hold the words and are not on the page, the latest first. */
  let earlier: string[] = [];
  let current = -1;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const forget = () => {
    for (const name of [ALL, CURRENT]) CSS.highlights.delete(name);
    matches = [];
    current = -1;
  };
  const count = () => {
    // A turn in `earlier` counts as one place and stands before the matches on the page. With 2
    // such turns and 3 matches, the first match on the page shows as 3 of 5.
    const total = matches.length + earlier.length;
    counter.textContent =
      total > 0 ? t("find.counter", { current: earlier.length + current + 1, total }) : t("find.none");
  };
  const jump = (to: number) => {
    const match = matches[to];
    if (!match || !panel) return;
    current = to;
    CSS.highlights.set(CURRENT, new Highlight(match));
    // Text in a closed `details` has no box to scroll to, so the nearest closed one is opened
    // before the match is measured.
    const folded = match.startContainer.parentElement?.closest("details:not([open])");
    if (folded instanceof HTMLDetailsElement) folded.open = true;
    // A range is not an element, so an object with the same measuring method takes its place. Its
    // top is moved up by `ROOM_ABOVE`: a match at 500 is reported at 404.
    scrollPanelToElement(panel, {
      getBoundingClientRect() {
        const { x, y, width, height } = match.getBoundingClientRect();
        return new DOMRect(x, y - ROOM_ABOVE, width, height);
      },
    });
    count();
  };
  // Reads the panel anew and leaves `current` at -1, so a caller that wants a place marked as the
  // current one has to call `jump` afterwards.
  const look = () => {
    forget();
    panel = activePanel();
    matches = rangesOf(panel?.querySelector(".runtime-messages") ?? null, field.value);
    CSS.highlights.set(ALL, new Highlight(...matches));
  };
  /** Loads up to the latest place that is not on the page, and goes there. */
  const goBack = async (): Promise<boolean> => {
    const sessionId = store.get("activeSessionId");
    const [turnId] = earlier;
    if (!sessionId || !turnId) return false;
    const isLatest = searches.begin();
    await showTurn(sessionId, turnId);
    // A newer search has taken over the shared state. The answer is still true, so that `step`
    // does not move as well.
    if (!isLatest()) return true;
    const before = matches.length;
    look();
    earlier = earlier.filter((id) => !isOnPage(panel, id));
    // A turn that is still not on the page after loading is dropped; otherwise each step back
    // would ask for it again.
    if (earlier[0] === turnId) earlier.shift();
    // The added matches stand above the old ones, so the last added one is next on the way up:
    // with 3 matches before and 5 now, that is index 1.
    jump(Math.max(0, matches.length - before - 1));
    // `jump` returns without counting when there is no match, so the counter is brought up to date
    // here too.
    count();
    return true;
  };
  /** The first place from the top of what the reader sees; without one, the last before it. */
  const nextInSight = (): number => {
    const top = panel?.getBoundingClientRect().top ?? 0;
    // Matches that end at or above the panel's top are passed over. If those are 0 to 3, the
    // result is 4; if none is, -1 becomes 0.
    const before = matches.findLastIndex((match) => match.getBoundingClientRect().bottom <= top);
    return Math.min(before + 1, matches.length - 1);
  };
  const find = async (turnId = "") => {
    clearTimeout(timer);
    const isLatest = searches.begin();
    look();
    earlier = [];
    counter.textContent = "";
    const sessionId = store.get("activeSessionId");
    if (!panel || !sessionId || !field.value.trim()) return;
    const isThere = ({ startContainer }: Range) =>
      Boolean(turnId && startContainer.parentElement?.closest(`[data-turn-id="${cssEscape(turnId)}"]`));
    // If the wanted turn has no match on the page, `findIndex` gives -1 and the first match is
    // taken.
    if (matches.length > 0) jump(turnId ? Math.max(0, matches.findIndex(isThere)) : nextInSight());
    const hits = await storedPlaces(field.value, sessionId);
    if (!isLatest()) return;
    // One turn can have several hits. A set keeps the order in which its entries came, so the
    // order of the hits survives.
    earlier = [...new Set(hits.map(({ turnId }) => turnId))].filter((id) => id && !isOnPage(panel, id));
    count();
    if (matches.length === 0) await goBack();
  };
  /** Steps on, unless the messages were drawn anew or another conversation is shown: then it searches again. */
  const step = async (by: number) => {
    const isOld =
      panel !== activePanel() || matches.some(({ startContainer }) => !startContainer.isConnected);
    if (isOld || matches.length === 0) return find();
    if (current + by < 0 && (await goBack())) return;
    // Adding the length keeps the index from going below zero: with 3 matches, a step back from 0
    // gives (0 - 1 + 3) % 3 = 2.
    jump((current + by + matches.length) % matches.length);
  };
  const leave = () => {
    clearTimeout(timer);
    // Beginning a search that is never carried out makes an answer still under way count as
    // outdated.
    searches.begin();
    forget();
    bar.hidden = true;
    document.body.classList.remove("is-finding");
  };
  // Only closing by the reader moves the focus to the prompt; a change of conversation calls
  // `leave` alone.
  const hide = () => {
    leave();
    $("promptInput")?.focus();
  };
  // Its words and their number were about the other conversation.
  store.on("activeSessionId", leave);

  field.addEventListener("input", () => {
    clearTimeout(timer);
    timer = setTimeout(() => void find(), SEARCH_DELAY_MS);
  });
  field.addEventListener("keydown", (event) => {
    // Enter and Escape also serve an input method while a word is being composed, and must not
    // step or close then.
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    if (event.key === "Escape") hide();
    else void step(event.shiftKey ? -1 : 1);
  });
  buttons.prev.addEventListener("click", () => void step(-1));
  buttons.next.addEventListener("click", () => void step(1));
  buttons.close.addEventListener("click", hide);
  return {
    open(wanted) {
      if (wanted) field.value = wanted.words;
      bar.hidden = false;
      document.body.classList.add("is-finding");
      field.focus();
      field.select();
      if (field.value) void find(wanted?.turnId);
    },
  };
}

/** Without an answer there is still what the page shows. */
async function storedPlaces(words: string, sessionId: string): Promise<readonly SaidHit[]> {
  try {
    const answer = await client.searchSaid(words, sessionId);
    return "hits" in answer ? answer.hits : [];
  } catch (error) {
    console.warn("[find] what is stored could not be searched:", error);
    return [];
  }
}

const isOnPage = (panel: HTMLElement | null, turnId: string): boolean =>
  Boolean(panel?.querySelector(`.runtime-messages > [data-turn-id="${cssEscape(turnId)}"]`));

function buildBar() {
  const bar = el("search", "conversation-find-bar");
  const field = el("input", "conversation-find-input", {
    type: "text",
    spellcheck: false,
    autocomplete: "off",
  });
  const counter = el("span", "conversation-find-counter", { role: "status" });
  const button = (drawing: string) => {
    const element = el("button", "icon-btn find-btn", { type: "button" });
    element.append(icon(drawing));
    return element;
  };
  const buttons = { prev: button(up), next: button(down), close: button(close) };
  const label = () => {
    field.placeholder = t("find.placeholder");
    field.setAttribute("aria-label", t("find.placeholder"));
    // The names of the buttons are also the ends of their text keys, as in `find.prev`, so
    // renaming one needs a matching text.
    for (const [name, element] of Object.entries(buttons)) {
      element.title = t(`find.${name}`);
      element.setAttribute("aria-label", t(`find.${name}`));
    }
  };
  label();
  onLocaleChange(label);
  const sign = el("span", "find-search-icon");
  sign.append(icon(search));
  bar.append(sign, field, counter, el("span", "find-divider"), buttons.prev, buttons.next, buttons.close);
  document.body.append(bar);
  return { bar, field, counter, buttons };
}
