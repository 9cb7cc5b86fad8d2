import { hasOpenLayer, showToast, store, t, typeText } from "../../base/index.ts";
import { withFormulas } from "../../content/index.ts";
import type { ComposerParts } from "../parts.ts";
import {
  buildPastedTextFileName,
  mayNameFiles,
  pastedTextToBuffer,
  shouldStagePastedText,
} from "./pasted-text.ts";

/**
 * Takes over pastes that bring files, anywhere in the page, and long texts and formulas in the prompt input. All
 * others are left to the browser, so that the text stands there at once and can be undone.
 */
export function bindPaste({ input, intake, drafts }: ComposerParts): void {
  /** At the caret, or into the conversation's draft when the person has moved on. */
  const insert = (sessionId: string | null, text: string) => {
    if (sessionId && sessionId !== store.get("activeSessionId"))
      drafts.giveBack(sessionId, { text, files: [] });
    else typeText(input, text);
  };
  const pasteFiles = async (sessionId: string | null, files: readonly File[]) => {
    if ((await intake.attachClipboardFiles(sessionId)) === 0) await intake.attachFiles(sessionId, files);
  };
  const pasteText = async (sessionId: string | null, text: string) => {
    if (mayNameFiles(text) && (await intake.attachClipboardFiles(sessionId)) > 0) return;
    const isAttached =
      shouldStagePastedText(text) &&
      (await intake.attachBytes(sessionId, pastedTextToBuffer(text), buildPastedTextFileName()));
    if (isAttached) showToast(t("toast.largePasteAttached"), "info");
    else insert(sessionId, text);
  };

  document.addEventListener("paste", (event) => {
    const { clipboardData: data } = event;
    // What is pasted into a dialog is no part of the message behind it.
    if (!data || hasOpenLayer({ modal: true })) return;
    const plain = data.getData("text/plain");
    const text = event.target === input ? withFormulas(plain, data.getData("text/html")) : plain;
    const files = isPictureOfText(data) ? [] : [...data.files];
    const isTaken = event.target === input && (shouldStagePastedText(text) || mayNameFiles(text));
    if (files.length === 0 && !isTaken) {
      if (text === plain) return;
      event.preventDefault();
      typeText(input, text);
      return;
    }
    event.preventDefault();
    void intake.hold((sessionId) =>
      files.length > 0 ? pasteFiles(sessionId, files) : pasteText(sessionId, text),
    );
  });
}

/** Office programs copy cells and paragraphs also as a picture of them. What was copied is the text. */
function isPictureOfText(data: DataTransfer): boolean {
  const [file, ...others] = data.files;
  const isPicture = others.length === 0 && file?.type.startsWith("image/") === true;
  return isPicture && data.types.includes("text/html") && data.getData("text/plain").trim() !== "";
}
