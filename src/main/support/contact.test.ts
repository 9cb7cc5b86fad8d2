/*
 * Checks what reaches the service when feedback or a contact request is sent, and that refused
 * input never gets that far. Each test builds its own scripted service, whose mocks record the
 * calls, so no network is used and no call leaks into the next test.
 */
import { expect, test, vi } from "vitest";
import { type ContactService, submitContactRequestPublic, submitFeedback } from "./index.ts";

/**
 * The message has exactly eight characters and passes. The refused " Seven c " has seven once it
 * is trimmed.
 */
const LETTER = { name: "Ann", email: "a@b.c", message: "Eight ch" };
/**
 * Capitals and the trailing blank must be gone from the type that is sent.
 */
const IMAGE = { name: "a.png", mimeType: "IMAGE/PNG ", sizeBytes: 3, data: new Uint8Array(3).buffer };

function scriptedService() {
  return {
    submitContactRequest: vi.fn<ContactService["submitContactRequest"]>(async () => ({
      ok: true,
      json: { id: "c1" },
    })),
    requestFeedbackAttachmentUpload: vi.fn<ContactService["requestFeedbackAttachmentUpload"]>(
      async ({ fileName }) => ({ ok: true, json: { key: `store/${fileName}` } }),
    ),
    uploadFeedbackAttachment: vi.fn<ContactService["uploadFeedbackAttachment"]>(async ({ key }, image) => {
      // Hands the image's fields back, so that the final request shows how they were normalised.
      const { name, mimeType, sizeBytes } = image;
      return {
        ok: true,
        attachment: { key, url: "", name, mimeType, sizeBytes, width: null, height: null, sha256: null },
      };
    }),
  };
}

test("feedback names its installation and carries the first five images", async () => {
  const service = scriptedService();
  // No name and no subject are given: the name falls back to a fixed one, the subject to the
  // trimmed category.
  const feedback = { email: "a@b.c", category: " bug ", message: "Hm", attachments: Array(6).fill(IMAGE) };
  expect(await submitFeedback(service, "device-1", feedback)).toEqual({ ok: true, id: "c1" });
  expect(service.submitContactRequest.mock.lastCall?.[0]).toMatchObject({
    name: "Desktop User",
    company: null,
    subject: "bug",
    source: "desktop-feedback",
    message: expect.stringMatching(/^Hm\n\n---\nApp: .+\nDevice: device-1\nPlatform: .+\nCategory: bug$/),
    attachments: Array(5).fill({ key: "store/a.png", mimeType: "image/png" }),
  });
});

// The size is one byte above 10 MiB (10,485,760). The first image is sound, so checking and
// uploading in one loop would already have asked for an upload.
test.each([
  [{ email: "a@b" }, {}, "VALIDATION_ERROR"],
  [{ message: " Seven c " }, {}, "VALIDATION_ERROR"],
  [{}, { mimeType: "image/gif" }, "UNSUPPORTED_ATTACHMENT_TYPE"],
  [{}, { sizeBytes: 10_485_761 }, "ATTACHMENT_TOO_LARGE"],
  [{}, { data: undefined }, "ATTACHMENT_DATA_MISSING"],
])("%j with a second image of %j is refused before any upload", async (letter, image, error) => {
  const service = scriptedService();
  const answer = await submitContactRequestPublic(service, { ...LETTER, ...letter }, [
    IMAGE,
    { ...IMAGE, ...image },
  ]);
  expect(answer).toEqual({ ok: false, error });
  expect(service.requestFeedbackAttachmentUpload).not.toHaveBeenCalled();
});

test("no request is sent without its images", async () => {
  const service = scriptedService();
  // The service's own error must come back unchanged.
  service.requestFeedbackAttachmentUpload.mockResolvedValueOnce({ ok: false, error: "NO_SERVICE_URL" });
  expect(await submitContactRequestPublic(service, LETTER, [IMAGE])).toEqual({
    ok: false,
    error: "NO_SERVICE_URL",
  });
  expect(service.submitContactRequest).not.toHaveBeenCalled();
});
