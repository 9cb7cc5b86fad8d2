/*
 * Sends contact requests and feedback to the service, with their images. Feedback is first
 * rewritten as a contact request and then takes the same path: trim and check the texts, check the
 * images, upload them, send the request. The request goes last because it carries what the uploads
 * returned. Expected failures travel as results with ok false, and each step hands them on at
 * once.
 */
import { randomUUID } from "node:crypto";
import { FEEDBACK_LIMITS, type IpcResult, type SubmitAnswer } from "../../shared/channels/index.ts";
import { fieldsOf, firstText, firstUnits, numberOf, textOf } from "../../shared/values/index.ts";
import { sha256Hex } from "../base/index.ts";
import { appVersion } from "../config/index.ts";
import type { Service } from "../service/index.ts";
import { submitAnswerOf } from "./submit-answer.ts";

export type ContactService = Pick<
  Service,
  "submitContactRequest" | "requestFeedbackAttachmentUpload" | "uploadFeedbackAttachment"
>;

type Texts<Name extends string> = { readonly [Each in Name]?: string };
type ContactInput = Texts<"name" | "email" | "company" | "phone" | "subject" | "message" | "source">;
type FeedbackInput = Texts<"name" | "email" | "category" | "subject" | "message"> & {
  /**
   * The elements are unknown on purpose: normalizeAttachmentInput checks their shape at run time.
   */
  readonly attachments?: readonly unknown[] | undefined;
};
type Attachment = Parameters<ContactService["uploadFeedbackAttachment"]>[1];

/**
 * Trims before it cuts, so that leading blanks do not use up the length.
 */
const bounded = (text: string | undefined, length: number) => firstUnits((text ?? "").trim(), length);
const boundedOrNull = (text: string | undefined, length: number) => (text ? bounded(text, length) : null);

/** A contact request whose message ends with what tells this installation from others. */
export function submitFeedback(
  service: ContactService,
  deviceId: string,
  { name, email = "", subject, message, attachments, ...input }: FeedbackInput,
): Promise<SubmitAnswer> {
  // A category of blanks becomes empty: it then serves neither as subject nor as a line of the
  // message.
  const category = input.category?.trim();
  const lines = [
    bounded(message, FEEDBACK_LIMITS.longestMessage),
    "",
    "---",
    `App: ${appVersion() || "unknown"}`,
    `Device: ${deviceId || "unknown"}`,
    `Platform: ${process.platform}/${process.arch}`,
    ...(category ? [`Category: ${category}`] : []),
  ];
  // The details count towards the message's length, so feedback as short as "Hm" passes the check
  // for the shortest message.
  const request = {
    name: name || "Desktop User",
    email,
    subject: subject || category || "Feedback",
    message: lines.join("\n"),
    source: "desktop-feedback",
  };
  return submitContactRequestPublic(service, request, attachments);
}

/** Checks everything before it uploads anything. The first failure ends the request. */
export async function submitContactRequestPublic(
  service: ContactService,
  input: ContactInput,
  images: readonly unknown[] = [],
): Promise<SubmitAnswer> {
  // Texts that are too long are cut, not refused. The checks below see the trimmed and cut values.
  const request = {
    name: bounded(input.name, 120),
    email: bounded(input.email, 160),
    company: boundedOrNull(input.company, 160),
    phone: boundedOrNull(input.phone, 80),
    subject: boundedOrNull(input.subject, 160),
    message: bounded(input.message, FEEDBACK_LIMITS.longestMessage),
    source: bounded(input.source, 80) || "desktop",
  };
  if (
    !request.name ||
    !FEEDBACK_LIMITS.emailForm.test(request.email) ||
    request.message.length < FEEDBACK_LIMITS.shortestMessage
  )
    return { ok: false, error: "VALIDATION_ERROR" };
  const checked: Attachment[] = [];
  // Images beyond the limit are dropped without an error, and are not checked either.
  for (const image of images.slice(0, FEEDBACK_LIMITS.mostImages)) {
    const normalized = normalizeAttachmentInput(image);
    if (!normalized.ok) return normalized;
    checked.push(normalized.attachment);
  }
  const uploaded = await uploadAttachments(service, checked);
  if (!uploaded.ok) return uploaded;
  const { attachments } = uploaded;
  // Without images the request has no attachments field at all, rather than an empty list.
  const result = await service.submitContactRequest({
    ...request,
    ...(attachments.length > 0 && { attachments }),
  });
  return submitAnswerOf(result, "SERVICE_REQUEST_FAILED");
}

function normalizeAttachmentInput(input: unknown): IpcResult<{ attachment: Attachment }> {
  const image = fieldsOf(input);
  // The list of types is compared exactly, so "IMAGE/PNG " has to become "image/png" first.
  const mimeType = firstText(image.mimeType, image.type).trim().toLowerCase();
  if (!FEEDBACK_LIMITS.imageTypes.includes(mimeType))
    return { ok: false, error: "UNSUPPORTED_ATTACHMENT_TYPE" };
  const sizeBytes = numberOf(image.sizeBytes ?? image.size) ?? 0;
  const bytes = image.data instanceof ArrayBuffer ? new Uint8Array(image.data) : image.data;
  // Copies the bytes, so that a later change by the caller cannot part them from their hash. Data
  // of another kind becomes empty and is refused below.
  const data = bytes instanceof Uint8Array ? new Uint8Array(bytes) : new Uint8Array();
  // The larger of the stated and the real size counts: an image that claims 3 bytes but holds more
  // than the limit is still refused.
  if (sizeBytes <= 0 || Math.max(sizeBytes, data.length) > FEEDBACK_LIMITS.mostImageBytes)
    return { ok: false, error: "ATTACHMENT_TOO_LARGE" };
  if (data.length === 0) return { ok: false, error: "ATTACHMENT_DATA_MISSING" };
  const [width, height] = [numberOf(image.width), numberOf(image.height)];
  const name = bounded(firstText(image.name, image.fileName), 160) || "feedback-image";
  // Width and height go together: if one is missing or zero, both are left out.
  const size = width && height ? { width, height } : {};
  return { ok: true, attachment: { name, mimeType, sizeBytes, ...size, data, sha256: sha256Hex(data) } };
}

async function uploadAttachments(
  service: ContactService,
  images: readonly Attachment[],
): Promise<IpcResult<{ attachments: object[] }>> {
  // One id is shared by all images of a submission, and a new attempt gets a new one.
  const draftId = randomUUID();
  const attachments: object[] = [];
  // One after another, so the attachments keep the order of the images, and after a failure no
  // further upload is requested.
  for (const image of images) {
    const { name: fileName, mimeType, sizeBytes } = image;
    const granted = await service.requestFeedbackAttachmentUpload({ draftId, fileName, mimeType, sizeBytes });
    if (!granted.ok) return { ok: false, error: granted.error || "ATTACHMENT_UPLOAD_TOKEN_FAILED" };
    const { token, key, uploadUrl, publicUrl } = granted.json;
    const uploaded = await service.uploadFeedbackAttachment(
      { token: textOf(token), key: textOf(key), uploadUrl: textOf(uploadUrl), publicUrl: textOf(publicUrl) },
      image,
    );
    if (!uploaded.ok) return { ok: false, error: uploaded.error };
    attachments.push(uploaded.attachment);
  }
  return { ok: true, attachments };
}
