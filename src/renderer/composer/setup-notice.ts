import type { CodedMessage } from "../../shared/values/index.ts";
import { detailOf, el, sentenceFor, store, t } from "../base/index.ts";
import type { ComposerPage } from "./surroundings.ts";

type SetupSteps = Pick<ComposerPage, "modelSetup" | "refreshStateLight">;

const NOTICE = "setup-notice";
/** The Model page is no help against these. */
const MENDED_ELSEWHERE = ["OPENCODE_ENGINE_MISSING", "SETTINGS_DAMAGED"];
let steps: SetupSteps | null = null;

/** Keeps the notices of all empty conversations true. */
export function initSetupNotice(page: SetupSteps): void {
  steps = page;
  store.on("setupHint", () => {
    for (const notice of document.querySelectorAll<HTMLElement>(`.${NOTICE}`)) fill(notice);
  });
  // The settings file is mended in another window.
  addEventListener("focus", () => store.get("setupHint") && void page.refreshStateLight());
}

/** Says what keeps messages from being answered. Hidden while nothing does. */
export function buildSetupNotice(): HTMLElement {
  const notice = el("div", NOTICE, { role: "status" });
  fill(notice);
  return notice;
}

function fill(notice: HTMLElement): void {
  const hint = store.get("setupHint");
  notice.hidden = !hint;
  // Drawn again for nothing, its button would lose the focus or a click.
  const shown = JSON.stringify(hint);
  if (notice.dataset.shown === shown) return;
  notice.dataset.shown = shown;
  notice.replaceChildren(...(hint ? piecesOf(hint) : []));
}

function piecesOf(hint: CodedMessage): HTMLElement[] {
  const detail = detailOf(hint);
  const open = MENDED_ELSEWHERE.includes(hint.code) ? undefined : steps?.modelSetup?.();
  return [
    el("h3", "setup-notice-title", { textContent: t("setup.title") }),
    el("p", "", { textContent: sentenceFor(hint) ?? hint.code }),
    ...(detail ? [el("p", "said-by-system", { textContent: detail, dir: "ltr" })] : []),
    el("button", `btn ${open ? "btn-main" : "btn-edged"}`, {
      type: "button",
      textContent: t(open ? "setup.openModel" : "setup.checkAgain"),
      onClick: () => void (open ? open() : steps?.refreshStateLight()),
    }),
  ];
}
