import type { Attachment, QueuedMessage } from "../../shared/records/index.ts";
import { initSetupNotice } from "./setup-notice.ts";
import "./styles/composer.css";
import "./texts/index.ts";
import {
  el,
  hasOpenLayer,
  isComposing,
  onLocaleChange,
  pageElement,
  showToast,
  store,
  t,
} from "../base/index.ts";
import { onUnsentAnswer, runtimeStore } from "../live-turn/index.ts";
import { renderFilePreview } from "./attachments/chips.ts";
import { bindDrop } from "./attachments/drop.ts";
import { createFileIntake } from "./attachments/intake.ts";
import { bindPaste } from "./attachments/paste.ts";
import { initVoiceDictation } from "./dictation/dictation.ts";
import { createComposerDrafts } from "./drafts.ts";
import { createMessageQueue } from "./message-queue.ts";
import { initModelPicker } from "./model-picker/model-picker.ts";
import { nameControl } from "./name-control.ts";
import type { ComposerParts } from "./parts.ts";
import { initSessionPermission } from "./permission/session-permission.ts";
import { initPromptSuggestions } from "./prompt-suggestions.ts";
import { createSendButton } from "./send-button.ts";
import { createSendPrompt } from "./sending/send-prompt.ts";
import { stopTurn } from "./sending/stop-turn.ts";
import { initSessionSkills } from "./skills/skills-popover.ts";
import type { ComposerPage } from "./surroundings.ts";
import { createCommandCompletion } from "./writing/commands.ts";
import { createCompletionMenu } from "./writing/completion-menu.ts";
import { createTextDirection } from "./writing/direction.ts";
import { createMentionCompletion } from "./writing/mentions.ts";

/** Where every message is written, with the controls beside it. */
export interface Composer {
  /** Sends what the composer holds, as Enter does. */
  sendPrompt(): Promise<void>;
  /** What is typed for the conversation on screen. Attached files are no part of it. */
  readText(): string;
  clearText(): void;
  /** Puts what was said in an earlier message before what is written now. */
  writeAgain(
    sessionId: string,
    message: { readonly text: string; readonly files: readonly Attachment[] },
  ): void;
  /** For every change of whether the conversation on screen is busy. */
  refreshSendEnabled(): void;
  renderMessageQueue(sessionId: string | null, queue: readonly QueuedMessage[]): void;
  /** Reads the permission mode of the conversation on screen anew. */
  refreshSessionPermissionSelect(): Promise<void>;
  /** Reads anew which models there are to choose from. */
  refreshModels(): void;
  /** Reads anew which skills the conversation on screen has. */
  refreshSkills(): void;
}

/** Brings the composer to life, with the buttons of the top bar that stop a turn and begin a conversation. */
export function initComposer(page: ComposerPage): Composer {
  const form = pageElement("composer", HTMLFormElement);
  const input = pageElement("promptInput", HTMLTextAreaElement);
  const updateDirection = createTextDirection(input);
  const drafts = createComposerDrafts(input, {
    markers: page.characters,
    onShow() {
      updateDirection();
      sendButton.refresh();
    },
  });
  const intake = createFileIntake(drafts, page, () => {
    drawFiles();
    sendButton.refresh();
  });
  const sendButton = createSendButton(pageElement("sendBtn", HTMLButtonElement), { input, intake });
  const drawFiles = initFileChips(input, intake);
  const parts: ComposerParts = {
    page,
    form,
    input,
    drafts,
    intake,
    modelPicker: initModelPicker(page),
    hideSuggestions: initPromptSuggestions(input),
  };
  const endDictation = initVoiceDictation(input);
  const send = createSendPrompt(parts);
  const sendPrompt = () => {
    // What is sent is what is shown, and later words must not fill the emptied field.
    endDictation();
    return send();
  };

  bindKeys(parts, sendPrompt);
  bindButtons(parts, () => {
    if (!sendButton.isStop) return void sendPrompt();
    const sessionId = store.get("runningSessionId") ?? store.get("activeSessionId");
    if (sessionId) void stopTurn(drafts, sessionId);
  });
  bindPaste(parts);
  bindDrop(parts);
  initSetupNotice(page);
  // A turn that ends takes its question along, but not what was being written in answer to it.
  onUnsentAnswer((sessionId, text) => drafts.giveBack(sessionId, { text, files: [] }));
  sendButton.refresh();
  return {
    sendPrompt,
    refreshSendEnabled: sendButton.refresh,
    readText: () => input.value,
    clearText() {
      input.value = "";
      input.dispatchEvent(new Event("input", { bubbles: true }));
    },
    writeAgain(sessionId, { text, files }) {
      drafts.giveBack(sessionId, { text, files: [] });
      void intake.hold(() => intake.attachAgain(sessionId, files));
      input.focus();
    },
    refreshModels: () => parts.modelPicker?.refreshModels(),
    refreshSkills: initSessionSkills(),
    renderMessageQueue: createMessageQueue(input),
    refreshSessionPermissionSelect: initSessionPermission(page.refreshStateLight),
  };
}

