import path from "node:path";
import { z } from "zod";
import type { Attachment } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { attachmentCopiesPath, noteCopy } from "../config/index.ts";

/** Paths in the staging folder. Pasted data has no file of its own, so its copy there is all there is of it. */
const keptCopies = z.object({
  /** Of messages that are still being written. */
  drafts: z.array(z.string()),
  /** Of messages that were sent, by their conversation. */
  sent: z.record(z.string(), z.array(z.string())),
});
type KeptCopies = z.output<typeof keptCopies>;

const NONE: KeptCopies = { drafts: [], sent: {} };

const document = new JsonDocument<KeptCopies>({
  file: attachmentCopiesPath,
  parse: (content) => keptCopies.safeParse(content).data,
  backup: "same",
});

/** Keeps these for the drafts, and no others. */
export function keepDraftCopies(drafts: string[]): void {
  document.update((kept = NONE) => ({ ...kept, drafts }));
}

/** Keeps pasted data for as long as there is the conversation that it was sent in. That may read all copies. */
export function keepSentCopies(sessionId: string, files: readonly Attachment[]): void {
  for (const { path: copy, sourcePath } of files)
    if (copy && sourcePath && copy !== sourcePath) noteCopy(copy, [sourcePath], sessionId);
  const pasted = files.flatMap(({ path: copy, sourcePath }) => (copy && !sourcePath ? [copy] : []));
  if (pasted.length === 0) return;
  document.update((kept = NONE) => {
    const paths = distinct([...(kept.sent[sessionId] ?? []), ...pasted]);
    return { ...kept, sent: { ...kept.sent, [sessionId]: paths } };
  });
}

/** For conversations that are deleted. Answers what was kept for them. Never throws. */
export function forgetSentCopies(sessionIds: readonly string[]): string[] {
  try {
    const read = document.read();
    if (read.state !== "ok" || !sessionIds.some((id) => Object.hasOwn(read.value.sent, id))) return [];
    const left = Object.entries(read.value.sent).filter(([id]) => !sessionIds.includes(id));
    document.write({ ...read.value, sent: Object.fromEntries(left) });
    return sessionIds.flatMap((id) => read.value.sent[id] ?? []);
  } catch (error) {
    getLogger("files").warn("attachments of deleted conversations stay: %s", errorMessage(error));
    return [];
  }
}

/** Throws when the list cannot be read: then any copy may be needed. */
export function readKeptCopies(): string[] {
  const read = document.read();
  if (read.state === "missing") return [];
  if (read.state !== "ok") throw new Error(`The list of needed attachments cannot be read: ${read.reason}`);
  const { drafts, sent } = read.value;
  return [drafts, ...Object.values(sent)].flat().map((copy) => path.resolve(copy));
}
