/*
 * Draws the pane for the selected character: a header, a body of guidance lists and setup texts,
 * and the foot from drawFoot. The item comes from the loaded list and the longer texts from
 * state.detail, which may arrive later. Empty parts are left out with their headings, and long
 * ones are cut before they reach the page. The foot is drawn outside the keyed block, so it is not
 * rebuilt when another character is chosen.
 */
import { html, nothing } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import drama from "lucide-static/icons/drama.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import { drawIcon, t } from "../../../base/index.ts";
import { BROUGHT_FIELDS } from "../model/form.ts";
import { type LibraryItem, UNCATEGORIZED } from "../model/items.ts";
import { GUIDANCE_LISTS, type LibraryDetail } from "../model/state.ts";
import { drawFoot } from "./detail-foot.ts";
import { FORM_FIELD_LABELS } from "./form.ts";
import type { Scene } from "./intents.ts";
import { categoryLabel, drawBadges, drawMarker, drawTags, shownName } from "./parts.ts";

/**
 * Applies to each guidance list by itself, not to all of them together.
 */
const SHOWN_POINTS = 8;
/** A field may hold a megabyte, whose layout would hold the page for seconds. The form has all of it. */
const SHOWN_CHARS = 8000;

/**
 * Typed by GUIDANCE_LISTS, so a list added there does not compile until it has a heading here.
 */
const GUIDANCE_HEADINGS: Record<(typeof GUIDANCE_LISTS)[number], string> = {
  suitableFor: "character.library.detailSuitableFor",
  requiredInputs: "character.library.detailInputs",
  workflow: "character.library.detailWorkflow",
  deliverables: "character.library.detailDeliverables",
  qualityChecks: "character.library.detailChecks",
  boundaries: "character.library.detailBoundaries",
};

export function renderLibraryDetail(scene: Scene) {
  const { state, intents } = scene;
  // Looked up among all items, not the filtered ones, so the detail stays open when a search hides
  // its card. Items not yet loaded, no selection and an unknown id all end in the hint below.
  const item = state.items?.find(({ id }) => id === state.selectedItemId);
  if (!item) {
    return html`<div class="library-empty">${drawIcon(drama)}<p>${t("character.library.selectHint")}</p></div>`;
  }
  // Without a loaded detail the item itself is drawn, which gives at least the fields that both
  // share.
  const body = state.detailLoading
    ? html`<p class="library-waiting">${t("character.library.loadingDetail")}</p>`
    : drawBody(item, state.detail ?? item);
  // Another character is read from its top.
  return html`${keyed(
    item.id,
    html`<div class="library-detail" tabindex="0" role="region" aria-label=${shownName(item.name)}>
      <header class="library-hero">
        ${drawMarker(item)}
        <button type="button" class="icon-btn" data-library-detail-close title=${t("common.close")}
          aria-label=${t("common.close")} @click=${() => intents.closeDetail(item)}>${drawIcon(cross)}</button>
        <h3><bdi>${shownName(item.name)}</bdi></h3>
        <p class="library-hero-facts">
          ${drawBadges(item)}
          ${item.categoryId === UNCATEGORIZED ? nothing : html`<span>${categoryLabel(item.categoryId)}</span>`}
        </p>
        ${drawText(item.tagline, "library-tagline")}
      </header>
      ${body}
    </div>`,
  )}${drawFoot(scene, item)}`;
}

function drawText(text: string | undefined, className = "library-text") {
  if (!text) return nothing;
  // A text of exactly 8000 characters is shown whole; one of 8001 loses its last and gains the
  // ellipsis.
  const shown = text.length > SHOWN_CHARS ? `${text.slice(0, SHOWN_CHARS)}…` : text;
  return html`<p class=${className} dir="auto">${shown}</p>`;
}

const drawSection = (headingKey: string, content: unknown) =>
  html`<section class="library-section"><h4>${t(headingKey)}</h4>${content}</section>`;

function drawBody(item: LibraryItem, detail: LibraryDetail) {
  const guidance = GUIDANCE_LISTS.map((list) => {
    // Empty points are dropped before the cut, so they take no places: nine points with one empty
    // still show eight. A list that is missing counts as empty.
    const points = (detail[list] ?? []).filter(Boolean).slice(0, SHOWN_POINTS);
    if (points.length === 0) return nothing;
    const drawn = points.map((point) => html`<li>${point}</li>`);
    // The workflow is a sequence of steps and gets a numbered list; the others get bullets.
    return drawSection(
      GUIDANCE_HEADINGS[list],
      list === "workflow" ? html`<ol dir="auto">${drawn}</ol>` : html`<ul dir="auto">${drawn}</ul>`,
    );
  });
  // The field names serve both as keys of the detail and as keys of the form's labels, so the two
  // views name a field alike.
  const setup = (["personality", "scenario", ...BROUGHT_FIELDS] as const).map((field) =>
    detail[field] ? drawSection(FORM_FIELD_LABELS[field], drawText(detail[field])) : nothing,
  );
  const length = detail.isLong ? html`<p class="library-note">${t("character.longCard")}</p>` : nothing;
  return html`${length}${drawText(detail.summary)} ${item.tags.length > 0 ? drawTags(item.tags) : nothing} ${guidance} ${setup}`;
}
