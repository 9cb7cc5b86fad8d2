/*
 * Lays out the whole popover as one template, computed from the state and a set of commands. An
 * import preview in the state replaces the main view, which otherwise stacks the list, an offered
 * update, the notice, the scene and the foot. Both views show the same notice element, and changes
 * leave only through the commands, so a new state has to be drawn by the caller.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import library from "lucide-static/icons/library-big.svg?raw";
import pencil from "lucide-static/icons/pencil.svg?raw";
import sparkles from "lucide-static/icons/sparkles.svg?raw";
import upload from "lucide-static/icons/upload.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import { drawIcon, t } from "../../../base/index.ts";
import {
  type CharacterControlState,
  type ControlCharacter,
  effectiveBindingUpdates,
  effectiveCharacterMode,
  roleStanding,
} from "../state.ts";
import { bypassedText, noticeText } from "../words.ts";
import type { DuplicateChoice } from "./card-import.ts";
import type { CardLook } from "./character-list.ts";
import { renderCharacterImportPreview } from "./import-pane.ts";
import { renderList } from "./list-view.ts";

/**
 * These are taken off the object and handed over as bare functions, many of them directly as click
 * handlers. An implementation therefore must not rely on `this`.
 */
export interface PopoverCommands {
  close(): void;
  select(character: ControlCharacter | null): void;
  applyUpdate(): void;
  editCurrent(): void;
  /**
   * Called with the click event, although none is declared. An implementation that takes an
   * optional argument, such as a path, has to be wrapped so that the event does not land in it.
   */
  startImportPreview(): void;
  commitImport(choice?: DuplicateChoice): void;
  cancelImport(): void;
  create(): void;
  manage(): void;
}

interface Shown {
  readonly state: CharacterControlState;
  /** Until the lists have answered, an empty one says nothing. */
  readonly isLoaded: boolean;
  readonly looks: ReadonlyMap<string, CardLook>;
  /**
   * Drawn beforehand by its own controller and put into the template as it is, which is why its
   * type does not matter here.
   */
  readonly scene: unknown;
}

export function renderPopover(shown: Shown, commands: PopoverCommands): TemplateResult {
  // The presence of `importPreview` alone picks the title and the view, so dismissing the preview
  // brings the list back.
  const { importPreview, importCommitting: committing } = shown.state;
  const { commitImport: commit, cancelImport: cancel } = commands;
  const notice = drawNotice(shown.state);
  return html`<div class="character-popover-head">
      <h2 id="characterPopoverTitle">${t(importPreview ? "character.import.title" : "character.popoverTitle")}</h2>
      <button id="characterPopoverClose" type="button" class="icon-btn" title=${t("composer.close")}
        aria-label=${t("composer.close")} @click=${commands.close}>${drawIcon(cross)}</button>
    </div>
    ${importPreview ? renderCharacterImportPreview(importPreview, { notice, committing, commit, cancel }) : drawMain(shown, commands)}`;
}

/** It stands below the list, so that no row moves under the pointer when it comes. */
function drawNotice(state: CharacterControlState): TemplateResult {
  // The paragraph stays in the document and is merely hidden while there is no text.
  const text = noticeOf(state);
  return html`<p id="characterPopoverNotice" ?hidden=${!text}>${text}</p>`;
}

/**
 * A notice in the state comes before the lasting hint that the role is bypassed. That hint is held
 * back during an import preview, where it would have nothing to do with the card.
 */
function noticeOf(state: CharacterControlState): string {
  if (state.notice) return noticeText(state.notice);
  const isBypassed = roleStanding(state) === "bypassed" && !state.importPreview;
  return isBypassed ? bypassedText(state) : "";
}

function drawMain({ state, isLoaded, looks, scene }: Shown, commands: PopoverCommands): TemplateResult {
  const button = (id: string, drawing: string, key: string, run: () => void) =>
    html`<button id=${id} type="button" class="btn" @click=${run}>${drawIcon(drawing)}${t(key)}</button>`;
  // This button and the update row below are built on each draw, but enter the page only where
  // their conditions in the main template hold.
  const edit = html`<button id="characterEditCurrentBtn" type="button" class="icon-btn" title=${t("character.editCurrent")}
    aria-label=${t("character.editCurrent")} @click=${commands.editCurrent}>${drawIcon(pencil)}</button>`;
  // `aria-disabled` marks the button while a selection is running, yet leaves it focusable, so a
  // redraw does not cost the keyboard user their place.
  const update = html`<div id="characterUpdateRow">
    ${t("character.updateAvailable")}
    <button type="button" class="btn btn-edged" data-action="apply-update" aria-disabled=${state.selecting}
      @click=${commands.applyUpdate}>${t("character.updateApply")}</button>
  </div>`;

  return html`<div id="characterPopoverMain">
    ${renderList(state, { isLoaded, looks, select: commands.select })}
    ${effectiveBindingUpdates(state) ? update : nothing}
    ${drawNotice(state)}
    ${scene}
    <div class="character-popover-foot">
      ${button("characterManageBtn", library, "character.manageLibrary", commands.manage)}
      ${button("characterImportBtn", upload, "character.importCard", commands.startImportPreview)}
      ${button("characterCreateBtn", sparkles, "character.library.aiCreate", commands.create)}
      ${effectiveCharacterMode(state) === "character" ? edit : nothing}
    </div>
  </div>`;
}
