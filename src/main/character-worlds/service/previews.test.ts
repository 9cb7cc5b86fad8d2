import { expect, it } from "vitest";
import { ImportPreviews, type Preview } from "./previews.ts";

const coded = (code: string) => expect.objectContaining({ code });
const preview = (bytes = 1) => ({ owner: "ann", heldBytes: bytes }) as unknown as Preview;

it("makes room by the oldest preview that is not being committed", () => {
  const previews = new ImportPreviews({ maxPreviews: 2, maxPreviewBytes: 10 });
  const add = (bytes?: number) => previews.add(preview(bytes)).previewToken;
  const [committing, evicted] = [add(5), add()];
  previews.claim(committing, "ann");
  // Both places are taken, and the first preview is locked by its claim, so the second one goes.
  add();
  expect(() => previews.claim(evicted, "ann")).toThrow(coded("IMPORT_PREVIEW_EXPIRED"));
  expect(() => previews.claim(committing, "ann")).toThrow(coded("IMPORT_PREVIEW_IN_USE"));
  // The locked 5 bytes and the new 6 make 11, over the limit of 10 even after the unlocked preview
  // is evicted.
  expect(() => add(6)).toThrow(coded("IMPORT_PREVIEW_BUSY"));
});

it("drops a preview that has expired or that another owner asks for", () => {
  let now = 0;
  const previews = new ImportPreviews({ now: () => now });
  const [foreign, late] = [previews.add(preview()), previews.add(preview())];
  expect(() => previews.claim(foreign.previewToken, "bob")).toThrow(coded("IMPORT_OWNER_MISMATCH"));
  // Bob's attempt dropped the preview, so its real owner finds nothing either.
  expect(() => previews.claim(foreign.previewToken, "ann")).toThrow("Import preview is unavailable");
  // The moment of expiry itself already counts as expired.
  now = late.expiresAt;
  expect(() => previews.claim(late.previewToken, "ann")).toThrow("Import preview expired");
});
