/*
 * Checks what the client takes as proof that a contact request was received, and that an image is
 * not uploaded over plain http. Answers are queued on a bench, and its list of requests shows how
 * often a letter was really sent.
 */
import { expect, test } from "vitest";
import { success } from "../../src/local-service/index.ts";
import { submitContactRequestPublic } from "../../src/main/support/index.ts";
import { hangUp, refuse, type Seam } from "../bench/service.ts";
import { benchService, installation } from "./installation.ts";

const REQUESTS = "/api/contact-requests";
const LETTER = { name: "Ann", email: "a@b.c", message: "Call me back" };
const IMAGE = { name: "a.png", mimeType: "image/png", sizeBytes: 1, data: new Uint8Array(1) };

test("a letter counts as sent only when the service says so, and no image travels in the clear", async () => {
  const bench = await benchService();
  const service = installation(bench.env).start();
  const answered = (seam: Seam) => {
    bench.next(REQUESTS, seam);
    return submitContactRequestPublic(service, LETTER);
  };
  const saysNothing: Seam = () => ({ json: {} });
  expect(await answered(() => success())).toEqual({ ok: true, id: null });
  // Neither status 200 nor a readable body is enough: an error under 200 and an empty object both
  // count as not sent.
  for (const seam of [refuse("BUSY", 503), refuse("BUSY", 200), hangUp, saysNothing])
    expect(await answered(seam)).toMatchObject({ ok: false });

  const grant = { token: "t", key: "k", uploadUrl: "http://store.invalid/", publicUrl: "" };
  expect(await service.uploadFeedbackAttachment(grant, IMAGE)).toMatchObject({
    detail: "INSECURE_UPLOAD_URL",
  });
  // One accepted letter and four failed ones make five requests, so no letter was sent a second
  // time, not even after the broken connection.
  expect(bench.asked(REQUESTS)).toHaveLength(5);
});
