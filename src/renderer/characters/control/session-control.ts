import "./control.css";
import { announce, client, onLocaleChange, pageElement, store, t } from "../../base/index.ts";
import { startCharacterAdjustment } from "../authoring-marker.ts";
import { onCharacterEvent } from "../events.ts";
import { createBindingReader } from "./binding-reader.ts";
import { type ControlStore, createControlStore } from "./control-store.ts";
import type { CharacterPopover } from "./popover/popover.ts";
import { renderCharacterPreviewBanner } from "./preview-banner.ts";
import { createCharacterPreviewController } from "./preview-controller.ts";
import { renderRoleBanner } from "./role-banner.ts";
import { noticeText } from "./words.ts";

export interface CharacterControl {
  /** Offers a dropped file as a character card. False when no preview opened: the file is then attached. */
  openCharacterImportPreview(sourcePath: string): Promise<boolean>;
}

/** Shows who answers in the conversation on screen. What changes it is in the popover, which loads at first use. */
export function initCharacterSessionControl(): CharacterControl {
  const trigger = pageElement("sessionRoleBanner", HTMLButtonElement);
  const previewHolder = pageElement("characterPreviewBanner", HTMLElement);
  const control = createControlStore();
  const loadBinding = createBindingReader(control);
  const preview = createCharacterPreviewController(control, loadBinding);
  // Binding a character ends a trial, so the two are read together.
  const reload = () => Promise.all([loadBinding(), preview.load()]);

  const render = () => {
    renderRoleBanner(trigger, control.state);
    renderCharacterPreviewBanner(previewHolder, control.state.preview, preview);
  };
  control.subscribe(render);
  onLocaleChange(render);
  announceChanges(control);

  let popover: Promise<CharacterPopover> | undefined;
  const loadPopover = () => {
    popover ??= import("./popover/popover.ts").then(({ createCharacterPopover }) =>
      createCharacterPopover({ control, trigger, reload }),
    );
    return popover;
  };
  trigger.addEventListener("click", async () => (await loadPopover()).toggle());

  const isShown = (sessionId: string | null) => sessionId === control.state.sessionId;
  onCharacterEvent("tovix:character-library-activated", ({ sessionId }) => isShown(sessionId) && reload());
  onCharacterEvent(
    "character-worlds:preview-changed",
    ({ sessionId }) => isShown(sessionId) && preview.load(),
  );
  onCharacterEvent("character-worlds:adjust", ({ sessionId, handle }) => {
    if (!isShown(sessionId)) return;
    startCharacterAdjustment(handle);
    announce(t("character.receipt.adjustHint"));
  });

  const follow = (sessionId: string | null) => {
    if (isShown(sessionId)) return;
    control.dispatch({ type: "session.changed", sessionId });
    void reload();
  };
  store.on("activeSessionId", follow);
  follow(store.get("activeSessionId"));

  return {
    async openCharacterImportPreview(sourcePath) {
      // One card at a time: of several in one drop, the others are attached and not lost.
      if (trigger.hidden || control.state.importPreview) return false;
      const answer = await client.characterWorlds.previewCharacterImport({ sourcePath });
      return answer.ok && (await loadPopover()).showImport(answer);
    },
  };
}

function announceChanges(control: ControlStore): void {
  control.subscribe(({ notice, application, available }, before) => {
    // Whoever never uses characters does not hear that they are missing.
    if (notice && notice !== before.notice && available) announce(noticeText(notice));
    if (application?.status === "bypassed" && application !== before.application)
      announce(t("character.application.bypassedNote"));
  });
}
