import { distinct } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";
import { createScheduledDrafts } from "./draft-actions.ts";

/**
 * Joins the cards of one answer, which belong to one request: one ends the old reminder, another begins the new one. They
 * are one list, which can be confirmed as a whole, and says how many still wait. Cards follow each other only where one
 * answer has put them up.
 */
export function arrangeScheduledDrafts(list: HTMLElement): void {
  let group: HTMLElement[] = [];
  for (const article of list.querySelectorAll<HTMLElement>(":scope > .scheduled-draft-article")) {
    if (group.at(-1) !== article.previousElementSibling) {
      join(group);
      group = [];
    }
    group.push(article);
  }
  join(group);
}

function join(group: readonly HTMLElement[]): void {
  for (const [index, article] of group.entries()) {
    const place = index === 0 ? "first" : index < group.length - 1 ? "middle" : "last";
    if (group.length > 1) article.dataset.joined = place;
    else delete article.dataset.joined;
    if (place !== "last") article.querySelector(".scheduled-drafts-foot")?.remove();
  }
  const last = group.at(-1);
  if (last && group.length > 1) drawFoot(group, last);
}

/** Those whose button still waits to be pressed. */
const openOf = (group: readonly HTMLElement[]): HTMLElement[] =>
  group.filter((article) => article.querySelector(".scheduled-draft-actions > .button-primary"));

/** A card may have been drawn anew since they were joined. */
function groupOf(last: HTMLElement): HTMLElement[] {
  const group = [last];
  while (group[0]?.dataset.joined !== "first" && group[0]?.previousElementSibling instanceof HTMLElement)
    group.unshift(group[0].previousElementSibling);
  return group;
}

function drawFoot(group: readonly HTMLElement[], last: HTMLElement): void {
  const foot = el("div", "scheduled-drafts-foot");
  // What several cards say is said once.
  const notes = group.flatMap((article) => [
    ...article.querySelectorAll<HTMLElement>(".scheduled-draft-note:not(.is-late, [hidden])"),
  ]);
  const [said, ...others] = distinct(notes.map((note) => note.textContent ?? ""));
  // Those of tasks and of reminders say nearly the same.
  const note = others.length > 0 ? t("scheduled.whileOpenAll") : said;
  if (note) foot.append(el("p", "scheduled-drafts-note", { textContent: note }));
  const open = openOf(group);
  const actions = el("div", "scheduled-draft-actions");
  if (open.length > 1) {
    const [asks = "", ...others] = distinct(open.map(({ dataset }) => dataset.asks ?? ""));
    const textContent = t(others.length > 0 ? "scheduled.confirmAll" : asks, { count: open.length });
    const all = el("button", "btn btn-main", { type: "button", textContent });
    all.addEventListener("click", () => void createScheduledDrafts(openOf(groupOf(last)), all));
    actions.append(all);
  }
  if (open.length > 0 && open.length < group.length) {
    const textContent = t("scheduled.stillOpen", { open: open.length, count: group.length });
    actions.append(el("span", "scheduled-drafts-open", { textContent }));
  }
  if (actions.hasChildNodes()) foot.append(actions);
  const known = last.querySelector(".scheduled-drafts-foot");
  // A button that stays keeps its focus.
  if (known?.textContent === foot.textContent) return;
  known?.remove();
  if (foot.hasChildNodes()) last.querySelector(".scheduled-draft-chat-card")?.append(foot);
}
