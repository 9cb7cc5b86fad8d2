import down from "lucide-static/icons/chevron-down.svg?raw";
import up from "lucide-static/icons/chevron-up.svg?raw";
import search from "lucide-static/icons/search.svg?raw";
import close from "lucide-static/icons/x.svg?raw";
import {
  $,
  addShortcut,
  detachAutoFollowForUserNavigation,
  el,
  getActiveMessagesEl,
  icon,
  isComposing,
  onLocaleChange,
  store,
  t,
} from "../base/index.ts";

const SEARCH_DELAY_MS = 150;
const MARK = "find-match-current";

/** Ctrl+F or Cmd+F finds whole messages of the conversation on screen and steps through them. */
export function initFindBar(): void {
  let bar: FindBar | null = null;
  addShortcut({
    key: "f",
    command: true,
    run: () => {
      bar ??= createFindBar();
      bar.open();
    },
  });
}

interface FindBar {
  open(): void;
}

function activePanel(): HTMLElement | null {
  return store.get("activeSessionId") ? getActiveMessagesEl() : null;
}

function createFindBar(): FindBar {
  const { bar, field, counter, buttons } = buildBar();
  let panel: HTMLElement | null = null;
  let matches: HTMLElement[] = [];
  let current = -1;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const forget = () => {
    matches[current]?.classList.remove(MARK);
    matches = [];
    current = -1;
  };
  const jump = (to: number) => {
    const index = (to + matches.length) % matches.length;
    const match = matches[index];
    if (!match) return;
    matches[current]?.classList.remove(MARK);
    match.classList.add(MARK);
    current = index;
    detachAutoFollowForUserNavigation(panel);
    match.scrollIntoView({ block: "center" });
    counter.textContent = t("find.counter", { current: index + 1, total: matches.length });
  };
  const find = () => {
    clearTimeout(timer);
    forget();
    counter.textContent = "";
    const query = field.value.trim().toLowerCase();
    panel = activePanel();
    if (!panel || !query) return;
    const messages = panel.querySelector(".runtime-messages")?.children ?? [];
    matches = [...messages].filter(
      (message): message is HTMLElement =>
        message instanceof HTMLElement && Boolean(message.textContent?.toLowerCase().includes(query)),
    );
    if (matches.length) jump(0);
    else counter.textContent = t("find.none");
  };
  /** Steps on, unless the messages were drawn anew or another conversation is shown: then it searches again. */
  const step = (by: number) => {
    if (panel !== activePanel() || matches.length === 0 || matches.some((match) => !match.isConnected))
      find();
    else jump(current + by);
  };
  const hide = () => {
    clearTimeout(timer);
    forget();
    bar.hidden = true;
    document.body.classList.remove("is-finding");
    $("promptInput")?.focus();
  };

  field.addEventListener("input", () => {
    clearTimeout(timer);
    timer = setTimeout(find, SEARCH_DELAY_MS);
  });
  field.addEventListener("keydown", (event) => {
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    if (event.key === "Escape") hide();
    else step(event.shiftKey ? -1 : 1);
  });
  buttons.prev.addEventListener("click", () => step(-1));
  buttons.next.addEventListener("click", () => step(1));
  buttons.close.addEventListener("click", hide);
  return {
    open() {
      bar.hidden = false;
      document.body.classList.add("is-finding");
      field.focus();
      field.select();
      if (field.value) find();
    },
  };
}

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
