/*
 * Checks the blob store and the externalizing of messages against real files in a fresh folder for
 * each test. One 9000-byte buffer, with its base64 text and its hash, serves nearly all cases, so
 * expected references can be written down exactly. The store tests write a blob, damage or replace
 * it on disk, and read it back through the same store. The externalize tests pass messages through
 * and compare the returned copy, the list of stored blobs and the stored bytes.
 */
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { BlobStore, collectRefs, externalize, isBlobRef } from "./index.ts";

let folder: string;
let blobs: BlobStore;

beforeEach(() => {
  folder = folderForTest();
  // The store gets a subfolder, so a test can put files beside its tree that are still inside the
  // test's own folder.
  blobs = new BlobStore(path.join(folder, "blobs"));
});

/**
 * 9000 bytes become 12000 base64 characters, above the threshold of 8192, and as 9000 divides by
 * three there is no padding.
 */
const content = Buffer.alloc(9000, "image bytes ");
const base64 = content.toString("base64");
const hash = BlobStore.hash(content);
/**
 * Lists bare names at any depth and drops only directories, so a leftover backup or temporary file
 * would show up in the comparison.
 */
const filesOf = (store: BlobStore) =>
  readdirSync(store.baseDir, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => entry.name);

describe("BlobStore", () => {
  it("keeps one file for one content and heals one that a power cut left empty", () => {
    expect(blobs.write(content)).toEqual({ hash, bytes: 9000 });
    blobs.write(content);
    expect(filesOf(blobs)).toEqual([hash]);

    // The name still promises the content while the file is empty, so a write that trusted mere
    // existence would keep the loss.
    writeFileSync(blobs.pathFor(hash), "");
    blobs.write(content);
    expect(blobs.read(hash)).toEqual(content);
  });

  it("never leaves its tree for a forged hash", () => {
    const outside = path.join(folder, "precious.txt");
    writeFileSync(outside, "keep");
    // Capitals count as forged too: a hash has one spelling only.
    for (const forged of ["../../precious.txt", "..", "", hash.toUpperCase(), `${hash}/..`]) {
      expect(() => blobs.pathFor(forged)).toThrow("is no blob hash");
      blobs.remove(forged);
      expect([blobs.exists(forged), blobs.read(forged), blobs.verify(forged)]).toEqual([false, null, false]);
    }
    expect(readFileSync(outside, "utf8")).toBe("keep");
  });

  it("verifies only an intact regular file of the expected size", () => {
    blobs.write(content);
    const target = blobs.pathFor(hash);
    expect([blobs.verify(hash), blobs.verify(hash, 9000), blobs.verify(hash, 8999)]).toEqual([
      true,
      true,
      false,
    ]);

    const altered = Buffer.from(content);
    // The length stays 9000, so only hashing the bytes can reveal this change.
    altered[5000] = 0;
    writeFileSync(target, altered);
    expect(blobs.verify(hash, 9000)).toBe(false);

    const elsewhere = path.join(folder, "same-content");
    writeFileSync(elsewhere, content);
    rmSync(target);
    // Reading through the link would give the right bytes and the right hash; it is refused
    // because the target itself is no regular file.
    symlinkSync(elsewhere, target);
    expect(blobs.verify(hash)).toBe(false);
  });

  it("replaces a damaged file and can take the old one back", () => {
    expect(() => blobs.beginAtomicReplace(content)).toThrow("ENOENT");
    blobs.write(content);
    writeFileSync(blobs.pathFor(hash), "damaged");
    // The second argument is the hash that the caller expects of the new content.
    expect(() => blobs.beginAtomicReplace(Buffer.from("other"), hash)).toThrow(
      expect.objectContaining({ code: "BLOB_HASH_MISMATCH" }),
    );

    const undone = blobs.beginAtomicReplace(content);
    expect([undone.state, blobs.verify(hash), existsSync(undone.backupPath)]).toEqual(["active", true, true]);
    // The array is evaluated from left to right: the rollback settles the replacement, and the
    // commit after it changes nothing.
    expect([undone.rollback(), undone.commit(), undone.state]).toEqual([true, false, "rollback"]);
    expect(blobs.read(hash)?.toString()).toBe("damaged");

    const kept = blobs.beginAtomicReplace(content);
    expect([kept.commit(), kept.commit(), kept.rollback(), kept.state]).toEqual([
      true,
      false,
      false,
      "committed",
    ]);
    // One name is left in the tree, so the commit has also cleared away the backup.
    expect([blobs.verify(hash), filesOf(blobs)]).toEqual([true, [hash]]);
  });
});

describe("externalize", () => {
  const reference = (mime: string) => ({ __blobRef: hash, mime, bytes: 9000 });
  // Gives 157 full lines of 76 characters and a last one of 68.
  const wrapped = base64.replace(/.{76}/g, "$&\r\n");

  it.each([
    ["a data address", `data:image/png;base64,${base64}`, reference("image/png")],
    ["a marker in capitals", `data:image/png;charset=x;BASE64,${base64}`, reference("image/png")],
    ["no media type", `data:;base64,${base64}`, reference("application/octet-stream")],
    ["wrapped lines", `data:image/png;base64,${wrapped}`, reference("image/png")],
    [
      "a content image",
      { mediaType: "", mimeType: "IMAGE/jpeg", data: base64, alt: "x" },
      { mediaType: "", mimeType: "IMAGE/jpeg", data: reference("IMAGE/jpeg"), alt: "x" },
    ],
  ])("moves out %s", (_case, value, expected) => {
    const { envelope, refs } = externalize({ files: [value, value] }, blobs);
    expect(envelope).toEqual({ files: [expected, expected] });
    // The value stands in the message twice, yet the blob is reported once, while both places get
    // a reference.
    expect(refs).toHaveLength(1);
    expect(blobs.read(hash)).toEqual(content);
    // A second pass finds references instead of data, so it changes nothing and reports no blob.
    expect(externalize(envelope, blobs)).toEqual({ envelope, refs: [] });
  });

  it.each([
    ["a value just under the threshold", `data:image/png;base64,${base64}`.slice(0, 8191)],
    ["a prefix in capitals", `DATA:image/png;base64,${base64}`],
    ["a plain-text address", `data:text/plain,x;base64,${base64}`],
    ["a question behind a pasted image", `data:image/png;base64,${base64}\nwhat is this`],
    ["data of another type", { mediaType: "text/plain", data: base64 }],
    ["a date", { at: new Date(0) }],
  ])("leaves alone %s", (_case, value) => {
    expect(externalize({ value }, blobs)).toEqual({ envelope: { value }, refs: [] });
  });

  it("moves out a value of exactly the threshold", () => {
    // The threshold counts the whole address: 22 characters of header leave 8170 of base64, which
    // need not be a multiple of four.
    const text = `data:image/png;base64,${base64}`.slice(0, 8192);
    expect(externalize(text, blobs).refs).toHaveLength(1);
  });
});

it("takes only exact references for references", () => {
  const genuine = { __blobRef: hash, mime: null, bytes: 1 };
  const forged = [
    { __blobRef: "../../x", mime: null, bytes: 1 },
    { __blobRef: hash, mime: null },
    { __blobRef: hash, mime: 5, bytes: 1 },
    { __blobRef: hash, mime: null, bytes: 1.5 },
  ];
  expect(forged.some(isBlobRef)).toBe(false);
  // The genuine reference sits inside a list under an ordinary key, so the search has to descend;
  // the forged ones add nothing to the set.
  expect(collectRefs({ forged, deep: [{ er: genuine }] })).toEqual(new Set([hash]));
});
