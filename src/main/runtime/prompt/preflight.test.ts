/*
 * Checks the two preflights, for images and for documents, against fake translators that return a
 * prepared answer. The helpers see and read run one preflight each and hand back its result
 * together with the notice codes in the order they were emitted. The cases then compare three
 * things that must agree: which files still travel, what the evidence claims, and what the text
 * tells the model. No file is opened by the fakes, so the paths need not exist.
 */
import { expect, test } from "vitest";
import type { EngineNotice } from "../../../shared/records/index.ts";
import type { DocumentTranslator, VisionTranslator } from "../../documents/index.ts";
import {
  appendExtractedContext,
  extractLayerText,
  extractUserOriginalRequest,
} from "../../engine-text/index.ts";
import { runDocumentPreflight } from "./document-preflight.ts";
import { runVisionPreflight, withoutVisionFiles } from "./vision-preflight.ts";

const photos = [{ path: "/in/a.png" }, { path: "/in/b.JPG" }, { path: "/in/c.webp" }];
const letter = { path: "/in/letter.docx", name: "letter.docx" };

/**
 * The never[] parameters let a function with any parameter list satisfy the constraint; the result
 * is what its promise resolves to.
 */
type Answer<Translate extends (...args: never[]) => Promise<unknown>> = Awaited<ReturnType<Translate>>;

/**
 * The answer may be null, which stands for a translator that had nothing to give.
 */
async function see(
  files: typeof photos,
  answer: Answer<VisionTranslator["translateImages"]>,
  nativeVision = false,
) {
  const notices: EngineNotice[] = [];
  const translator: VisionTranslator = {
    // Every path that doesn't end in .docx counts as an image here, which suffices for the files
    // these cases use.
    hasVisionInputFiles: (given) => given.some(({ path }) => path && !path.endsWith(".docx")),
    translateImages: async (_, { onProgress }) => {
      // The padded label and the token are there on purpose: the notice must show the one trimmed
      // and the other redacted.
      onProgress({ phase: "image-started", label: " a.png ", processed: 1, total: 3, error: "token=abcdef" });
      return answer;
    },
    buildEnrichedUserText: (text, context) =>
      appendExtractedContext(text, context, "Image recognition result"),
  };
  const emitNotice = (notice: EngineNotice) => void notices.push(notice);
  // The notices array is filled while this runs, so the codes may be taken from it after the
  // await.
  const result = await runVisionPreflight("what is this?", files, { translator, nativeVision, emitNotice });
  return { ...result, notices, codes: notices.map(({ code }) => code) };
}

test("a model with eyes gets the images as they are", async () => {
  const seen = await see(photos, null, true);
  expect(seen).toMatchObject({ text: "what is this?", files: photos, codes: [] });
  // The images are handed over but nothing has been read from them yet, hence available and not
  // complete.
  expect(seen.visionEvidence).toMatchObject({ status: "available", sourceCount: 3, complete: false });
  // Without an image among the files there is nothing to give evidence about, even for a model
  // that can see.
  expect((await see([letter], null, true)).visionEvidence).toBeUndefined();
});

test("recognized images travel as text; one that failed keeps them all", async () => {
  const whole = await see([...photos, letter], {
    ok: true,
    text: "a cat",
    recognizedCount: 3,
    sourceCount: 3,
  });
  // The three images are replaced by their text; the document is none of this preflight's business
  // and stays.
  expect(whole.files).toEqual([letter]);
  // The 5 characters are the length of "a cat".
  expect(whole.visionEvidence).toMatchObject({ status: "complete", complete: true, extractedChars: 5 });
  expect(whole.codes).toEqual(["visionPreparing", "workProgress", "visionReady"]);
  expect(whole.notices[1]).toMatchObject({
    detail: "a.png 1/3 · token=[redacted]",
    replacesCode: "visionPreparing",
  });

  // One of three fails, so 2 count as observed. All three images still travel, while the fallback
  // text names just b.JPG, the one that was not read.
  const inPart = await see(photos, {
    ok: true,
    text: "a cat",
    failedCount: 1,
    failedFiles: photos.slice(1, 2),
  });
  expect(inPart.files).toEqual(photos);
  expect(inPart.visionEvidence).toMatchObject({ status: "partial", observedCount: 2, failedCount: 1 });
  expect(extractLayerText(inPart.text, "extracted_attachments")).toMatch(
    /^Image recognition result:\na cat\n\nImage recognition fallback\nRecognition error: 1 attached image.*\n.*\n- b\.JPG \(\/in\/b\.JPG\)\nThe image/,
  );
});

test("only what the translator would have seen is taken out as an image", () => {
  // The staged file has an image name but a path without an extension, and the path decides. The
  // entry without a path is judged by its name, and A.PNG shows that case doesn't matter.
  const staged = { path: "/staged/1", name: "photo.png" };
  expect(withoutVisionFiles([{ name: "photo.png" }, staged, { path: "/in/A.PNG" }])).toEqual([staged]);
});

