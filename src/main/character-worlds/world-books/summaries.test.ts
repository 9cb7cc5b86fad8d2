/*
 * Checks that summaries of a world book give counts and choices without quoting its entries, and
 * that damaged stored data still gets a verdict.
 */
import { expect, it } from "vitest";
import {
  normalizeWorldBookCanonical,
  summarizeWorldBookDetail,
  summarizeWorldBookRevision,
} from "./index.ts";

const entity = { id: "book", displayName: "n".repeat(300) };
/**
 * The path in the source carries the marker too, so a leak through the revision's metadata would
 * be noticed as well.
 */
const revisionOf = (entries: object[]) => ({
  source: { kind: "imported", path: "SECRET" },
  canonical: normalizeWorldBookCanonical({ name: "Atlas", entries }),
});

it("shows counts and choices, and nothing of what an entry says", () => {
  const entry = {
    content: "@@role user\n@@SECRET\nSECRET",
    activation: { primaryKeys: ["SECRET"] },
    preservedExtensions: { SECRET: 1 },
  };
  const revision = revisionOf(Array(201).fill(entry));
  const summary = summarizeWorldBookRevision(revision);
  const detail = summarizeWorldBookDetail(entity, revision);
  expect(summary).toMatchObject({ entryCount: 201, truncated: true, entries: { length: 200 } });
  expect(summary.entries[0]).toMatchObject({
    title: "entry-0",
    primaryKeyCount: 1,
    appliedDecorators: ["role"],
    inertDecoratorCount: 1,
    hasPreservedExtensions: true,
  });
  // Each entry keeps 15 characters once its applied decorator line is taken out: 201 × 15 = 3015,
  // and a quarter of that, rounded up, is 754.
  expect(detail).toMatchObject({
    name: "n".repeat(256),
    estimatedContextTokens: 754,
    report: { appliedDecoratorCount: 201, inertDecoratorCount: 201 },
  });
  expect(JSON.stringify([summary, detail])).not.toContain("SECRET");
});

// In the last book the null entry still counts, and the directive 3 has no applied flag, so it is
// inert and the book needs review.
it.each([
  [null, "unavailable", null],
  [revisionOf([{ content: "@@activate" }]), "healthy", 1],
  [revisionOf([{ insertion: { position: "outlet" } }]), "needs_review", 1],
  [{ canonical: "damaged" }, "healthy", 0],
  [{ canonical: { entries: [null, { decorators: { directives: [3] }, activation: 1 }] } }, "needs_review", 2],
])("judges a book's health, whatever was stored (%#)", (revision, health, entryCount) => {
  expect(summarizeWorldBookDetail(entity, revision)).toMatchObject({ health, entryCount });
  expect(summarizeWorldBookRevision(revision).entries).toHaveLength(entryCount ?? 0);
});
