/*
 * Draws the foot of a character's detail: a confirm bar while an archive is being asked about, the
 * actions for a local item, notes on what stands in the way, and the main button that activates
 * the item. Clicks go to the intents, and the next state decides what is drawn. Archiving takes
 * two steps: the first click records a question in state.confirm, and the bar drawn from it
 * carries the second.
 */
import { html, nothing } from "lit-html";
import archive from "lucide-static/icons/archive.svg?raw";
import copy from "lucide-static/icons/copy.svg?raw";
import download from "lucide-static/icons/download.svg?raw";
import history from "lucide-static/icons/history.svg?raw";
import pencil from "lucide-static/icons/pencil.svg?raw";
import { drawIcon, store, t } from "../../../base/index.ts";
import type { LibraryItem } from "../model/items.ts";
import type { LibraryIntents, Scene } from "./intents.ts";
import { asking, confirmBar, nameInSentence } from "./parts.ts";

/** What can be done with one of the user's own characters. */
const itemActions = (intents: LibraryIntents, item: LibraryItem) => [
  { action: "edit", drawing: pencil, label: t("character.library.edit"), run: () => intents.openEdit(item) },
  {
    action: "history",
    drawing: history,
    label: t("character.library.history"),
    run: () => intents.openHistory(item),
  },
  {
    action: "duplicate",
    drawing: copy,
    label: t("character.library.duplicate"),
    run: () => intents.duplicateItem(item),
  },
  {
    action: "export",
    drawing: download,
    label: t("character.library.export"),
    run: () => intents.exportItem(item),
  },
  {
    action: "archive",
    drawing: archive,
    label: t("character.library.archive"),
    run: asking(intents, { action: "archive", entityId: item.id, name: item.name }),
  },
];

/** Stays in sight below a detail of any length. */
export function drawFoot({ state, intents }: Scene, item: LibraryItem) {
  // Both the action and the id have to match, so a question about restoring a revision or about
  // another character opens no bar here.
  const isAsking = state.confirm?.action === "archive" && state.confirm.entityId === item.id;
  const hasConversation = store.get("activeSessionId") !== null;
  // An item without a current revision has yet to be installed, and the label says that the click
  // does both.
  const useKey = item.currentRevisionId
    ? "character.library.useInConversation"
    : "character.library.installAndUse";
  // A function, so that the buttons are built for local items alone.
  const actions = () => html`<div class="library-actions">
    ${itemActions(intents, item).map(
      ({
        action,
        drawing,
        label,
        run,
      }) => html`<button type="button" class="btn" data-library-action=${action}
        @click=${run}>${drawIcon(drawing)}<span>${label}</span></button>`,
    )}
  </div>`;
  // data-confirm-area marks the element that areaOf finds from a click, for the Archive button and
  // the confirm bar alike. On the main button, disabled blocks the click when the item is
  // unavailable, while aria-disabled merely announces the state and still lets the click reach
  // activateItem.
  return html`<footer class="library-detail-foot" data-confirm-area>
    ${isAsking ? confirmBar(t("character.library.confirmArchive", { name: nameInSentence(item.name) }), intents) : nothing}
    ${item.source === "local" ? actions() : nothing}
    ${hasConversation ? nothing : html`<p class="library-note">${t("character.library.needsConversation")}</p>`}
    ${item.unavailable ? html`<p class="library-note">${t("character.needsLegalTexts")}</p>` : nothing}
    <button type="button" class="btn btn-main" data-library-activate ?disabled=${item.unavailable !== ""}
      aria-disabled=${state.activating || !hasConversation} @click=${() => intents.activateItem(item)}>
      ${t(state.activating ? "character.library.activating" : useKey)}
    </button>
  </footer>`;
}
