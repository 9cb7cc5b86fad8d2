import type { PackInspection, Refusal } from "../../../shared/channels/index.ts";
import type { PackReviewDecision, RecognizedPack } from "./review.ts";

export interface DropRouteDeps {
  /** Empty when the page cannot know the file's path. */
  resolvePath(file: File): Promise<string>;
  inspectPath(path: string): Promise<PackInspection | Refusal>;
  /** True when the preview of a character card has opened for it. */
  previewCharacterSource?(path: string): Promise<boolean>;
  reviewPackage(inspection: RecognizedPack): Promise<PackReviewDecision>;
  /** Tells the person how it ended. */
  importPackage(request: {
    filePath: string;
    selectedAutomationIndexes: readonly number[];
  }): Promise<unknown>;
  attachFiles(files: readonly File[]): Promise<unknown>;
}

const CARD_FILE = /\.(?:json|a?png)$/i;

/** Sorts a drop into character cards, packs and attachments. What is not recognised, for any reason, is attached. */
export async function routeDroppedFiles(files: readonly File[], deps: DropRouteDeps): Promise<void> {
  const attachments: File[] = [];
  for (const file of files) if (!(await isTaken(file, deps))) attachments.push(file);
  if (attachments.length > 0) await deps.attachFiles(attachments);
}

async function isTaken(file: File, deps: DropRouteDeps): Promise<boolean> {
  const filePath = await deps.resolvePath(file).catch(() => "");
  if (!filePath) return false;
  if (CARD_FILE.test(filePath) && (await deps.previewCharacterSource?.(filePath).catch(() => false)))
    return true;
  const inspection = await deps.inspectPath(filePath).catch(() => null);
  if (!inspection?.ok || !inspection.recognized) return false;
  try {
    const decision = await deps.reviewPackage(inspection);
    if (decision.action === "import")
      await deps.importPackage({ filePath, selectedAutomationIndexes: decision.selectedAutomationIndexes });
    return decision.action !== "attach";
  } catch (error) {
    // The other files of the drop go on.
    console.error("[packs] a dropped pack was not imported:", error);
    return false;
  }
}
