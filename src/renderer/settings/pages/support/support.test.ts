/*
 * Runs the feedback and the diagnostics page with answers set by the test. Each test moves one
 * page through refusals and failures and checks what the user still sees and what was sent. The
 * answers stay in force until they are replaced, so the order of the steps matters.
 */
import { expect, test } from "vitest";
import { startPageBench } from "../../../base/testing/bench.ts";
import { useSheet } from "../../testing/sheet-fixture.ts";

const { inPage, at, calls, textOf, answer, open } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);

/**
 * The bytes are no real picture, so these files also go through the case where an image is sent
 * without its measures.
 */
const image = (name: string, mimeType = "image/png") => ({ name, mimeType, buffer: Buffer.from("pixels") });
const REPORT = {
  ok: true,
  summary: { status: "error", title: "发现可修复问题", issueCount: 1 },
  checks: [
    {
      id: "engine.boot",
      status: "error",
      code: "DIAG_BOOT_EXITED",
      params: { exitCode: "3" },
      detail: "退出",
    },
    { id: "new.check", status: "ok", code: "NEW", label: "", detail: "" },
    { id: "model.connectivity", status: "error", code: "NEW", label: "", detail: "connect ECONNREFUSED" },
  ],
  context: {},
};

test("feedback keeps everything after a failure, and clears only what was sent", async () => {
  await open("feedback");
  // The GIF is refused and the PNG beside it is kept, which the attachments of the request show
  // further down.
  await at("#feedbackAttachmentInput").setInputFiles([image("a.gif", "image/gif"), image("a.png")]);
  await textOf("#feedbackFormStatus").toContain("Only PNG");
  await at("#feedbackMessage").fill("It broke again");
  // The message is there but the email is not, so this click must end at the check without a
  // request.
  await at("#feedbackSubmitBtn").click();
  await textOf("#feedbackFormStatus").toContain("valid email address");

  await at("#feedbackEmail").fill("a@b.c");
  await answer("submitFeedback", { ok: false, error: "HTTP_500" });
  await at("#feedbackSubmitBtn").click();
  await textOf("#feedbackFormStatus").toContain("was not sent");

  // The answer now waits for an event, which gives the test time to act while the request is
  // running.
  await inPage((base) => {
    base.main.answers.submitFeedback = () =>
      new Promise((resolve) => addEventListener("answer", () => resolve({ ok: true, id: null })));
  });
  await at("#feedbackSubmitBtn").click();
  const sent = { subject: "Feedback: bug", message: "It broke again", attachments: [{ name: "a.png" }] };
  // Two calls are expected from three clicks: the failed one and the one that is still waiting.
  // Both carry the same content, so the failure lost nothing, and the list with just a.png shows
  // that the GIF was left out.
  await expect.poll(() => calls("submitFeedback")).toMatchObject([[sent], [sent]]);
  // This image comes after the request was made, so it must outlive the clearing that follows the
  // success.
  await at("#feedbackAttachmentInput").setInputFiles([image("late.png")]);
  await inPage(() => dispatchEvent(new Event("answer")));
  await textOf("#feedbackFormStatus").toContain("was sent");
  await textOf("#feedbackAttachmentList li > span").toBe("late.png");
  expect(await at("#feedbackMessage").inputValue()).toBe("");
});

test("the diagnose action runs the checks; a failed run keeps the report, which is what is sent", async () => {
  await answer("runSupportDiagnostics", REPORT);
  await inPage((base) => base.settings.openDiagnostics());
  // Both faults are listed before the check that is fine, although the report has that one in the
  // middle. An unknown check is shown by its id, and an unknown code by its detail.
  await textOf("#supportDiagnosticsList li").toMatch(
    /Start of the engine.*exit code 3.*Fault\|Connection to the model.*ECONNREFUSED.*Fault\|new.check\s+OK/s,
  );
  await answer("runSupportDiagnostics", { ok: false, error: "FAILED" });
  await at("#supportDiagnosticsRunBtn").click();
  await textOf("#supportDiagnosticsStatus").toBe("The checks could not be run. Try again.");
  await answer("submitDiagnosticsFeedback", { ok: false, error: "NO_SERVICE_URL" });
  await at("#supportDiagnosticsSendBtn").click();
  await textOf("#supportDiagnosticsSendStatus").toContain("not connected to an online service");
  // The report that is sent is the one from the first run, although the second run failed in
  // between.
  expect(await calls("submitDiagnosticsFeedback")).toEqual([[{ message: "", diagnostic: REPORT }]]);
  // The button in the list leads to the page where the fault can be mended, here the one for the
  // model.
  await at("#supportDiagnosticsList button").click();
  await textOf("#settingsPageTitle").toBe("Model");
});
