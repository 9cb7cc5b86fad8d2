import { el, onLocaleChange, pageElement, store, t, typeInstead } from "../base/index.ts";
import { runtimeStore } from "../live-turn/index.ts";

const MOST_SUGGESTIONS = 4;
const LONGEST_LABEL = 80;

/** The text of a suggestion, which may come plain or in a record. */
function textOf(suggestion: unknown): string {
  const { prompt, text } = Object(suggestion) as { prompt?: unknown; text?: unknown };
  const found = [suggestion, prompt, text].find((value) => typeof value === "string" && value.trim());
  return String(found ?? "").trim();
}

/** What the person might ask next, while the conversation can be asked. Answers how to put the bar away. */
export function initPromptSuggestions(input: HTMLTextAreaElement): () => void {
  const bar = pageElement("promptSuggestions", HTMLElement);
  let drawn = "";
  /** Used or passed over: these do not come back. */
  let done: readonly unknown[] | null = null;

  const current = () => {
    const sessionId = store.get("activeSessionId");
    return sessionId ? (runtimeStore.peekRuntimeSession(sessionId)?.promptSuggestions ?? []) : [];
  };
  const renderPromptSuggestions = () => {
    const sessionId = store.get("activeSessionId");
    const suggestions = current();
    const isShown =
      suggestions.length > 0 && suggestions !== done && sessionId !== null && runtimeStore.canSend(sessionId);
    const texts = isShown ? suggestions.map(textOf).filter(Boolean).slice(0, MOST_SUGGESTIONS) : [];
    // Told of everything that runs, it draws only what is new.
    if (JSON.stringify(texts) === drawn) return;
    drawn = JSON.stringify(texts);
    bar.hidden = texts.length === 0;
    bar.replaceChildren(...texts.map(drawSuggestion));
  };
  const hide = () => {
    done = current();
    renderPromptSuggestions();
  };

  function drawSuggestion(text: string): HTMLElement {
    const label = text.length > LONGEST_LABEL ? `${text.slice(0, LONGEST_LABEL - 3)}…` : text;
    return el("button", "prompt-suggestion-btn", {
      type: "button",
      title: text,
      textContent: label,
      dir: "auto",
      onClick: () => {
        typeInstead(input, text);
        hide();
      },
    });
  }

  const name = () => bar.setAttribute("aria-label", t("composer.suggestions"));
  bar.setAttribute("role", "group");
  name();
  onLocaleChange(name);
  runtimeStore.subscribeRuntime(renderPromptSuggestions);
  store.on("activeSessionId", renderPromptSuggestions);
  return hide;
}
