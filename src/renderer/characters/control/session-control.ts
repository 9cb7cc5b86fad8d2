import "./control.css";
import { announce, client, onLocaleChange, pageElement, store, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { bindAdjustmentCancel, startCharacterAdjustment } from "../authoring-marker.ts";
import { onCharacterEvent } from "../events.ts";
import { createBindingReader } from "./binding-reader.ts";
import { type ControlStore, createControlStore } from "./control-store.ts";
import type { CharacterPopover } from "./popover/popover.ts";
import { renderCharacterPreviewBanner } from "./preview-banner.ts";
import { createCharacterPreviewController } from "./preview-controller.ts";
import { refreshResultCards } from "./result-card.ts";
import { renderRoleBanner } from "./role-banner.ts";
import { offeredUpdate, roleStanding } from "./state.ts";
import { createUpdateButton } from "./update-button.ts";
import { bypassedText, noticeText } from "./words.ts";

export interface CharacterControl {
  /** Offers a dropped file as a character card. False when no preview opened: the file is then attached. */
  openCharacterImportPreview(sourcePath: string): Promise<boolean>;
  /** Waits until the role on the banner is stored. False when it was refused, and the banner has gone back. */
  untilRoleHolds(): Promise<boolean>;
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

  const applyUpdate = async () => (await loadPopover()).applyUpdate();
  const renderUpdateButton = createUpdateButton(trigger, applyUpdate);

  const render = () => {
    renderRoleBanner(trigger, control.state);
    renderUpdateButton(control.state);
    renderCharacterPreviewBanner(previewHolder, control.state.preview, preview);
  };
  control.subscribe(render);
  onLocaleChange(render);
  control.subscribe(({ bindingVersion }, before) => {
    if (bindingVersion !== before.bindingVersion) refreshResultCards();
  });
  announceChanges(control);

  let popover: Promise<CharacterPopover> | undefined;
  const loadPopover = () => {
    popover ??= import("./popover/popover.ts").then(({ createCharacterPopover }) =>
      createCharacterPopover({ control, trigger, reload }),
    );
    return popover;
  };
  trigger.addEventListener("click", async ({ detail }) => {
    // The popover is still being loaded when the second click of a double one comes.
    if (detail < 2) (await loadPopover()).toggle();
  });

  const isShown = (sessionId: string | null) => sessionId === control.state.sessionId;
  onCharacterEvent("tovix:character-library-activated", ({ sessionId }) => isShown(sessionId) && reload());
  // Whoever edits a character over a conversation means the one that answers there.
  onCharacterEvent("character-worlds:revised", async ({ revisionId }) => {
    const visit = control.visit();
    await reload();
    if (!visit?.isOver() && offeredUpdate(control.state) === revisionId) await applyUpdate();
  });
  // Any turn may have changed the character, also one of another conversation, and that of a scheduled task gets the reply.
  runtimeStore.onTurnEnd(
    () => void ((control.state.characterRevisionId || control.state.application) && loadBinding()),
  );
  client.onSpeakerSettled(({ sessionId }) => void (isShown(sessionId) && loadBinding()));
  onCharacterEvent(
    "character-worlds:preview-changed",
    ({ sessionId }) => isShown(sessionId) && preview.load(),
  );
  onCharacterEvent("character-worlds:adjust", ({ sessionId, receiptId, name }) => {
    if (!isShown(sessionId)) return;
    startCharacterAdjustment(receiptId, name);
    announce(`${name}: ${t("character.receipt.adjustHint")}`);
  });
  onCharacterEvent("character-worlds:dropped", async ({ sourcePath }) =>
    (await loadPopover()).importCard(sourcePath),
  );
  bindAdjustmentCancel();

  // Bindings and trials belong to whoever made them.
  client.onPrincipalChanged(() => void reload());
  // A turn in another role may be the first sign that what is stored has changed.
  control.subscribe((state, before) => {
    const hasTurnChanged = state.application !== before.application;
    if (hasTurnChanged && roleStanding(state) === "next" && !state.selecting) void reload();
  });

  const follow = (sessionId: string | null) => {
    if (isShown(sessionId)) return;
    control.dispatch({ type: "session.changed", sessionId });
    void reload();
  };
  store.on("activeSessionId", follow);
  follow(store.get("activeSessionId"));

  return {
    untilRoleHolds: watchSelections(control),
    async openCharacterImportPreview(sourcePath) {
      // One card at a time: of several in one drop, the others are attached and not lost.
      if (trigger.hidden || control.state.importPreview) return false;
      const answer = await client.characterWorlds.previewCharacterImport({ sourcePath });
      return answer.ok && (await loadPopover()).showImport(answer);
    },
  };
}

function watchSelections(control: ControlStore): CharacterControl["untilRoleHolds"] {
  const waiting: ((holds: boolean) => void)[] = [];
  control.subscribe(({ selecting, notice, loadSeq }, before) => {
    if (selecting) return;
    // After a change of conversation the end of the choice is not heard, and the message stays a draft.
    for (const tell of waiting.splice(0)) tell(notice === null && loadSeq === before.loadSeq);
  });
  return () => new Promise((resolve) => (control.state.selecting ? waiting.push(resolve) : resolve(true)));
}

function announceChanges(control: ControlStore): void {
  control.subscribe((state, before) => {
    const { notice, available } = state;
    // Whoever never uses characters does not hear that they are missing.
    if (notice && notice !== before.notice && available) announce(noticeText(notice));
    if (offeredUpdate(state) && !offeredUpdate(before)) announce(t("character.updateAvailable"));
    if (roleStanding(state) === "bypassed" && roleStanding(before) !== "bypassed")
      announce(bypassedText(state));
  });
}
