/*
 * Runs package import, from the picker or from dropped files, and package export. Both ways of
 * importing meet in one function once the review is done: it imports under a progress display,
 * shows the workspace, and then reports on skills and characters in turn. The dialogs are loaded
 * when first needed, and each flow ends quietly if the person cancels. Showing the workspace
 * follows the same rule as other switches: a newer one wins.
 */
import type {
  Canceled,
  PackCharactersOutcome,
  PackImportRequest,
  Refusal,
} from "../../../shared/channels/index.ts";
import {
  client,
  confirmDialog,
  loadLateTexts,
  type ProjectSummary,
  sentenceFor,
  showToast,
  t,
} from "../../base/index.ts";
import { attempt, type TreeContext, tellFailure } from "../context.ts";
import { type DropRouteDeps, routeDroppedFiles } from "./dropped-files.ts";

/** The dialogs are no part of the first window. */
async function loadSurfaces() {
  // The module is evaluated only once, so later calls get the same one. The texts are waited for
  // before it is handed out, so that no dialog opens ahead of them.
  const surfaces = await import("./surfaces.ts");
  await loadLateTexts();
  return surfaces;
}

/** Tells a refusal; a dialog that the person closed is none. */
function tellUnlessCanceled(key: string, answer: Refusal | Canceled): void {
  if (!answer.canceled) tellFailure(key, answer);
}

export function importPack(context: TreeContext): Promise<void> {
  return attempt("toast.importPackFailed", async () => {
    const inspection = await client.pickWorkspacePackage();
    if (!inspection.ok) return tellUnlessCanceled("toast.importPackFailed", inspection);
    if (!inspection.recognized)
      return showToast(sentenceFor({ code: inspection.reason }) ?? t("pack.importNotRecognized"), "warning");
    // Attaching is not offered here, since the picker flow has no way to attach files; a dropped
    // package can be attached.
    const decision = await (await loadSurfaces()).reviewWorkspacePackage(inspection, { allowAttach: false });
    if (decision.action !== "import") return;
    const { selectedAutomationIndexes } = decision;
    await importReviewed(context, { filePath: inspection.filePath, selectedAutomationIndexes });
  });
}

export function routeDrop(
  context: TreeContext,
  files: readonly File[],
  attachFiles: DropRouteDeps["attachFiles"],
): Promise<void> {
  // The router gets its abilities as functions and decides which to call. The dialogs are loaded
  // only if it asks for a review.
  return routeDroppedFiles(files, {
    resolvePath: client.getPathForFile,
    inspectPath: client.inspectWorkspacePackage,
    previewCharacterSource: context.page.previewCharacterSource,
    reviewPackage: async (inspection) =>
      (await loadSurfaces()).reviewWorkspacePackage(inspection, { allowAttach: true }),
    // Wrapped here because `importReviewed` does not catch what is thrown; `importPack` already
    // calls it inside an `attempt` of its own.
    importPackage: (request) => attempt("toast.importPackFailed", () => importReviewed(context, request)),
    attachFiles,
  });
}

async function importReviewed(context: TreeContext, request: PackImportRequest): Promise<void> {
  const { withProgress } = await loadSurfaces();
  const imported = await withProgress("pack.importing", request.filePath, () =>
    client.importWorkspacePackagePath(request),
  );
  if (!imported.ok) return tellUnlessCanceled("toast.importPackFailed", imported);
  // Shown before the skills are asked about, so the question comes up with the new workspace
  // already in place.
  await showWorkspace(context, imported.projectId);
  showToast(t("toast.importPackDone", { name: imported.projectName }), "success");
  // Waited for, so that the report on characters follows only after the question is answered and
  // the installs are over.
  if (imported.missingSkills.length > 0) await offerSkills(imported.missingSkills);
  if (imported.characterWorlds) tellOfCharacters(imported.characterWorlds);
}

async function offerSkills(ids: readonly string[]): Promise<void> {
  const isWanted = await confirmDialog({
    title: t("pack.missingSkillsTitle", { count: ids.length }),
    message: t("pack.missingSkillsMessage"),
    confirmText: t("pack.installSkills"),
    cancelText: t("pack.withoutSkills"),
  });
  if (!isWanted) return;
  const failed: string[] = [];
  for (const id of ids) {
    // One after another, and a rejection counts as a refusal, so one failure does not stop the
    // rest. If the second of three fails, the toast names only that one.
    const answer = await client.installSkill(id).catch(() => ({ ok: false }));
    if (!answer.ok) failed.push(id);
  }
  if (failed.length > 0)
    showToast(t("toast.importPackMissingSkills", { skills: failed.join(", ") }), "warning");
  else showToast(t("pack.skillsInstalled"), "success");
}

function tellOfCharacters(outcome: PackCharactersOutcome): void {
  // Outcomes without these lists count as zero and zero. Not ok with 3 imported and 1 error tells
  // of a part; not ok with none imported tells that nothing came in; ok with none says nothing.
  const { imported = [], errors = [] } = "imported" in outcome ? outcome : {};
  const counts = { count: imported.length, failed: errors.length };
  if (!outcome.ok)
    showToast(
      t(counts.count > 0 ? "pack.charactersInPart" : "pack.charactersNotImported", counts),
      "warning",
    );
  else if (counts.count > 0) showToast(t("pack.charactersImported", counts), "success");
}

/** Shows a workspace that the main process has made the active one, with its first conversation. */
export async function showWorkspace(context: TreeContext, projectId: string | null): Promise<void> {
  const { page, switches, expandProjectGroup, render } = context;
  // Checked after the refresh and again after the switch, as a newer switch may begin during
  // either wait.
  const isCurrent = switches.begin();
  await page.refreshState();
  if (projectId && isCurrent()) {
    const answer = await client.switchProject(projectId);
    // A refused switch or an empty workspace gives no first session; the group is expanded all the
    // same.
    const first = answer.ok ? answer.sessions[0] : undefined;
    if (first && isCurrent()) await page.applySessionSwitch(answer, first.id, projectId);
    expandProjectGroup(projectId);
  }
  render();
  page.updateTopbarTitles();
}

export function sharePack(project: ProjectSummary): Promise<void> {
  return attempt("toast.exportPackFailed", async () => {
    // Side by side, so the preview does not wait for the dialogs to load. If either throws,
    // `attempt` gets the error.
    const [preview, surfaces] = await Promise.all([
      client.exportPackPreview(project.id, { includeCharacterWorlds: true }),
      loadSurfaces(),
    ]);
    if (!preview.ok) return tellFailure("toast.exportPackFailed", preview);
    const choice = await surfaces.confirmWorkspacePackExport(preview);
    if (!choice) return;
    const exported = await surfaces.withProgress("pack.exporting", project.id, () =>
      client.exportPack(project.id, choice),
    );
    if (!exported.ok) return tellUnlessCanceled("toast.exportPackFailed", exported);
    // The export succeeded but left something out, so it gets a warning in place of the success
    // toast.
    if (exported.truncated) showToast(t("pack.exportedInPart"), "warning");
    else showToast(t("toast.exportPackDone"), "success");
  });
}
