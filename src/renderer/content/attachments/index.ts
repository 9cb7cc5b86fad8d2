import "./styles/attachments.css";

export { hydrateBlobRefs } from "./blob-refs.ts";
export { openAttachmentPreview } from "./open-preview.ts";
export {
  attachmentDisplayPayload,
  attachmentSendPayload,
  type PendingAttachment,
} from "./payload.ts";
export { renderAttachmentPreviews } from "./preview-cards.ts";
