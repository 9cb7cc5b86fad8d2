/*
 * Checks what a message carries of an attached file, which kind of preview a file gets, and how
 * blob references turn into addresses. Each test passes plain objects in and compares the result,
 * with no state between them.
 */
import { expect, test } from "vitest";
import type { Attachment } from "../../../shared/records/index.ts";
import { hydrateBlobRefs } from "./blob-refs.ts";
import { attachmentDisplayPayload, attachmentSendPayload } from "./payload.ts";
import { type AttachmentPreviewKind, attachmentPreviewKind } from "./preview-kind.ts";

test("a message carries what is needed of a file, and shows the picture that was made of it", () => {
  const pending = {
    ...{
      id: "1",
      name: "a.png",
      path: "/staged/a.png",
      sourcePath: "/home/a.png",
      type: "image/png",
      size: 3,
    },
    ...{ isImage: true, mtimeMs: 5, contentHash: "sha256:1", thumbnail: "data:image/png;base64,AA" },
  };
  const sent = attachmentSendPayload(pending);
  // Takes off the three fields that must not be sent. `toEqual` ignores undefined properties, so
  // it would accept them as keys without a value.
  const { mtimeMs: _time, contentHash: _hash, thumbnail, ...needed } = pending;
  expect(sent).toEqual(needed);
  expect(attachmentDisplayPayload(sent, pending)).toEqual({ ...needed, thumbnail });
  expect(attachmentDisplayPayload(sent, null)).toEqual({ ...needed, thumbnail: null });
  expect(attachmentDisplayPayload({ ...sent, isImage: false }, null).thumbnail).toBeNull();
});

/**
 * The cases also fix what goes first: a directory called "reports.pdf" is a folder, `isImage`
 * works without an ending, and an empty name falls back to the path.
 */
const kinds: [kind: AttachmentPreviewKind, file: Attachment][] = [
  ["pdf", { name: "report.PDF" }],
  ["text", { name: "notes.markdown" }],
  ["file", { name: "archive.tar.gz" }],
  ["office", { name: "letter", extension: ".DOCX" }],
  ["folder", { name: "reports.pdf", isDirectory: true }],
  ["image", { name: "pasted", isImage: true }],
  ["text", { name: "", path: "/a/b.ts" }],
  ["file", {}],
];
test.each(kinds)("shows as %s: %o", (kind, file) => expect(attachmentPreviewKind(file)).toBe(kind));

test("a blob reference becomes the blob's address, and nothing else does", () => {
  // Makes 64 hexadecimal characters.
  const hash = "ab".repeat(32);
  const message = {
    content: [{ data: { __blobRef: hash, mime: "image/png", bytes: 9 } }, null, 1],
    plain: { __blobRef: hash, mime: null, bytes: 9 },
    written: { __blobRef: "see ../../secret" },
  };
  // A type is escaped into `t`, a null type leaves the query out, and a reference that is no such
  // hash stays an object.
  expect(hydrateBlobRefs(message)).toEqual({
    content: [{ data: `app-blob://${hash}?t=image%2Fpng` }, null, 1],
    plain: `app-blob://${hash}`,
    written: { __blobRef: "see ../../secret" },
  });
});
