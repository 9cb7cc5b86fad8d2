/*
 * Draws the page that lists a character's revisions, in the order given, each with its number,
 * origin and time and a button to restore it. Restoring takes two steps: the button puts a
 * question into state.confirm, and on the next draw the matching row shows the confirm bar in its
 * place. The way back dispatches view.closed.
 */
import { html } from "lit-html";
import arrow from "lucide-static/icons/arrow-left.svg?raw";
import type { RevisionSummary } from "../../../../shared/channels/index.ts";
import { drawIcon, getDateLocale, t } from "../../../base/index.ts";
import { AGENT_DRAFT_SOURCE_KIND } from "../model/items.ts";
import type { LibraryHistory } from "../model/state.ts";
import type { Scene } from "./intents.ts";
import { asking, confirmBar, drawBadge, labelOf, nameInSentence } from "./parts.ts";

export function renderHistory(scene: Scene, { entityId, name, revisions }: LibraryHistory) {
  const rows = html`<ol class="library-revisions">
    ${revisions.map((revision) => drawRevision(scene, entityId, revision))}
  </ol>`;
  return html`<div class="library-page">
    <div class="library-page-body">
      <header class="library-page-head">
        <button type="button" class="icon-btn" data-library-back title=${t("character.library.back")}
          aria-label=${t("character.library.back")} @click=${() => scene.intents.dispatch({ type: "view.closed" })}>
          ${drawIcon(arrow, { hasDirection: true })}
        </button>
        <h3>${t("character.library.historyFor", { name: nameInSentence(name) })}</h3>
      </header>
      ${revisions.length > 0 ? rows : html`<p class="library-note">${t("character.library.historyEmpty")}</p>`}
    </div>
  </div>`;
}

function drawRevision({ state: { confirm }, intents }: Scene, entityId: string, revision: RevisionSummary) {
  const { revisionId, revisionNumber: number, sourceKind, createdAt } = revision;
  // An agent's draft gets the badge that stands out; other kinds get a plain one. A kind without a
  // text is shown by its raw id, because labelOf falls back to it.
  const origin =
    sourceKind === AGENT_DRAFT_SOURCE_KIND
      ? drawBadge("character.library.agentDraftBadge", "asks")
      : html`<span class="library-badge">${labelOf("character.library.kind.", sourceKind)}</span>`;
  // Compared by revisionId, so a single row asks at a time and the others keep their buttons. The
  // question shows the reader's number, such as 3, while the intent carries the revisionId.
  const restore =
    confirm?.action === "restore" && confirm.revisionId === revisionId
      ? confirmBar(t("character.library.confirmRestore", { number }), intents)
      : html`<button type="button" class="btn btn-edged" data-library-restore
          @click=${asking(intents, { action: "restore", entityId, revisionId })}>
          ${t("character.library.restore")}
        </button>`;
  // The row is its own confirm area, so the focus can stay in it when the button gives way to the
  // bar. The datetime attribute keeps createdAt as it came; the visible text is in the reader's
  // locale and time zone.
  return html`<li class="library-revision" data-history-revision-id=${revisionId} data-confirm-area>
    <div>
      <p class="library-revision-title">${t("character.library.revisionLabel", { number })} ${origin}</p>
      <time class="library-note" datetime=${createdAt}>
        ${new Date(createdAt).toLocaleString(getDateLocale(), { dateStyle: "medium", timeStyle: "short" })}
      </time>
    </div>
    ${restore}
  </li>`;
}
