import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, realPathOf, writeFileAtomic } from "../base/index.ts";
import { documentTextsDir, noteCopy } from "../config/index.ts";
import type { Source } from "./sources.ts";

const MAX_NAME_LENGTH = 60;

/**
 * Keeps a document's whole text where the agent's tools can search it, for as long as there is the conversation. Not in
 * the workspace: who copies or packs that folder would hand on what was attached from elsewhere. The file holds nothing
 * else, so whatever they find is the document's. Answers its path; empty when it cannot be written.
 */
export function saveDocumentText(
  { label, path: source }: Pick<Source, "label" | "path">,
  text: string,
  sessionId: string,
): string {
  if (!sessionId) return "";
  try {
    const name = [...path.parse(label).name.replace(/[^\p{L}\p{N}._-]+/gu, "-")].slice(0, MAX_NAME_LENGTH);
    const hash = createHash("sha1").update(`${source}\n${text}`).digest("hex").slice(0, 8);
    const file = path.join(realPathOf(documentTextsDir()), `${name.join("")}-${hash}.md`);
    noteCopy(file, [source], sessionId);
    if (!existsSync(file)) writeFileAtomic(file, text, { isExpendable: true });
    return file;
  } catch (error) {
    getLogger("document-translator").warn("text of %s not saved: %s", label, errorMessage(error));
    return "";
  }
}
