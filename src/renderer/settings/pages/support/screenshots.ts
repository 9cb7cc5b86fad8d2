/*
 * Holds the images for the next feedback, draws them with previews, and turns them into what the
 * request carries. Chosen and pasted files go through the same check before they join the pending
 * list. The list is replaced and never changed in place, so a caller can keep an earlier one while
 * a request runs. Each entry owns an object URL that lasts until the entry is removed.
 */
import "./screenshots.css";
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import close from "lucide-static/icons/x.svg?raw";
import { FEEDBACK_LIMITS, type FeedbackImage } from "../../../../shared/channels/index.ts";
import { $, drawIcon, t } from "../../../base/index.ts";
import { button, inputOf, note } from "../../sheet/controls.ts";

interface Screenshot {
  readonly file: File;
  readonly previewUrl: string;
}

/** The images that go with the next feedback. */
export function createScreenshots(redraw: () => void, refuse: (textKey: string) => void) {
  let pending: readonly Screenshot[] = [];

  // Gives the last part of a text key, or null if the file may be added. A full list is named
  // first, whatever else is wrong with the file. A file of exactly the largest size is accepted.
  function whyRefused({ type, size }: File): string | null {
    if (pending.length >= FEEDBACK_LIMITS.mostImages) return "max";
    if (!FEEDBACK_LIMITS.imageTypes.includes(type)) return "type";
    return size > FEEDBACK_LIMITS.mostImageBytes ? "size" : null;
  }

  function addFeedbackFiles(files: readonly File[]): void {
    // The check runs against the list as it grows. With room for one more image, the first good
    // file of two is added and the second is refused with "max". A refused file does not stop
    // those after it.
    for (const file of files) {
      const reason = whyRefused(file);
      if (reason) refuse(`settings.feedbackAttachment.${reason}`);
      else pending = [...pending, { file, previewUrl: URL.createObjectURL(file) }];
    }
    redraw();
  }

  function remove(gone: readonly Screenshot[]): void {
    // An object URL keeps its file in memory until it is revoked, so this belongs to every
    // removal.
    for (const { previewUrl } of gone) URL.revokeObjectURL(previewUrl);
    // Entries are compared by identity, so two images of the same name stay apart.
    pending = pending.filter((screenshot) => !gone.includes(screenshot));
    redraw();
  }

  function takeChoice(event: Event): void {
    const chooser = inputOf(event);
    addFeedbackFiles([...(chooser.files ?? [])]);
    // Else choosing the same file again would be no change.
    chooser.value = "";
  }

  function drawScreenshot(screenshot: Screenshot): unknown {
    const { name } = screenshot.file;
    const removeLabel = t("settings.feedbackAttachmentRemove", { name });
    return html`<li>
      <img src=${screenshot.previewUrl} alt=${name} /><span dir="auto">${name}</span>
      <button type="button" class="icon-btn" title=${removeLabel} aria-label=${removeLabel}
        @click=${() => remove([screenshot])}>${drawIcon(close)}</button>
    </li>`;
  }

  function draw(): unknown {
    const add = button({
      id: "feedbackAttachmentBtn",
      label: t("settings.feedbackAttachmentAdd"),
      onClick: () => $("feedbackAttachmentInput")?.click(),
    });
    // The preview URL is the key because it is unique to each entry, which a file name is not. The
    // element of a removed image then goes with it.
    const items = repeat(pending, ({ previewUrl }) => previewUrl, drawScreenshot);
    return html`<div class="settings-actions">${add}${note(t("settings.feedbackAttachmentHint"))}</div>
      <input id="feedbackAttachmentInput" type="file" hidden multiple accept=${FEEDBACK_LIMITS.imageTypes.join(",")}
        @change=${takeChoice} />
      ${pending.length > 0 ? html`<ul id="feedbackAttachmentList" class="feedback-screenshots">${items}</ul>` : nothing}`;
  }

  return { pending: () => pending, addFeedbackFiles, remove, draw };
}

/** Rejects when the file can no longer be read. */
export async function readScreenshot({ file }: Screenshot): Promise<FeedbackImage> {
  const data = await file.arrayBuffer();
  // An image that cannot be decoded is sent without its measures.
  const bitmap = await createImageBitmap(file).catch(() => null);
  // If there is no bitmap this is null, and spreading null below adds neither width nor height.
  const size = bitmap && { width: bitmap.width, height: bitmap.height };
  // Frees the decoded pixels at once, as only the measures are needed.
  bitmap?.close();
  return { name: file.name, mimeType: file.type, sizeBytes: file.size, ...size, data };
}