test("images that can't be read degrade the turn, not fail it", async () => {
  // Null brings a default error text, a failed answer brings its own reason; all else must come
  // out the same.
  for (const answer of [null, { ok: false, reason: "NO_KEY" } as const]) {
    // The line break in the path has to appear as an escape in the list, or one file would look
    // like two lines.
    const failed = await see([{ path: "/in/a\nb.png" }], answer);
    expect(failed).toMatchObject({ ok: true, visionDegraded: true, files: [{ path: "/in/a\nb.png" }] });
    expect(failed.codes.at(-1)).toBe("visionSkipped");
    expect(failed.visionEvidence).toMatchObject({ status: "unavailable", failedCount: 1 });
    expect(failed.text).toContain(`Recognition error: ${answer?.reason ?? "No readable local image file"}`);
    expect(failed.text).toContain("- a\\u000ab.png (/in/a\\u000ab.png)");
    // The fallback paragraphs are added around the request, which must still be found unchanged.
    expect(extractUserOriginalRequest(failed.text)).toBe("what is this?");
  }
});

async function read(
  answer: Answer<DocumentTranslator["extractDocuments"]>,
  files = [letter, { path: "/in/a.png" }],
  phase = "file-extracted",
) {
  const codes: string[] = [];
  const isExtractableDocumentFile: DocumentTranslator["isExtractableDocumentFile"] = ({ path }) =>
    path?.endsWith(".docx") === true;
  const translator: DocumentTranslator = {
    isExtractableDocumentFile,
    hasDocumentInputFiles: (given) => given.some(isExtractableDocumentFile),
    extractDocuments: async (_, { onProgress }) => {
      // Two steps are reported, yet the codes expected of a whole run hold workProgress once.
      onProgress({ phase: "started" });
      onProgress({ phase, label: "letter.docx" });
      return answer;
    },
    buildEnrichedUserText: (text, context) =>
      appendExtractedContext(text, context, "Document extraction result"),
  };
  const result = await runDocumentPreflight("sum it up", files, {
    translator,
    // Paths resolve to themselves, so extractedPaths can be compared with the paths of the
    // attachments.
    resolveLiveFilePath: ({ path }) => path ?? "",
    emitNotice: ({ code }) => void codes.push(code),
  });
  return { ...result, codes };
}

test("an extracted document travels as text alone", async () => {
  const documents = [{ id: "doc1", label: "letter", path: letter.path, charLength: 8 }];
  const index = { schemaVersion: 1, documents, chunks: [] };
  const extracted = { ok: true, extractedPaths: [letter.path], documentIndex: index } as const;
  const whole = await read({ ...extracted, text: "Dear Ada", documentIndexText: "1 chunk" });
  // The letter leaves because its path is among the extracted ones; the image has no part in this
  // and stays.
  expect(whole.files).toEqual([{ path: "/in/a.png" }]);
  expect(whole.codes).toEqual(["documentPreparing", "workProgress", "documentReady"]);
  expect(whole.documentEvidence).toMatchObject({ complete: true, documents, index });
  expect(extractLayerText(whole.text, "extracted_attachments")).toBe(
    "Document extraction result:\nDear Ada\n\n1 chunk",
  );

  // The path counts as extracted, but the cut text and the unread entry say that 4 characters were
  // read. The evidence must not call that complete.
  const cut = await read({
    ...extracted,
    text: "Dear\n\n[Content truncated, original length: 90000 characters]",
    unread: [{ name: "letter", charsRead: 4 }],
  });
  expect(cut.documentEvidence).toMatchObject({ status: "partial", coverageLimited: true, complete: false });
  expect(cut.codes.at(-1)).toBe("documentTooLarge");

  // With no extracted path the letter stays attached, although some text was won from it.
  const unsure = await read(
    { ...extracted, extractedPaths: [], degraded: true, text: "Dear" },
    [letter],
    "file-unsure",
  );
  expect([unsure.codes.at(-1), unsure.files]).toEqual(["documentUnsure", [letter]]);
});

test("documents that can't be read stay attached, and the text says so", async () => {
  const failed = await read({ ok: false, reason: "ALL_FAILED" });
  expect(failed).toMatchObject({ documentDegraded: true, files: [letter, { path: "/in/a.png" }] });
  expect(failed.codes.at(-1)).toBe("documentSkipped");
  // No index exists after a failure, yet chunks is an empty list, so readers of the evidence need
  // no null check.
  expect(failed.documentEvidence).toMatchObject({ status: "unavailable", failedCount: 1, chunks: [] });
  expect(failed.text).toContain(
    "Extraction error: ALL_FAILED\nAttached file(s):\n- letter.docx (/in/letter.docx)",
  );

  // A null answer leaves the text as it was, and the degraded flag is then the sign that something
  // went wrong.
  expect(await read(null)).toMatchObject({ text: "sum it up", documentDegraded: true });
  // With no document among the files not even the preparing notice appears.
  expect((await read(null, [{ path: "/in/a.png" }])).codes).toEqual([]);
});
