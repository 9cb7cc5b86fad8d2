import "./model-picker.css";
import { render } from "lit-html";
import type { ModelSelection } from "../../../shared/channels/index.ts";
import { $, el, onLocaleChange, openPopover, type Popover, pageElement, store, t } from "../../base/index.ts";
import type { ComposerPage } from "../surroundings.ts";
import { drawPicker } from "./picker-view.ts";
import { ConversationModels, readSelection } from "./selection.ts";

/** The choice of the model that answers the next turns of the conversation on screen. */
export interface ModelPicker {
  /** What goes with a message. Null when it cannot be known: the main process then takes what it has stored. */
  getModelSelectionSnapshot(sessionId: string): Promise<ModelSelection | null>;
  /** For every change of which models there are. */
  refreshModels(): void;
}

/** Null on a page without its button. */
export function initModelPicker(page: Pick<ComposerPage, "modelSetup">): ModelPicker | null {
  const button = $("modelSelectionBtn");
  if (!button) return null;
  const element = pageElement("modelSelectionPopover", HTMLElement);
  const label = el("bdi", "", { id: "modelSelectionLabel" });
  button.append(label);
  button.setAttribute("aria-haspopup", "dialog");
  button.setAttribute("aria-expanded", "false");
  button.hidden = false;
  element.role = "dialog";
  element.tabIndex = -1;
  element.setAttribute("aria-labelledby", "modelSelectionTitle");

  let popover: Popover | null = null;
  const close = () => popover?.close();
  const drawContent = () => render(drawPicker(bound, { close, setUp: page.modelSetup?.() }), element);
  const renderPopover = () => {
    const { selection, models, chosenModel, currentModelId } = bound;
    const isManual = selection.mode === "manual";
    const current = models.find(({ id }) => id === currentModelId)?.label ?? t("composer.modelCurrent");
    const model = isManual ? (chosenModel?.label ?? current) : t("composer.modelAuto");
    label.textContent = model;
    button.classList.toggle("is-manual", isManual);
    const titleKey = chosenModel ? "composer.modelManualTitle" : "composer.modelGone";
    button.title = t(isManual ? titleKey : "composer.modelAutoTitle", { model });
    button.setAttribute("aria-label", button.title);
    if (!popover?.isOpen) return;
    drawContent();
    popover.place();
  };
  let bound = new ConversationModels(store.get("activeSessionId"), renderPopover);

  button.addEventListener("click", async () => {
    if (popover?.isOpen) return close();
    bound.lastSave = null;
    drawContent();
    popover = openPopover({ anchor: button, element, side: "above" });
    const focusMode = () => (element.querySelector<HTMLElement>("input:checked:enabled") ?? element).focus();
    focusMode();
    await bound.loadModels();
    if (document.activeElement === element) focusMode();
  });
  store.on("activeSessionId", (sessionId) => {
    if (sessionId === bound.sessionId) return;
    close();
    bound = new ConversationModels(sessionId, renderPopover);
    renderPopover();
    void bound.loadModels();
  });
  onLocaleChange(renderPopover);
  renderPopover();
  // At the page's start no conversation is on screen yet; the first one is read when it comes.
  if (bound.sessionId) void bound.loadModels();

  return {
    refreshModels: () => void bound.loadModels(),
    getModelSelectionSnapshot: async (sessionId) =>
      sessionId === bound.sessionId
        ? bound.snapshot()
        : ((await readSelection(sessionId))?.selection ?? null),
  };
}
