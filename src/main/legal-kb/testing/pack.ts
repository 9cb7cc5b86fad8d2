/*
 * Builds a knowledge pack in memory for tests: a zip with a manifest, a catalogue, articles and
 * lineage, plus the matching artifact record. The digest is taken from the finished zip, so a pack
 * with changed files still matches its own record.
 */
import { createHash } from "node:crypto";
import { buffer } from "node:stream/consumers";
import { ZipFile } from "yazl";
import { LEGAL_CHARACTER_ID, PACK_ID } from "../contract.ts";

/**
 * The line separator in "b" stays unescaped in the JSON, so a reader that splits there breaks the
 * article. "b" and "c" have no verified field.
 */
export const ARTICLES = [
  { id: "a", title: "劳动合同法", article: "第十九条", text: "试用期不得超过六个月。", verified: "VERIFIED" },
  { id: "b", title: "劳动合同法", article: "第二十条", text: "试用期的工资\u2028不得低于最低工资。" },
  { id: "c", title: "Company Law", article: "Article 3", text: "Shareholders are liable for their shares." },
];

export const manifestOf = (contentVersion: string, changes = {}): string =>
  JSON.stringify({ packId: PACK_ID, contentVersion, articleCount: 3, documentCount: 2, ...changes });

/** A small pack, and what the service says of it. A file that is changed to null is left out. */
export async function legalPack(version: string, changes: Readonly<Record<string, string | null>> = {}) {
  const files = {
    "manifest.json": manifestOf(version),
    "catalog.json": "[]",
    "articles.jsonl": ARTICLES.map((article) => JSON.stringify(article)).join("\r\n\n"),
    "lineage.json": "{}",
    ...changes,
  };
  const zip = new ZipFile();
  for (const [name, text] of Object.entries(files)) if (text !== null) zip.addBuffer(Buffer.from(text), name);
  // The output stream ends only after this call; without it the await below would never finish.
  zip.end();
  const bytes = await buffer(zip.outputStream);
  const sha256 = createHash("sha256").update(bytes).digest("hex").toUpperCase();
  return { bytes, artifact: { packId: PACK_ID, characterId: LEGAL_CHARACTER_ID, version, sha256 } };
}
