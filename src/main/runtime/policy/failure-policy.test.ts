/*
 * Feeds raw failure texts through `classifyAssistantError` and checks what the policy functions
 * then allow: sending the prompt again, renewing managed access, giving up the engine session or
 * building a new one. The later tests cover the text taken from a cause, the manifest that stands
 * in for attachments and the diagnosis of a closed folder. Only the attachment test writes a file,
 * since its manifest reports on the disk.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import {
  buildAttachmentFallbackManifest,
  buildAttachmentFallbackPromptPayload,
  classifyAssistantError,
  diagnosePermissionFailure,
  errorCauseFromEffect,
  isManagedModelConfigStale,
  isOversizedContextFailure,
  isSafeReplayableModelFailure,
  shouldDropResumeAfterVisibleFailure,
  shouldRebuildEngineForRetry,
  transientClassificationText,
} from "./index.ts";

/**
 * Both fields must match before a bare 401 in the raw text counts as a managed failure.
 */
const MANAGED = { modelRouteAudit: { route: "gateway", keyKind: "gateway-token" } };

// No route options are passed, so `model_gateway_token_expired` has to be known by its text, whose
// pattern ignores case.
it.each([
  ["odd socket trouble", true],
  ["Too many requests", true],
  ["HTTP 413 ", true],
  ["EACCES", true],
  ["model_gateway_token_expired", true],
  ["Insufficient balance", false],
  ["invalid api key", false],
  ["something else", false],
])("after %j the prompt may go out again: %s", (raw, expected) => {
  expect(isSafeReplayableModelFailure(classifyAssistantError(raw), raw)).toBe(expected);
});

it("takes a refused login for stale access data only on the managed gateway", () => {
  const refused = classifyAssistantError("401 unauthorized");
  expect(isManagedModelConfigStale(refused, "401 unauthorized", MANAGED)).toBe(true);
  expect(isManagedModelConfigStale(refused, "401 unauthorized")).toBe(false);
  // The digits 413 inside 4135 must not be read as a status for an oversized request.
  expect(isOversizedContextFailure(classifyAssistantError("took 4135 ms"))).toBe(false);
});

// The last two rows hold words that alone would end the session, but a status from the model
// service in front of them decides otherwise.
it.each([
  ["unknown session", true],
  ["payload too large", true],
  ["fetch failed", false],
  ["Too many requests", false],
  ["Claude is overloaded", false],
  ["EACCES", false],
  ["HTTP 400: unknown session", false],
  ["HTTP 429: Request too large", false],
])("after %j the engine session is given up: %s", (raw, expected) => {
  expect(shouldDropResumeAfterVisibleFailure(classifyAssistantError(raw))).toBe(expected);
});

it("asks for a new engine session only where the old one would fail again", () => {
  const retry = (raw: string) => shouldRebuildEngineForRetry(classifyAssistantError(raw));
  // `EPERM` asks for a rebuild, while `EACCES` above doesn't give the session up: the two
  // decisions are separate.
  expect([retry("fetch failed"), retry("EPERM"), retry("context window")]).toEqual([false, true, true]);
});

it("reads a failure's own words before the message for the user", () => {
  expect(transientClassificationText("shown", { data: { message: "inner" } })).toBe("inner");
  // A `message` that isn't a string is passed over, which leaves the text for the user.
  expect(transientClassificationText("shown", { message: 7 })).toBe("shown");
  // With an empty message the error gets the default one; the whole record becomes `details`, and
  // its `code` is also copied onto the error.
  const cause = errorCauseFromEffect({ cause: { code: "E1", data: 1 } }, "");
  expect(cause).toMatchObject({ message: "Engine error", code: "E1", details: { data: 1 } });
});

it("names attachments instead of sending them again", () => {
  const folder = dataFolderForTest();
  const file = path.join(folder, "a\nb.txt");
  writeFileSync(file, "x".repeat(1536));
  // The first entry gives no size, so 1.5 KB comes from the 1536 bytes on disk; the second gives
  // its size but has no file; the third has nothing and is named by its position.
  const files = [
    { path: file, isImage: false },
    { name: "gone.pdf", path: `${folder}/gone.pdf`, size: 1048576 },
    {},
  ];
  const payload = { text: "Read it", files, model: "m" };
  const retry = buildAttachmentFallbackPromptPayload(payload, "fetch failed", folder);

  expect(retry).toMatchObject({ files: [], attachmentFallback: true, model: "m" });
  expect(retry.text.replaceAll(folder, "/f").split("\n")).toEqual([
    "Read it",
    "",
    "[Attachment fallback manifest]",
    expect.stringContaining("local source paths"),
    "Do not ask the user to re-upload unless a source path is missing or unreadable.",
    "Failure reason: fetch failed",
    "",
    "Attached files:",
    "- a\\u000ab.txt",
    "  source path: /f/a\\u000ab.txt",
    "  image: no",
    "  size: 1.5 KB",
    "  readable now: yes",
    "- gone.pdf",
    "  source path: /f/gone.pdf",
    "  size: 1.0 MB",
    "  readable now: no",
    "- attachment-3",
    "  source path: unavailable",
  ]);
  // A payload that already went through the fallback comes back as the same object, so no second
  // manifest is added to its text.
  expect(buildAttachmentFallbackPromptPayload(retry, "again", folder)).toBe(retry);
  // Of 25 entries 20 are listed, and the closing note counts the other 5.
  const many = buildAttachmentFallbackManifest(Array(25).fill({ name: "x" }));
  expect(many.match(/^- x$/gm)).toHaveLength(20);
  expect(many).toMatch(/unavailable\n\n\n5 more attachment\(s\) omitted from this manifest\.$/);
});

it("finds the folder that the system keeps closed, only where that explains the failure", () => {
  const access = { status: "error", code: "DIAG", detail: "/w: EACCES" };
  const failure = { message: "Refused", cause: new Error("EACCES"), workspacePath: "/w" };
  const diagnose = (found: typeof access, cause = failure.cause) =>
    diagnosePermissionFailure({ ...failure, cause, workspaceAccessCheck: () => found });
  expect(diagnose(access)).toBe(access);
  expect(diagnose({ ...access, status: "ok" })).toBeNull();
  // The check still reports a closed folder here, but a cause that isn't about permissions keeps
  // it from being blamed.
  expect(diagnose(access, new Error("fetch failed"))).toBeNull();
  expect(diagnosePermissionFailure({ ...failure, workspaceAccessCheck: undefined })).toBeNull();
});
