/* What the model is told in place of a document's text. */

import { errorMessage } from "../base/index.ts";
import { escapeLocalPathText } from "../engine-text/index.ts";
import type { Source } from "./sources.ts";

export interface FileInspection {
  readonly ok: boolean;
  readonly kind?: string;
  readonly indexPolicy?: string;
  readonly requiredPacks?: readonly string[];
  readonly recommendedActions?: readonly string[];
}

type Indexed =
  { readonly ok: true; readonly indexId: string } | { readonly ok: false; readonly error: string };

/** The workspace's knowledge of files, which stands on a higher floor. */
export interface FileKnowledge {
  inspectPath(filePath: string): FileInspection | Promise<FileInspection>;
  indexPath(filePath: string): Indexed | Promise<Indexed>;
}

export interface DocumentNotice {
  readonly text: string;
  readonly indexPolicy: string;
}

interface Wording {
  readonly title: string;
  readonly error?: string;
  /** Recommended when the file cannot be inspected. */
  readonly action: string;
  readonly closing: string;
}

export const largeDocumentNotice = (source: Source, knowledge: FileKnowledge) =>
  writeNotice(source, knowledge, {
    title: "Large document indexed handling",
    action: "sample-metadata",
    closing:
      "This large file was not fully extracted before sending so the conversation stays usable. Query the workspace/file index for evidence, or install the required dependency packs for deeper extraction.",
  });

export const failureNotice = (source: Source, knowledge: FileKnowledge, error: string) =>
  writeNotice(source, knowledge, {
    title: "Document extraction fallback",
    error,
    action: "retry-extraction",
    closing:
      "This is not document content. Do not summarize, quote, or infer facts from this file based only on this metadata. If the user asked about the document, explain that content extraction failed and use available tools, dependency packs, or the source file path to retry.",
  });

/**
 * Both questions to the knowledge go through orElse, so a failing inspection or index call changes
 * lines of the notice but does not stop it. The results become pairs of name and value, and the
 * policy is also handed back on its own.
 */
async function writeNotice(
  source: Source,
  knowledge: FileKnowledge,
  { title, error, action, closing }: Wording,
): Promise<DocumentNotice> {
  const inspected = await orElse(
    () => knowledge.inspectPath(source.path),
    (): FileInspection => ({ ok: false, kind: source.extension.slice(1), recommendedActions: [action] }),
  );
  const indexed = await orElse(
    () => knowledge.indexPath(source.path),
    (reason): Indexed => ({ ok: false, error: reason || "INDEX_FAILED" }),
  );
  // A list that is absent becomes empty, joins to an empty string and so loses its line below.
  const { kind, indexPolicy = "", requiredPacks = [], recommendedActions = [] } = inspected;
  const facts = [
    [title, `"${source.label}"`],
    ["Source file path", source.path],
    ["File type", kind || "unknown"],
    ["Size", `${source.bytes ?? 0} bytes`],
    ["Extraction error", error],
    ["Index policy", indexPolicy],
    ["Required dependency packs", requiredPacks.join(", ")],
    ["Recommended actions", recommendedActions.join(", ")],
    indexed.ok
      ? ["Workspace metadata index", indexed.indexId]
      : ["Workspace metadata index unavailable", indexed.error || "UNKNOWN"],
  ];
  // Empty and absent values get no line. The size keeps its line even when no file is there, since
  // "0 bytes" is not an empty string.
  const lines = facts.flatMap(([name, value]) => (value ? `${name}: ${escapeLocalPathText(value)}` : []));
  return { text: [...lines, "", closing].join("\n"), indexPolicy };
}

/**
 * The call is made inside the try and awaited there, so an exception thrown at once and a later
 * rejection both end in `instead`. Returning the promise without await would let the rejection
 * pass by the catch.
 */
async function orElse<Value>(work: () => Value | Promise<Value>, instead: (reason: string) => Value) {
  try {
    return await work();
  } catch (error) {
    return instead(errorMessage(error));
  }
}
