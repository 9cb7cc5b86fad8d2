import type { LooseRecord } from "../../../../shared/values/index.ts";
import { showToast, t } from "../../../base/index.ts";

/** Opens a document over the whole window. The viewer is loaded when it is first needed. */
export async function openPdfViewer(block: LooseRecord): Promise<void> {
  try {
    const viewer = await import("./pdf-viewer.ts");
    viewer.openPdfViewer(block);
  } catch (error) {
    console.error("[pdf-viewer] the viewer could not be loaded:", error);
    showToast(t("renderer.pdfPreviewFailed"), "warning");
  }
}