function initFileChips(input: HTMLElement, intake: ComposerParts["intake"]): () => void {
  const area = pageElement("filePreviewArea", HTMLElement);
  area.setAttribute("role", "list");
  const draw = () => renderFilePreview(area, intake.arrivals, () => input.focus());
  store.on("pendingFiles", draw);
  store.on("activeSessionId", draw);
  onLocaleChange(draw);
  return draw;
}

/** They have a use for letters, and for Escape: it takes back what is being typed or chosen there. */
const FIELDS = "input, select, textarea, [contenteditable]";

function bindKeys({ form, input, drafts }: ComposerParts, sendPrompt: () => Promise<void>): void {
  const menu = createCompletionMenu(form, input);
  const offerCommands = createCommandCompletion(input, menu);
  const mentions = createMentionCompletion(input, menu);
  const offer = () => {
    void offerCommands();
    mentions.update();
  };
  // What an input method is still composing is no text yet.
  input.addEventListener("input", (event) => !(event as InputEvent).isComposing && offer());
  input.addEventListener("compositionend", offer);

  input.addEventListener("keydown", (event) => {
    if (isComposing(event)) return;
    if (menu.takeKey(event)) event.preventDefault();
    else if (event.key === "Enter" && !event.shiftKey) {
      event.preventDefault();
      // A key that is held down means one message.
      if (event.repeat) return;
      const sessionId = store.get("activeSessionId");
      const settled = mentions.settle();
      if (!settled) return void sendPrompt();
      // Whoever types the name of a file and Enter without a pause means the file.
      void settled.then(() => {
        if (store.get("activeSessionId") === sessionId && !menu.takeKey(event)) void sendPrompt();
      });
    }
  });

  // Whoever has pressed a button, or clicked into the conversation to read, writes on without a look at the cursor.
  document.addEventListener("keydown", (event) => {
    const { key, target, ctrlKey, metaKey, altKey, defaultPrevented } = event;
    const isCharacter = [...key].length === 1 && key !== " ";
    if (!isCharacter || ctrlKey || metaKey || altKey || defaultPrevented || hasOpenLayer()) return;
    // The character lands in the field that has the focus after this.
    if (target instanceof Element && !target.matches(FIELDS)) input.focus();
  });

  // Wherever the reader has clicked. Layers take their Escape before it gets here, and so may any other control.
  document.addEventListener("keydown", (event) => {
    const { key, target, repeat, defaultPrevented } = event;
    if (key !== "Escape" || repeat || defaultPrevented || isComposing(event)) return;
    const isOtherField = target !== input && target instanceof Element && target.matches(FIELDS);
    const sessionId = store.get("activeSessionId");
    if (isOtherField || !sessionId || !runtimeStore.isSessionRunning(sessionId)) return;
    void stopTurn(drafts, sessionId);
    input.focus();
  });
}

function bindButtons(
  { page, form, input, drafts, intake, hideSuggestions }: ComposerParts,
  press: () => void,
): void {
  // Fields of the composer's popovers would send the message with their Enter.
  form.addEventListener("submit", (event) => event.preventDefault());
  // The button changes its meaning with the first click of a double one.
  pageElement("sendBtn", HTMLButtonElement).addEventListener("click", ({ detail }) => detail < 2 && press());

  const attach = pageElement("attachBtn", HTMLButtonElement);
  nameControl(attach, "composer.attach");
  attach.hidden = false;
  attach.addEventListener("click", ({ detail }) => {
    if (detail > 1) return;
    // The dialog gives the focus back to where it was, and words may follow at once.
    input.focus();
    void intake.pickFiles();
  });

  pageElement("interruptBtn", HTMLButtonElement).addEventListener("click", async () => {
    const sessionId = store.get("activeSessionId");
    if (!sessionId) return;
    await stopTurn(drafts, sessionId);
    hideSuggestions();
    input.focus();
  });

  const create = pageElement("newChatBtn", HTMLButtonElement);
  nameControl(create, "composer.newChatHint");
  create.append(el("span", "", { "data-i18n": "composer.newChat", textContent: t("composer.newChat") }));
  create.hidden = false;
  create.addEventListener("click", async () => {
    const projectId = store.get("activeProjectId");
    if (!projectId) {
      showToast(t("toast.needProject"), "warning");
      return;
    }
    await page.createSession(projectId);
    input.focus();
  });
}
