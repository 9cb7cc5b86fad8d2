/*
 * Imports a workspace package through a file picker and a review, and exports one after a preview
 * and a confirmation. Both run inside `attempt` with a failure text of their own, and stop without
 * a message when the person backs out. After an import the state is refreshed, the new workspace
 * and its first session are opened if no other switch has come between, and a toast tells the
 * result.
 */
import type { Canceled, ImportedPack, IpcResult } from "../../shared/channels/index.ts";
import { client, type ProjectSummary, showToast, t } from "../base/index.ts";
import { attempt, type TreeContext, tellFailure } from "./context.ts";
import type { PackDialogs } from "./surroundings.ts";

const MEGABYTE = 1024 * 1024;

/** Tells a refusal; a dialog that the person closed is none. */
function tellUnlessCanceled(key: string, answer: Exclude<IpcResult, { ok: true }> | Canceled): void {
  if (!answer.canceled) tellFailure(key, answer);
}

export function importPack(context: TreeContext, dialogs: PackDialogs): Promise<void> {
  return attempt("toast.importPackFailed", async () => {
    const inspection = await client.pickWorkspacePackage();
    if (!inspection.ok) {
      tellUnlessCanceled("toast.importPackFailed", inspection);
      return;
    }
    // The call went well, but the file is not a known package: a warning, not a failure.
    if (!inspection.recognized) {
      showToast(t("pack.importNotRecognized"), "warning");
      return;
    }
    const decision = await dialogs.reviewWorkspacePackage(inspection, { allowAttach: false });
    if (decision.action !== "import") return;
    const imported = await client.importWorkspacePackagePath({
      filePath: inspection.filePath,
      selectedAutomationIndexes: decision.selectedAutomationIndexes,
    });
    if (imported.ok) await completeWorkspaceImport(context, imported);
    else tellUnlessCanceled("toast.importPackFailed", imported);
  });
}

/** Shows the workspace that an import has made, with its first conversation. */
export async function completeWorkspaceImport(
  context: TreeContext,
  imported: Pick<ImportedPack, "projectId" | "projectName" | "missingSkills">,
): Promise<void> {
  const { page, switches, expandProjectGroup, render } = context;
  // Asked again after each wait below, so that an import which finishes late does not pull the
  // person away from a newer switch.
  const isCurrent = switches.begin();
  await page.refreshState();
  if (imported.projectId && isCurrent()) {
    const answer = await client.switchProject(imported.projectId);
    // Undefined when the switch is refused or the workspace has no sessions. Then no session is
    // applied, but the group is still expanded.
    const first = answer.ok ? answer.sessions[0] : undefined;
    if (first && isCurrent()) await page.applySessionSwitch(answer, first.id, imported.projectId);
    expandProjectGroup(imported.projectId);
  }
  render();
  page.updateTopbarTitles();
  if (imported.missingSkills.length > 0)
    showToast(t("toast.importPackMissingSkills", { skills: imported.missingSkills.join(", ") }), "warning");
  else showToast(t("toast.importPackDone", { name: imported.projectName }), "success");
}

export function sharePack(project: ProjectSummary, dialogs: PackDialogs): Promise<void> {
  return attempt("toast.exportPackFailed", async () => {
    const preview = await client.exportPackPreview(project.id);
    if (!preview.ok) {
      tellFailure("toast.exportPackFailed", preview);
      return;
    }
    // A string with one decimal: 1,572,864 bytes give "1.5", and anything under about 52,000 bytes
    // shows as "0.0".
    const size = (preview.preview.totalBytes / MEGABYTE).toFixed(1);
    const choice = await dialogs.confirmWorkspacePackExport(preview, size);
    // No choice means that the person backed out; nothing has been exported so far.
    if (!choice) return;
    const exported = await client.exportPack(project.id, choice);
    if (exported.ok) showToast(t("toast.exportPackDone"), "success");
    else tellUnlessCanceled("toast.exportPackFailed", exported);
  });
}
