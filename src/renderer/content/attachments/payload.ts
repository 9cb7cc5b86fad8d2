import type { StagedFile } from "../../../shared/channels/index.ts";
import { ATTACHMENT_FIELDS, type Attachment } from "../../../shared/records/index.ts";

/** A file that waits in the composer. */
export type PendingAttachment = StagedFile & Pick<Attachment, "dimensions" | "thumbnail">;

/** An attachment as it is sent with a message. */
export function attachmentSendPayload<File extends Attachment>(
  file: File,
): Pick<File, (typeof ATTACHMENT_FIELDS)[number] & keyof File> {
  const fields = ATTACHMENT_FIELDS.filter((field) => file[field] !== undefined);
  return Object.fromEntries(fields.map((field) => [field, file[field]])) as ReturnType<
    typeof attachmentSendPayload<File>
  >;
}

/** An attachment as the message shows it: with the picture that the composer made of it. */
export function attachmentDisplayPayload(file: Attachment, pending: Attachment | null): Attachment {
  const shown = { ...attachmentSendPayload(file), ...(pending && attachmentSendPayload(pending)) };
  return { ...shown, thumbnail: (shown.isImage && pending?.thumbnail) || null };
}
